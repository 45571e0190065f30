// What vertex, geometry, hull and domain shaders read from buffers.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_parallel/load_vorn6.h"
#include "dovr3d/compiler/lir/channel_parallel/load_vorn7.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kResource = 2;
// Two bits choose the source of each component, the lowest pair that of x: 0xE4 is 0b11'10'01'00
// and leaves x, y, z and w where they are.
constexpr uint32_t kAllComponents = 0xE4;

// Hands back an instruction with its registers numbered and kResource as its resource index. The
// descriptors expected below still end in kResource, so the second index, too large for a byte,
// must leave the first in force.
template <class Instruction, class... Arguments>
CHolder<Instruction> Make(CLIRPool& pool, Arguments... arguments) {
    Instruction* load;
    EXPECT_EQ(Instruction::Create(pool, arguments..., load), kSuccess);
    NumberVectorRegisters(*load);
    load->SetResourceIndex(kResource);
    load->SetResourceIndex(256); // there is none
    return CHolder<Instruction>(load);
}

// Compares the keys as raw bytes, so both start out zeroed: a member that an instruction leaves
// alone then counts as equal.
template <class Key>
bool HaveEqualKeys(const CVorn4LIRInstruction& first, const CVorn4LIRInstruction& second) {
    Key keys[2] = {};
    EXPECT_EQ(first.GetValueNumberingHashKey(keys[0]), kSuccess);
    EXPECT_EQ(second.GetValueNumberingHashKey(keys[1]), kSuccess);
    return std::memcmp(&keys[0], &keys[1], sizeof(Key)) == 0;
}

TEST(Vorn6ParallelLoad, ReadsAnAddressForEachComponent) {
    CLIRPool pool;
    for (const uint32_t width : {4u, 8u}) {
        for (const auto opcode :
            {EParallelOpcode::LD_RAW_SRV, EParallelOpcode::LD_STRUCTURED_SRV}) {
            CVectorEmission emission(kGeneration6, width);
            for (uint32_t i = 0; i < 100; ++i)
                emission.memory.surfaces[kResource].push_back(1000 + i);
            const auto load = Make<CVorn6CPLdInstruction>(pool, opcode, width);
            // Addresses are in bytes while the surface is filled by dwords. Element i asks for
            // dword 3 * i + 1, so element 6 has the address 76 and finds 1019.
            for (uint32_t i = 0; i < width; ++i)
                emission.Set(kFirstVectorSource, i, 4 * (3 * i + 1));
            load->Source(0).swizzle = 0b11'00'01'10; // z, y, x, w
            ASSERT_TRUE(emission.Run(std::array{load.get()}));
            for (uint32_t i = 0; i < width; ++i) {
                // Follows the swizzle, which swaps x and z within each group of four: i = 4 reads
                // through the address in element 6, and i = 7 through its own.
                const uint32_t from = i % 4 == 3 ? i : i / 4 * 4 + 2 - i % 4;
                EXPECT_EQ(emission.Get(kFirstVectorResult, i), 1001 + 3 * from);
            }
            const SSentVectors message = SendVectors(emission, *load).at(0);
            EXPECT_EQ(message.descriptor, 0x418C200 + kResource);
            EXPECT_EQ(message.function, 5u);
            EXPECT_EQ(message.Get(0, 3), emission.Get(load->SourceRegisters(1)[0], 3));
        }
    }
    const auto create = [&](EParallelOpcode opcode, uint32_t width) {
        // Nothing is stored here first, so the null expected after a refusal has to come from
        // Create.
        CVorn6CPLdInstruction* load;
        const uint32_t result = CVorn6CPLdInstruction::Create(pool, opcode, width, load);
        EXPECT_EQ(load, nullptr);
        return result;
    };
    EXPECT_EQ(create(EParallelOpcode::LOAD_L, 8), kInvalidRequest);
    EXPECT_EQ(create(EParallelOpcode::LD_RAW_SRV, 16), kInvalidRequest);
}

using Vorn7ParallelLoadTest = VectorTest;
INSTANTIATE_TEST_SUITE_P(Generations, Vorn7ParallelLoadTest, kLaterPlatforms);

