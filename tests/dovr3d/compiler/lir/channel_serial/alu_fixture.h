// Arithmetic instructions with registers of their own, for each generation.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/emission.h"
#include "dovr3d/compiler/lir/holder.h"

namespace Dovr3D {

// The halves of operand n are registers 2n and 2n + 1 from here on.
inline constexpr uint32_t kFirstSource = 10;
inline constexpr uint32_t kFirstResult = 40;

inline const auto kGenerations = testing::Values(kGeneration6, kGeneration7, kGeneration7_5);

// Operand i takes 10 + 2i or 40 + 2i even where it has a single register, so operand 1 begins at
// 12 or 42 at each width and tests can name registers without asking. Up to 15 sources stay below
// the results.
inline void NumberRegisters(CVorn4LIRInstruction& instruction) {
    for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i) {
        for (uint32_t half = 0; half < instruction.Source(i).count; ++half)
            instruction.SourceRegisters(i)[half] = kFirstSource + 2 * i + half;
    }
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        for (uint32_t half = 0; half < instruction.Destination(i).count; ++half)
            instruction.DestinationRegisters(i)[half] = kFirstResult + 2 * i + half;
    }
}

class AluTest : public testing::TestWithParam<uint32_t> {
protected:
    const uint32_t generation = GetParam();

    CHolder<CVorn4CSALUInstruction> Make(
        EAluOpcode opcode, uint32_t width, bool isPredicated = false) {
        CVorn4CSALUInstruction* instruction;
        // EXPECT, because ASSERT can stand only in functions that return void. The fifth argument
        // grows with the width: 1 for 8 channels, 2 for 16.
        EXPECT_EQ(CVorn4CSALUInstruction::Create(pool, PlatformOf(generation), opcode, width,
                      width / 8, isPredicated, instruction),
            kSuccess);
        NumberRegisters(*instruction);
        return CHolder<CVorn4CSALUInstruction>(instruction);
    }

    // Outlives the holders that a test keeps in local variables.
    CLIRPool pool;
};

} // namespace Dovr3D
