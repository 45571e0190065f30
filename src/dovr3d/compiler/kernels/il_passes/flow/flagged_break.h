#pragma once

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

// For a continue or a return that has to leave more blocks than a break can: sets the flag and
// breaks, under the jump's condition if it has one. The jump is used up.
inline void AppendFlaggedBreak(
    CListRewrite& list, CShaderInstruction& jump, const IL::SOperand& flag) {
    const bool isConditional = jump.GetSourceOperandCount() != 0;
    if (isConditional) {
        jump.GetWritableOpcodeToken().SetOpcode(EShaderOpcode::If);
        list.Append(jump);
    }
    list.Append(MakeInstruction(EShaderOpcode::Move, flag, IL::Integer(0xFFFFFFFF)));
    list.Append(MakeInstruction(EShaderOpcode::Break));
    if (isConditional)
        list.Append(MakeInstruction(EShaderOpcode::EndIf));
}

} // namespace Dovr3D
