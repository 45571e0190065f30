/*
 * Finds how a loop or a switch is left, and closes blocks whose brackets a rewrite takes off. One
 * forward scan from the opener gathers the exits. The open blocks form a stack, of which only the
 * innermost is compared with the walk's index.
 */
#include "dovr3d/compiler/kernels/il_passes/block_exits.h"

#include "dovr3d/il/block_nesting.h"

namespace Dovr3D {

SBlockExits FindBlockExits(const CListRewrite& list, uint32_t opener) {
    using enum EShaderOpcode;
    SBlockExits exits;
    SBlockNesting inner;
    for (exits.end = opener + 1; exits.end < list.GetCount(); ++exits.end) {
        const EShaderOpcode opcode = list.GetOpcode(exits.end);
        inner.Follow(opcode);
        if (inner.loops < 0 || inner.switches < 0)
            break;
        // The nesting test comes before the count, so labels of switches further in don't add to
        // it.
        if ((opcode == Case || opcode == Default) && !inner.switches && !exits.labelCount++)
            exits.firstLabel = exits.end;
        // Zero can stand for no break yet, since the scan starts behind the opener, at index one
        // or later.
        if (exits.firstBreak)
            continue;
        if (opcode == Break && inner.IsOutsideAll())
            exits.firstBreak = exits.end;
        else
            exits.hasConditionalBreak |= IsBreakOpcode(opcode) && !inner.IsInsideBreakable();
        exits.hasContinue |= IsContinueOpcode(opcode) && !inner.loops;
    }
    if (!exits.firstBreak)
        exits.firstBreak = exits.end;
    return exits;
}

void COpenBlocks::Push(const SBlock& block) {
    if (list_.Report(blocks_.SetElement(depth_, block) ? kSuccess : kOutOfMemory))
        ++depth_;
}

bool COpenBlocks::CloseAt(uint32_t& index) {
    if (!depth_ || blocks_.GetElement(depth_ - 1).bodyEnd != index)
        return false;
    const SBlock& block = blocks_.GetElement(--depth_);
    if (block.closer != EShaderOpcode::None)
        list_.Append(CShaderInstruction(block.closer));
    index = block.end;
    return true;
}

} // namespace Dovr3D
