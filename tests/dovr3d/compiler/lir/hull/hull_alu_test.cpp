// What hull and geometry shaders compute beside the shader's own code.
#include "dovr3d/compiler/lir/hull/hull_alu.h"

#include <gmock/gmock.h>

#include <bit>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/geometry/geometry_alu.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kSource = kFirstVectorSource;
constexpr uint32_t kResult = kFirstVectorResult;

// Hull and geometry instructions go through the same completion, so one test can run both kinds
// and find the old value in the same place.
class BookkeepingTest : public VectorTest {
protected:
    CHolder<CVorn7HSALUInstruction> Make(
        EHullOpcode opcode, uint32_t ownWidth, uint8_t writeMask = kAllChannels) {
        CVorn7HSALUInstruction* instruction;
        EXPECT_EQ(CVorn7HSALUInstruction::Create(pool, opcode, ownWidth, 1, instruction), kSuccess);
        return Complete(instruction, writeMask);
    }
    // The order matters: the mask is set first, then the old value is added as a further source,
    // and registers are numbered last so that this source gets one too. Instructions such as
    // FCMPN_I, which write only a flag, have no destination to mask.
    template <class Instruction>
    static CHolder<Instruction> Complete(Instruction* instruction, uint8_t writeMask) {
        if (instruction->GetDestinationCount())
            instruction->Destination(0).writeMask = writeMask;
        instruction->AddPartialWriteSources();
        NumberVectorRegisters(*instruction);
        return CHolder<Instruction>(instruction);
    }
    // What the result holds on to.
    static uint32_t GetOld(const CVectorEmission& emission, const CVorn4LIRInstruction& instruction,
        uint32_t channel) {
        // The old value is added behind the instruction's own sources, so it is the last one
        // however many there are.
        return emission.Get(
            instruction.SourceRegisters(instruction.GetSourceCount() - 1)[0], channel);
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, BookkeepingTest, kLaterPlatforms);

// MOV_I, OR_I, AND_I, MOV and SHR_I, which geometry shaders have too but for the last.
TEST_P(BookkeepingTest, ComputesWithAConstant) {
    using CMeaning = uint32_t (*)(uint32_t value, uint32_t constant);
    // The meaning is a plain function pointer, so the lambdas in the table can't capture anything
    // and get the constant as an argument.
    struct {
        EHullOpcode hull;
        EUrbWriteOpcode geometry; // URB_WRITE where there is none
        uint32_t constant;
        CMeaning meaning;
    } const kCases[] = {
        {EHullOpcode::MOV_I, EUrbWriteOpcode::MOV_I, 0x12345678,
            [](uint32_t, uint32_t constant) { return constant; }},
        {EHullOpcode::OR_I, EUrbWriteOpcode::OR_I, 0xFF00,
            [](uint32_t value, uint32_t constant) { return value | constant; }},
        {EHullOpcode::AND_I, EUrbWriteOpcode::AND_I, 0xFFFF00,
            [](uint32_t value, uint32_t constant) { return value & constant; }},
        {EHullOpcode::SHR_I, EUrbWriteOpcode::URB_WRITE, 12,
            [](uint32_t value, uint32_t constant) { return value >> constant; }},
        {EHullOpcode::MOV, EUrbWriteOpcode::MOV, 0, [](uint32_t value, uint32_t) { return value; }},
    };
    // Writes x and z, leaving y and w to show that the old value is kept.
    constexpr uint8_t kWritten = 0b0101;
    constexpr uint8_t kSwizzle = 0b00'01'11'10; // z, w, y, x
    for (const auto& test : kCases) {
        for (const bool isGeometry : {false, true}) {
            // An instruction for one object leaves the other's half alone.
            for (const uint32_t ownWidth : {4u, width}) {
                SCOPED_TRACE(testing::Message() << GetOpcodeName(test.hull) << ' ' << ownWidth);
                CHolder<CVorn4LIRInstruction> instruction;
                if (!isGeometry) {
                    instruction = Make(test.hull, ownWidth, kWritten);
                } else if (test.geometry != EUrbWriteOpcode::URB_WRITE) {
                    CVorn4GSALUInstruction* created;
                    ASSERT_EQ(CVorn4GSALUInstruction::Create(pool, PlatformOf(generation),
                                  test.geometry, ownWidth, 1, created),
                        kSuccess);
                    instruction = Complete(created, kWritten);
                } else {
                    // Geometry shaders have no such opcode, so the shift runs for hull shaders
                    // only.
                    continue;
                }
                instruction->SetImmediate(0, test.constant);
                // MOV_I reads no value, so its one source is the old result. Changing the swizzle
                // of that would move the components that have to stay in place.
                const bool hasSource = instruction->GetSourceCount() > 1;
                if (hasSource)
                    instruction->Source(0).swizzle = kSwizzle;
                CVectorEmission emission(generation, width);
                ASSERT_TRUE(emission.Run(std::array{instruction.get()}));
                for (uint32_t i = 0; i < width; ++i) {
                    // A swizzle stays within its object. Channel 6 is component z of the second
                    // object, which selects y, so it reads channel 4 + 1 = 5.
                    const uint32_t from = i / 4 * 4 + GetSelector(kSwizzle, i % 4);
                    // With a width of 8 the channels 0, 2, 4 and 6 are written. An instruction of
                    // width 4 writes only 0 and 2, even if the kernel has eight channels.
                    const bool isWritten = i < ownWidth && kWritten >> i % 4 & 1;
                    EXPECT_EQ(emission.Get(kResult, i),
                        isWritten ? test.meaning(emission.Get(kSource, from), test.constant)
                                  : GetOld(emission, *instruction, i))
                        << i;
                }
            }
        }
    }
}

TEST_P(BookkeepingTest, MovesNothingOntoItself) {
    CVectorEmission emission(generation, width);
    const auto count = [&](uint8_t swizzle) {
        const auto move = Make(EHullOpcode::MOV, width, 0b0011);
        // Value, old value and result share one register; only then can a move be left out.
        move->SourceRegisters(0)[0] = move->SourceRegisters(1)[0] = kResult;
        move->Source(0).swizzle = swizzle;
        std::vector<SEUInstruction> code;
        // Nothing is run: what counts is how many instructions are emitted.
        EXPECT_EQ(emission.Emit(std::array{move.get()}, code), kSuccess);
        return code.size();
    };
    EXPECT_EQ(count(kIdentitySwizzle), 0u);
    EXPECT_EQ(count(0b00'00'01'00), 0u); // as long as the written components are in their place
    // x and y change places, so the move is needed although source and destination are the same
    // register.
    EXPECT_EQ(count(0b11'10'00'01), 1u);
}

// One emission serves the whole test. The flags set by the comparison are what the copy and the
// conditional addition read, so these steps can't be reordered.
TEST_P(BookkeepingTest, ReadsAndWritesFlags) {
    constexpr uint32_t kFlag = 1;
    const auto getFlags = [&](const CVectorEmission& emission) {
        // Flags are read as 16-bit parts, of which part 1 is used, and bits beyond the width are
        // dropped.
        return emission.machine.GetElement<uint16_t>(eu::kFlag0, kFlag) & ((1u << width) - 1);
    };
    CVectorEmission emission(generation, width);
    for (uint32_t i = 0; i < width; ++i)
        emission.Set(kSource, i, 1.0f * i);
    // The source holds the floats 0 to width − 1, compared with 2. Channels 0 and 1 are less, so
    // eight channels give 0xFC and four give 0x0C.
    const auto compare = Make(EHullOpcode::FCMPN_I, width);
    compare->SetImmediate(0, std::bit_cast<uint32_t>(2.0f));
    compare->FixedDestinationRegister(0) = kFlag;
    ASSERT_TRUE(emission.Run(std::array{compare.get()}));
    const uint32_t isNotLess = 0xFC & ((1u << width) - 1);
    EXPECT_EQ(getFlags(emission), isNotLess);

    const auto copy = Make(EHullOpcode::FLAGTOREG, width);
    copy->FixedSourceRegister(0) = kFlag;
    ASSERT_TRUE(emission.Run(std::array{copy.get()}));
    // Just the bits of the running channels are compared; what the copy leaves above them is not
    // checked.
    EXPECT_EQ(emission.Get(kResult, 0) & ((1u << width) - 1), isNotLess);

    // Where the flag is clear the old value stays.
    const auto add = Make(EHullOpcode::UADD_I_P, width);
    // The addition is one of integers, so 5 is added to the bits of the floats. Channels 0 and 1,
    // whose flags are clear, keep the old value.
    add->SetImmediate(0, 5);
    add->FixedSourceRegister(0) = kFlag;
    ASSERT_TRUE(emission.Run(std::array{add.get()}));
    for (uint32_t i = 0; i < width; ++i) {
        EXPECT_EQ(emission.Get(kResult, i),
            isNotLess >> i & 1 ? emission.Get(kSource, i) + 5 : GetOld(emission, *add, i));
    }
    add->ReadSlots()[0].swizzle = 0xAA; // the flag of z for all
    ASSERT_TRUE(emission.Run(std::array{add.get()}));
    // Channel 0's own flag is clear, so the sum can only be there because z's flag was used.
    EXPECT_EQ(emission.Get(kResult, 0), emission.Get(kSource, 0) + 5);

    // Even channels become 0xFFFFFFFE and odd ones 0xFFFFFFFF. Adding 1 overflows only in the odd
    // ones, which gives the flags 0xAA, or 0x0A for four channels, and a result of 0 in channel 1.
    for (uint32_t i = 0; i < width; ++i)
        emission.Set(kSource, i, 0xFFFFFFFE + i % 2);
    const auto overflow = Make(EHullOpcode::UADD_I_O, width);
    overflow->SetImmediate(0, 1);
    overflow->FixedDestinationRegister(0) = kFlag;
    ASSERT_TRUE(emission.Run(std::array{overflow.get()}));
    EXPECT_EQ(getFlags(emission), 0xAAu & ((1u << width) - 1));
    EXPECT_EQ(emission.Get(kResult, 1), 0u);
}

// The rest is for kernels that work on two control points.
TEST_P(BookkeepingTest, NumbersTwoControlPoints) {
    if (width == 4)
        return;
    CVectorEmission emission(generation, width);
    // Both halves read the first half of the source, and the constant is added in the second only:
    // channel 6 is source channel 2 plus 1. Two control points thus get successive numbers from
    // one.
    const auto number = Make(EHullOpcode::UADD_I_UPPER_HALF, 8);
    number->SetImmediate(0, 1);
    ASSERT_TRUE(emission.Run(std::array{number.get()}));
    for (uint32_t i = 0; i < 8; ++i)
        EXPECT_EQ(emission.Get(kResult, i), emission.Get(kSource, i % 4) + i / 4);

    // The mask selects z, but only channel 2 is cleared and not channel 6, its counterpart in the
    // second half. The other channels are copied from the source.
    const auto clear = Make(EHullOpcode::CLEAR_PAYLOAD_R02, 8, 0b0100);
    clear->SetImmediate(0, 0);
    ASSERT_TRUE(emission.Run(std::array{clear.get()}));
    for (uint32_t i = 0; i < 8; ++i)
        EXPECT_EQ(emission.Get(kResult, i), i == 2 ? 0 : emission.Get(kSource, i));
}

TEST_P(BookkeepingTest, CreatesHeadersForTwoControlPoints) {
    if (width == 4)
        return;
    for (const auto opcode :
        {EHullOpcode::CREATE_CP_URB_HEADER, EHullOpcode::CREATE_CP_URB_HEADER_I}) {
        CVectorEmission emission(generation, width);
        // Although the instruction is four wide, it also fills channels 4 and 5, which its mask
        // doesn't cover. The mask leaves out z, so channel 2 keeps its old value, as do 6 and 7.
        const auto header = Make(opcode, 4, 0b1011);
        header->Source(0).swizzle = 0; // x
        // Set for both opcodes, but only the one ending in _I may use it; the other takes the
        // channels from its third source.
        header->SetImmediate(0, 0xFF00);
        ASSERT_TRUE(emission.Run(std::array{header.get()}));
        const uint32_t offsets = header->SourceRegisters(1)[0];
        const uint32_t channels = opcode == EHullOpcode::CREATE_CP_URB_HEADER_I
                                      ? 0xFF00
                                      : emission.Get(header->SourceRegisters(2)[0], 0);
        const auto old = [&](uint32_t i) { return GetOld(emission, *header, i); };
        // The offsets of the two control points are in channels 0 and 4 of their source and end up
        // next to each other, in channels 3 and 4 of the header.
        const uint32_t expected[] = {emission.Get(kSource, 0), emission.Get(kSource, 0), old(2),
            emission.Get(offsets, 0), emission.Get(offsets, 4), channels, old(6), old(7)};
        for (uint32_t i = 0; i < 8; ++i)
            EXPECT_EQ(emission.Get(kResult, i), expected[i]) << i;
    }
}

// Each call creates a new instruction, so equal keys have to come from equal contents. If the
// constant were missing from the key, two different operations could be merged into one.
TEST_P(BookkeepingTest, IsTheSameOnlyWithTheSameConstant) {
    const auto getKey = [&](uint32_t constant) {
        const auto instruction = Make(EHullOpcode::OR_I, width);
        instruction->SetImmediate(0, constant);
        SVorn7HSALUValueNumberingHashKey key = {};
        EXPECT_EQ(instruction->GetValueNumberingHashKey(key), kSuccess);
        return std::vector(
            reinterpret_cast<const uint8_t*>(&key), reinterpret_cast<const uint8_t*>(&key + 1));
    };
    EXPECT_EQ(getKey(1), getKey(1));
    EXPECT_NE(getKey(1), getKey(2));

    CVorn7HSALUInstruction* hull;
    // A number outside the supported opcodes has to be refused, not emitted.
    EXPECT_EQ(
        CVorn7HSALUInstruction::Create(pool, EHullOpcode(13), width, 1, hull), kInvalidRequest);
    CVorn4GSALUInstruction* geometry;
    // SETBITSET shares the enumeration with the arithmetic opcodes but belongs to another class of
    // instruction, so a valid opcode alone is not enough.
    EXPECT_EQ(CVorn4GSALUInstruction::Create(
                  pool, PlatformOf(generation), EUrbWriteOpcode::SETBITSET, width, 1, geometry),
        kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