TEST_P(Vorn7ParallelLoadTest, AsksForVectorsByTheirAddress) {
    const bool isGeneration7 = generation == kGeneration7;
    for (const auto opcode :
        {EVorn7ParallelOpcode::LD_RAW_SRV, EVorn7ParallelOpcode::LD_STRUCTURED_SRV}) {
        CVectorEmission emission(generation, width);
        const auto load = Make<CVorn7CPLdInstruction>(pool, opcode, width, false);
        load->Source(0).swizzle = 0xAA; // z
        // The answer counts up from 7, which is why element 2 of the result is 9 further down.
        const SSentVectors message = SendVectors(emission, *load, 7).at(0);
        EXPECT_EQ(message.function, isGeneration7 ? 10u : 12u);
        EXPECT_EQ(message.descriptor, (isGeneration7 ? 0x2114000 : 0x2104000) + kResource);
        // Each vertex has four elements of the register, with its address in the first: z of the
        // second vertex, element 6, goes to element 4. The structured form puts x of another
        // vector right behind the address, in elements 1 and 5.
        for (uint32_t vertex = 0; vertex < emission.GetVertexCount(); ++vertex) {
            EXPECT_EQ(message.Get(0, 4 * vertex), emission.Get(kFirstVectorSource, 4 * vertex + 2));
            if (opcode == EVorn7ParallelOpcode::LD_STRUCTURED_SRV) {
                EXPECT_EQ(message.Get(0, 4 * vertex + 1),
                    emission.Get(kFirstVectorSource + 2, 4 * vertex));
            }
        }
        EXPECT_EQ(emission.Get(kFirstVectorResult, 2), 9u);

        load->Destination(0).writeMask = 0b0011;
        // The bits from 8 on stand for the components that are left out: 0b1100 when only x and y
        // are written. In the descriptors above they are zero.
        EXPECT_EQ(SendVectors(emission, *load).at(0).descriptor >> 8 & 0x3F, 0xCu);
    }
    CVorn7CPLdInstruction* load;
    EXPECT_EQ(CVorn7CPLdInstruction::Create(
                  pool, EVorn7ParallelOpcode::URB_READ_OWORD, width, false, load),
        kInvalidRequest);
    EXPECT_EQ(load, nullptr);
}

TEST_P(Vorn7ParallelLoadTest, FindsItsBufferWhileItRuns) {
    CVectorEmission emission(generation, width);
    const auto load =
        Make<CVorn7CPLdInstruction>(pool, EVorn7ParallelOpcode::LD_STRUCTURED_SRV, width, true);
    // Make has set kResource. With 0 in its place, source 2 alone decides the low byte of the
    // descriptor.
    load->SetResourceIndex(0);
    for (const uint32_t index : {1u, 200u}) {
        // An index from kFirstConstantBuffer on has to stop at the last slot below it.
        const uint32_t expected = std::min(index, CEmission::kFirstConstantBuffer - 1);
        emission.Set(load->SourceRegisters(2)[0], 0, index);
        EXPECT_EQ(SendVectors(emission, *load).at(0).descriptor & 0xFF, expected);
    }
    // An immediate must reach the descriptor just as the register's value did.
    load->SetSourceImmediate(2, 1);
    EXPECT_EQ(SendVectors(emission, *load).at(0).descriptor & 0xFF, 1u);
}

TEST_P(Vorn7ParallelLoadTest, IsTheSameOnlyAtTheSamePlace) {
    using CKey = SVorn7CPLdValueNumberingHashKey;
    const auto make = [&] {
        return Make<CVorn7CPLdInstruction>(pool, EVorn7ParallelOpcode::LD_RAW_SRV, width, true);
    };
    // Both get the same register numbers from Make, so their keys can differ only by what is
    // changed afterwards.
    const auto first = make();
    const auto second = make();
    EXPECT_TRUE(first->IsValueNumberingCandidate());
    EXPECT_TRUE(HaveEqualKeys<CKey>(*first, *second));
    second->Source(0).swizzle = 0;
    EXPECT_FALSE(HaveEqualKeys<CKey>(*first, *second));
    // Puts the swizzle back, or the last check would find different keys whatever the immediates
    // were.
    second->Source(0).swizzle = kAllComponents;
    first->SetSourceImmediate(1, 4);
    second->SetSourceImmediate(1, 8);
    EXPECT_FALSE(HaveEqualKeys<CKey>(*first, *second));
}

} // namespace
} // namespace Dovr3D
