/*
 * Feeds the shader's functions, instruction by instruction, through one simplifier and copies only
 * what it does not mark as dropped.
 */
#include "dovr3d/compiler/kernels/il_passes/flow/conditional_simplification.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/il/conditional_simplifier.h"

namespace Dovr3D {

uint32_t SimplifyConditionalExpressions(CShader& shader, bool& isChanged) {
    CShaderConditionalExpressionSimplifier simplifier;
    const auto rewrite = [&](CListRewrite& list) {
        // The simplifier serves one function after another, so what it gathered in one must not
        // reach the next.
        simplifier.Reset();
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            bool isDropped = false;
            if (list.Report(simplifier.ProcessInstruction(list.Read(i), isDropped)) && !isDropped)
                list.Copy(i);
        }
    };
    return RewriteFunctions(shader, rewrite, &isChanged);
}

} // namespace Dovr3D
