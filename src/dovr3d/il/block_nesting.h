// What a walk through an instruction list must know of opcodes: which of them open, close and leave
// blocks, which change registers that they don't name, and how deep the walk stands in blocks.
#pragma once

#include <cstdint>

#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

constexpr bool OpensIf(EShaderOpcode opcode) {
    return opcode >= EShaderOpcode::IfCompare && opcode <= EShaderOpcode::If;
}
constexpr bool OpensLoop(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    return opcode == Loop || opcode == While || opcode == Do || opcode == Repeat;
}
constexpr bool ClosesLoop(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    return opcode == EndLoop || opcode == EndWhile || opcode == EndDoIf || opcode == EndRepeat;
}
constexpr bool IsBreakOpcode(EShaderOpcode opcode) {
    return opcode >= EShaderOpcode::Break && opcode <= EShaderOpcode::BreakCompare;
}
constexpr bool IsContinueOpcode(EShaderOpcode opcode) {
    return opcode == EShaderOpcode::Continue || opcode == EShaderOpcode::ContinueIf;
}

// Instructions that change more temporaries than their destinations name: matrix products write the
// registers behind the destination too, and functions share the temporaries of their callers.
constexpr bool WritesManyTemporaries(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    return (opcode >= MatrixProduct3x2 && opcode <= MatrixProduct4x4) || opcode == Call ||
           opcode == CallIf || opcode == InterfaceCall;
}

struct SBlockNesting {
    int32_t ifs = 0;
    int32_t loops = 0;
    int32_t switches = 0;

    constexpr void Follow(EShaderOpcode opcode) {
        ifs += OpensIf(opcode) - (opcode == EShaderOpcode::EndIf);
        loops += OpensLoop(opcode) - ClosesLoop(opcode);
        switches += (opcode == EShaderOpcode::Switch) - (opcode == EShaderOpcode::EndSwitch);
    }
    constexpr bool IsOutsideAll() const { return !ifs && !IsInsideBreakable(); }
    // Whether there is an open block that a break would leave.
    constexpr bool IsInsideBreakable() const { return loops || switches; }
};

} // namespace Dovr3D
