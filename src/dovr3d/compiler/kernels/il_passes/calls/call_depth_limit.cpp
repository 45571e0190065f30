/*
 * Guards against calls that nest too deep by counting in a temporary while the shader runs. All
 * functions work on the same temporary, which the main function sets to zero first. A counted call
 * raises the depth, runs only within the limit and lowers the depth again.
 */
#include "dovr3d/compiler/kernels/il_passes/calls/call_depth_limit.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

constexpr uint32_t kDeepestCall = 32;

bool CountsDepth(const CShader& shader, CListRewrite& list, uint32_t index) {
    if (list.GetOpcode(index) != Call)
        return list.GetOpcode(index) == InterfaceCall;
    const CShaderFunction* callee =
        shader.GetData().functions.FindFunction(list.Read(index).GetLabelIndex());
    // A compiler-made callee takes up none of the levels.
    return callee && callee->GetKind() != EFunctionKind::CompilerMade;
}

} // namespace

uint32_t LimitCallDepth(CShader& shader) {
    const CShaderFunction::SCallGraph& calls = shader.GetMainFunction()->GetCallGraph();
    if (!calls.isRecursive && calls.callHeight < kDeepestCall)
        return kSuccess;
    const IL::SOperand depth = Scalar(DeclareFreshTemporary(shader));
    shader.GetData().isCallDepthGuarded = true;
    return RewriteFunctions(shader, [&](CListRewrite& list) {
        if (list.GetFunction().IsMainFunction())
            list.Append(MakeInstruction(Move, depth, IL::Integer(0)));
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            if (!CountsDepth(shader, list, i)) {
                list.Copy(i);
                continue;
            }
            list.Append(MakeInstruction(SignedAdd, depth, depth, IL::Integer(1)));
            list.Append(MakeInstruction(IL::Comparing(IfSignedCompare, EComparison::LessEqual),
                depth, IL::Integer(kDeepestCall)));
            list.Copy(i);
            list.Append(MakeInstruction(EndIf));
            // Stands behind the EndIf, so that the depth is restored for skipped calls too: a call
            // at level 33 raises it to 33, fails the test and brings it back to 32.
            list.Append(MakeInstruction(SignedAdd, depth, depth, -IL::Integer(1)));
        }
    });
}

} // namespace Dovr3D
