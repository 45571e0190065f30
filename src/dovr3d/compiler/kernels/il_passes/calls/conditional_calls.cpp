/*
 * Splits each CallIf into an If, a Call and an EndIf and copies everything else as it is.
 */
#include "dovr3d/compiler/kernels/il_passes/calls/conditional_calls.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

uint32_t LowerConditionalCalls(CShader& shader) {
    using enum EShaderOpcode;
    return RewriteFunctions(shader, [](CListRewrite& list) {
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            if (list.GetOpcode(i) != CallIf) {
                list.Copy(i);
                continue;
            }
            CShaderInstruction call = list.Read(i);
            // Only the opcode of the copy changes, so the If tests the condition that the call
            // carried; the label goes to the plain Call.
            call.GetWritableOpcodeToken().SetOpcode(If);
            list.Append(call);
            list.Append(MakeLabelled(Call, call.GetLabelIndex()));
            list.Append(MakeInstruction(EndIf));
        }
    });
}

} // namespace Dovr3D
