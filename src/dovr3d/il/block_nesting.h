// Which opcodes open and close blocks, and how deep a walk through a list stands in them.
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
