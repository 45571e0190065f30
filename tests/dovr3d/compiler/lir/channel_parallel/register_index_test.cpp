// Registers that are found by an index.
#include "dovr3d/compiler/lir/channel_parallel/register_index.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"

namespace Dovr3D {
namespace {

using enum EVorn7ParallelOpcode;

constexpr uint32_t kCount = 6;
constexpr uint32_t kFirst = 1; // of the array, to which the index is added
// Source 0 is the array for a read but the value for a write. The index is source 1 for both.
constexpr uint32_t kArray = 0, kValue = 0, kIndex = 1;

// Builds instructions that index an array of kCount registers, and gives each vertex an index of
// its own. Make swizzles the index source to z, so SetIndex has to write z as well: element 2 for
// the first vertex and 6 for the second.
class RegisterIndexTest : public VectorTest {
protected:
    CHolder<CVorn7CPIndexInstruction> Make(EVorn7ParallelOpcode opcode, uint32_t first = kFirst) {
        CVorn7CPIndexInstruction* instruction;
        EXPECT_EQ(CVorn7CPIndexInstruction::Create(pool, opcode, width, kCount, first, instruction),
            kSuccess);
        // Comes before the numbering so that the sources it adds get registers too.
        instruction->AddPartialWriteSources();
        NumberVectorRegisters(*instruction);
        instruction->Source(kIndex).swizzle = 0xAA; // z
        return CHolder<CVorn7CPIndexInstruction>(instruction);
    }
    void SetIndex(CVectorEmission& emission, const CVorn4LIRInstruction& instruction,
        uint32_t vertex, uint32_t index) {
        emission.Set(instruction.SourceRegisters(kIndex)[0], 4 * vertex + 2, index);
    }
};

INSTANTIATE_TEST_SUITE_P(Generations, RegisterIndexTest, kLaterPlatforms);

TEST_P(RegisterIndexTest, ReadsWhereTheIndexSays) {
    for (const bool isPacked : {false, true}) {
        CVectorEmission emission(generation, width);
        const auto read = Make(isPacked ? GET_INDEXED_REG_INPUT_DUALINSTANCE : GET_INDEXED_REG);
        // The indices are 3 and, for a second vertex, 4. With kFirst added they select vectors 4
        // and 5, and 5 is the last of the array.
        for (uint32_t vertex = 0; vertex < emission.GetVertexCount(); ++vertex)
            SetIndex(emission, *read, vertex, 3 + vertex);
        ASSERT_TRUE(emission.Run(std::array{read.get()}));
        for (uint32_t i = 0; i < width; ++i) {
            const uint32_t vector = kFirst + 3 + i / 4;
            const auto array = read->SourceRegisters(kArray);
            // At width 8 a packed register holds two vectors. Vector 5 is then the upper half of
            // array[2], so i = 5 expects element 5 of that register; unpacked, it expects element
            // 5 of array[5]. At width 4 both opcodes read alike.
            const uint32_t expected = isPacked && width == 8
                                          ? emission.Get(array[vector / 2], vector % 2 * 4 + i % 4)
                                          : emission.Get(array[vector], i);
            EXPECT_EQ(emission.Get(kFirstVectorResult, i), expected) << i;
        }
    }
}

TEST_P(RegisterIndexTest, LooksABytesValueUp) {
    CVectorEmission emission(generation, width);
    // The index counts bytes from the start of the table here, so the array begins at 0 and not at
    // kFirst.
    const auto lookup = Make(GET_INDEXED_LOOKUP_TABLE, 0);
    for (uint32_t byte = 0; byte < 32; ++byte) {
        for (uint32_t vertex = 0; vertex < emission.GetVertexCount(); ++vertex) {
            // The vertices have the same table.
            for (uint32_t i = 0; i < 8; ++i) {
                // Byte n of the table holds 0x40 + n: dword 1 is 0x47464544, where index 5 finds
                // 0x45. Dword i is component i % 4 of register i / 4, repeated for each vertex.
                emission.Set(lookup->SourceRegisters(kArray)[i / 4], 4 * vertex + i % 4,
                    0x03020100 + 0x04040404 * i + 0x40404040);
            }
            // The vertices walk the table from opposite ends. As byte and 31 - byte are never
            // equal, neither vertex can pass with the other's index.
            SetIndex(emission, *lookup, vertex, vertex ? 31 - byte : byte);
        }
        ASSERT_TRUE(emission.Run(std::array{lookup.get()}));
        // The byte fills all four components of its vertex, with zeros in the bits above it.
        for (uint32_t i = 0; i < width; ++i)
            EXPECT_EQ(emission.Get(kFirstVectorResult, i), 0x40 + (i < 4 ? byte : 31 - byte));
    }
}

TEST_P(RegisterIndexTest, WritesWhereTheIndexSays) {
    for (const bool isInPlace : {false, true}) {
        for (const bool runsSecond : {true, false}) {
            CVectorEmission emission(generation, width);
            const auto write = Make(SET_INDEXED_REG);
            const auto array = write->DestinationRegisters(0);
            const auto before = write->SourceRegisters(2);
            ASSERT_EQ(before.size(), kCount);
            // In place, the earlier contents share the registers of the array. Otherwise they
            // stand elsewhere, and the registers that the index does not select must be filled
            // from there.
            if (isInPlace)
                write->CopyWrittenToSource(*write, 0, 2);
            for (uint32_t vertex = 0; vertex < emission.GetVertexCount(); ++vertex)
                SetIndex(emission, *write, vertex, 2 + vertex);
            if (!runsSecond && width == 8) {
                // Only the four channels of the first vertex run. The second index lies far
                // outside the array and must have no effect.
                emission.machine.SetChannels(0x0F);
                SetIndex(emission, *write, 1, 0x12345678); // nobody's
            }
            // Worked out before the run, which overwrites the array. Vertex 0 writes register 1 +
            // 2 + 0 = 3 and vertex 1 register 4; other running channels take the earlier contents
            // from source 2. A channel that does not run keeps what the destination held, even in
            // a register that would have been selected.
            uint32_t expected[kCount][8];
            for (uint32_t i = 0; i < kCount * width; ++i) {
                const uint32_t reg = i / width, channel = i % width;
                const bool isRunning = channel < 4 || runsSecond;
                const bool isWritten = isRunning && reg == kFirst + 2 + channel / 4;
                expected[reg][channel] =
                    isWritten   ? emission.Get(write->SourceRegisters(kValue)[0], channel)
                    : isRunning ? emission.Get(before[reg], channel)
                                : emission.Get(array[reg], channel);
            }
            ASSERT_TRUE(emission.Run(std::array{write.get()}));
            for (uint32_t i = 0; i < kCount * width; ++i) {
                EXPECT_EQ(emission.Get(array[i / width], i % width), expected[i / width][i % width])
                    << i / width << '.' << i % width;
            }
        }
    }
}

TEST_P(RegisterIndexTest, RefusesWhatItCannotDo) {
    CVorn7CPIndexInstruction* instruction;
    EXPECT_EQ(CVorn7CPIndexInstruction::Create(pool, SET_ICP_HANDLE, width, 1, 0, instruction),
        kInvalidRequest);
    // A refusal must also clear the pointer, which has no value before the call.
    EXPECT_EQ(instruction, nullptr);
    EXPECT_EQ(CVorn7CPIndexInstruction::Create(pool, GET_INDEXED_REG, 16, 1, 0, instruction),
        kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
