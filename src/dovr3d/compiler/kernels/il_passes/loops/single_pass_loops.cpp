/*
 * Rewrites the lists of a shader, handing the loops that cannot begin a second pass to
 * COpenBlocks, which then gets the first say on later instructions.
 */
#include "dovr3d/compiler/kernels/il_passes/loops/single_pass_loops.h"

#include "dovr3d/compiler/kernels/il_passes/block_exits.h"

namespace Dovr3D {

uint32_t RemoveSinglePassLoops(CShader& shader) {
    return RewriteFunctions(shader, [](CListRewrite& list) {
        COpenBlocks blocks(list);
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            const SBlockExits exits =
                list.GetOpcode(i) == EShaderOpcode::Loop ? FindBlockExits(list, i) : SBlockExits{};
            // A loop without a break keeps its brackets.
            if (exits.firstBreak != exits.end && !exits.hasConditionalBreak && !exits.hasContinue)
                blocks.Push({exits.firstBreak, exits.end});
            else if (!blocks.CloseAt(i))
                list.Copy(i);
        }
    });
}

} // namespace Dovr3D
