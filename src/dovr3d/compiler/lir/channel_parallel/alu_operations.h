// What the arithmetic opcodes of vertex, geometry, hull and domain shaders mean, as a table: which
// operands they have and which native instruction computes them on which types.
#pragma once

#include <bit>
#include <cstdint>

#include "dovr3d/compiler/lir/alu_operation.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

struct SParallelOperation : SAluOperation {
    uint32_t operandCount = 0;
    // Which operands are immediates of the instruction itself, a bit for each. The others are its
    // sources, in turn.
    uint32_t immediateOperands = 0;
    // The immediate is a packed vector of floats.
    bool isPacked = false;

    constexpr uint32_t GetImmediateCount() const { return std::popcount(immediateOperands); }
    constexpr uint32_t GetSourceCount() const { return operandCount - GetImmediateCount(); }
    constexpr bool IsImmediate(uint32_t operand) const { return immediateOperands >> operand & 1; }
    // The number of the source, or of the immediate, that the operand is.
    constexpr uint32_t GetIndex(uint32_t operand) const {
        const uint32_t before = (1u << operand) - 1;
        return std::popcount(
            (IsImmediate(operand) ? immediateOperands : ~immediateOperands) & before);
    }
};

// Comparisons have operations too. Sampling, loads and arithmetic on doubles have none.
const SParallelOperation& GetParallelOperation(EParallelOpcode opcode);

// Whether generation 6 lacks the opcode.
constexpr bool IsFromGeneration7(EParallelOpcode opcode) {
    return IsBetween(opcode, EParallelOpcode::F32TO16, EParallelOpcode::USUBB);
}

} // namespace Dovr3D
