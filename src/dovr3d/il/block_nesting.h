// What a walk through a list must know of opcodes: which open, close and leave blocks, which reach
// beyond their operands, and how deep it stands.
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
// registers behind it too, and functions share the temporaries of their callers.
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
    // A break would leave one of the blocks.
    constexpr bool IsInsideBreakable() const { return loops || switches; }
};

} // namespace Dovr3D
