// Numbers of a bit or two that geometry shaders keep for each vertex, and which instance they are.
#include "dovr3d/compiler/lir/geometry/bit_array.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/geometry/bit_set.h"
#include "dovr3d/compiler/lir/geometry/control_data.h"
#include "dovr3d/compiler/lir/geometry/instance_id.h"

namespace Dovr3D {
namespace {

// The arrays of each object as bytes: those of two alternate every sixteen bytes.
std::vector<uint8_t> ReadArray(
    const CVectorEmission& emission, std::span<const uint32_t> registers, uint32_t object) {
    // A register gives 16 bytes to each object, from channels 4 * object to 4 * object + 3, lowest
    // byte first. For object 1, i = 6 takes bits 16 to 23 of channel 5.
    std::vector<uint8_t> bytes;
    for (const uint32_t reg : registers) {
        for (uint32_t i = 0; i < 16; ++i)
            bytes.push_back(emission.Get(reg, 4 * object + i / 4) >> 8 * (i % 4));
    }
    return bytes;
}

// Covers the full width, so with eight channels the arrays of both objects become zero.
void Clear(CVectorEmission& emission, std::span<const uint32_t> registers) {
    for (const uint32_t reg : registers) {
        for (uint32_t i = 0; i < emission.GetWidth(); ++i)
            emission.Set(reg, i, 0u);
    }
}

using BitArrayTest = VectorTest;
INSTANTIATE_TEST_SUITE_P(Generations, BitArrayTest, kPlatforms);

TEST_P(BitArrayTest, MarksAVertexOfEachObject) {
    // Four registers give each object 64 bytes, or 512 bits. The highest mark needed is a two-bit
    // stream for vertex 201, at bits 402 and 403.
    constexpr uint32_t kRegisters = 4;
    constexpr uint32_t kStream = 2;
    for (const bool isStream : {false, true}) {
        // The second object marks the next vertex, so 63 also tests a register boundary: as
        // streams, vertex 63 ends byte 15 of the array and vertex 64 starts byte 16, in the next
        // register.
        for (const uint32_t vertex : {0u, 9u, 63u, 200u}) {
            for (const bool runsSecond : {true, false}) {
                SCOPED_TRACE(testing::Message() << vertex << (isStream ? " stream" : " cut"));
                CVorn7GSURBHeaderInstruction* created;
                ASSERT_EQ(CVorn7GSURBHeaderInstruction::Create(pool,
                              isStream ? EVorn7GeometryOpcode::URB_HEADER_SET_SID
                                       : EVorn7GeometryOpcode::URB_HEADER_SET_CUT,
                              width, kRegisters, kStream, created),
                    kSuccess);
                const CHolder<CVorn7GSURBHeaderInstruction> mark(created);
                // The old array has to be added as a source before registers are numbered. It is
                // then tied to the registers of the destination, so clearing those below leaves
                // nothing but the new mark to expect.
                mark->AddPartialWriteSources();
                NumberVectorRegisters(*mark);
                mark->CopyWrittenToSource(*mark, 0, 1);
                // Selects y for all components, which is why the vertex number goes into channel 4
                // * object + 1.
                mark->Source(0).swizzle = 0x55;
                CVectorEmission emission(generation, width);
                Clear(emission, mark->DestinationRegisters(0));
                for (uint32_t object = 0; object < emission.GetVertexCount(); ++object)
                    emission.Set(kFirstVectorSource, 4 * object + 1, vertex + object);
                // Switches the second object off and gives it a senseless vertex number. Its array
                // must stay zero, so the instruction may not act on the number of an object that
                // isn't running.
                if (!runsSecond && width == 8) {
                    emission.machine.SetChannels(0x0F);
                    emission.Set(kFirstVectorSource, 5, 0x12345678u);
                }
                ASSERT_TRUE(emission.Run(std::array{mark.get()}));
                for (uint32_t object = 0; object < emission.GetVertexCount(); ++object) {
                    std::vector<uint8_t> expected(16 * kRegisters);
                    // A stream takes two bits and a cut takes one. Vertex 9 as a stream is bit 18,
                    // so byte 2 becomes 2 << 2 = 8; as a cut it is bit 9, and byte 1 becomes 2.
                    const uint32_t bit = (vertex + object) * (isStream ? 2 : 1);
                    if (!object || runsSecond)
                        expected[bit / 8] = (isStream ? kStream : 1) << bit % 8;
                    EXPECT_EQ(ReadArray(emission, mark->DestinationRegisters(0), object), expected);
                }
            }
        }
    }
}

TEST_P(BitArrayTest, RemembersWhatIsInTheSet) {
    const auto make = [&](EUrbWriteOpcode opcode) {
        CVorn4GSDataContainerInstruction* access;
        EXPECT_EQ(CVorn4GSDataContainerInstruction::Create(pool, opcode, width, access), kSuccess);
        access->AddPartialWriteSources();
        NumberVectorRegisters(*access);
        return CHolder<CVorn4GSDataContainerInstruction>(access);
    };
    const auto set = make(EUrbWriteOpcode::SETBITSET);
    const auto get = make(EUrbWriteOpcode::GETBITSET);
    // Both instructions take the set from the registers that the first one writes. Members
    // therefore add up over the runs, and the lookups see them all.
    set->CopyWrittenToSource(*set, 0, 1);
    get->CopyWrittenToSource(*set, 0, 1);
    // The answer and what it takes to find it lie behind the set.
    get->DestinationRegisters(0)[0] = 100;
    get->DestinationRegisters(1)[0] = 102;
    get->DestinationRegisters(1)[1] = 103;
    CVectorEmission emission(generation, width);
    Clear(emission, set->DestinationRegisters(0));
    // All channels get the same index, so with eight channels both objects add or look up the same
    // member.
    const auto setIndex = [&](uint32_t index) {
        for (uint32_t i = 0; i < width; ++i)
            emission.Set(kFirstVectorSource, i, index);
    };
    for (const uint32_t member : {13u, 100u, 255u}) {
        setIndex(member);
        ASSERT_TRUE(emission.Run(std::array{set.get()}));
    }
    // 12 and 14 are next to a member, and 108 is the same bit as 100 one byte further on, so a
    // wrong shift or a wrong byte shows up. 255 is the last index of a set of 256.
    for (const uint32_t index : {0u, 12u, 13u, 14u, 100u, 108u, 255u}) {
        setIndex(index);
        ASSERT_TRUE(emission.Run(std::array{get.get()}));
        const bool isMember = index == 13 || index == 100 || index == 255;
        // A member may be answered with any value but zero.
        for (uint32_t i = 0; i < width; ++i)
            EXPECT_EQ(emission.Get(100, i) != 0, isMember) << index;
    }
}

TEST_P(BitArrayTest, KnowsWhichInstanceItIs) {
    const auto create = [&](EGeometryDispatch dispatch, CVorn7GSIDsInstruction*& out) {
        return CVorn7GSIDsInstruction::Create(pool, width, dispatch, out);
    };
    CVorn7GSIDsInstruction* created;
    // Refused at either width, and the output must be set to null, as the pointer holds nothing
    // defined before the call.
    EXPECT_EQ(create(EGeometryDispatch::TwoPrimitives, created), kInvalidRequest);
    EXPECT_EQ(created, nullptr);
    ASSERT_EQ(create(width == 4 ? EGeometryDispatch::Primitive : EGeometryDispatch::TwoInstances,
                  created),
        kSuccess);
    const CHolder<CVorn7GSIDsInstruction> instance(created);
    NumberVectorRegisters(*instance);
    CVectorEmission emission(generation, width);
    // The number is in the top five bits: 0x9FFFFFFF >> 27 is 19 and 0xA0000000 >> 27 is 20. The
    // bits below are all ones in one and all zeros in the other, so any that leaked in would
    // change the result. The objects' words are neighbours in one register, but their results are
    // four channels apart.
    emission.Set(kFirstVectorSource, 0, 0x9FFFFFFFu);
    emission.Set(kFirstVectorSource, 1, 0xA0000000u);
    ASSERT_TRUE(emission.Run(std::array{instance.get()}));
    for (uint32_t i = 0; i < width; ++i)
        EXPECT_EQ(emission.Get(kFirstVectorResult, i), 19 + i / 4);
}

} // namespace
} // namespace Dovr3D
