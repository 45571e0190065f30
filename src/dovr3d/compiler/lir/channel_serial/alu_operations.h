// What the arithmetic opcodes of pixel and compute shaders mean, as a table: which operands they
// have and which native instruction computes them on which types.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/alu_operation.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

const SAluOperation& GetAluOperation(EAluOpcode opcode);

// Whether generation 6 lacks the opcode.
constexpr bool IsFromGeneration7(EAluOpcode opcode) {
    return IsBetween(opcode, EAluOpcode::F32TO16, EAluOpcode::PULL_PERSPECTIVE_INTERPOLATION);
}

} // namespace Dovr3D
