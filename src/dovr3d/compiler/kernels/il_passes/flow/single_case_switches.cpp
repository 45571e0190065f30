/*
 * Deals with each switch when its first instruction is met: BeginSwitch keeps it, drops it, or
 * starts its replacement. For a replacement it also records in the open blocks where the body
 * ends, which CloseAt looks up later. The loop goes on behind the index that BeginSwitch answers,
 * so what lies between a replaced switch and its label is passed over.
 */
#include "dovr3d/compiler/kernels/il_passes/flow/single_case_switches.h"

#include "dovr3d/compiler/kernels/il_passes/block_exits.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

// Answers the last instruction that is dealt with: the switch itself, or its label.
uint32_t BeginSwitch(CListRewrite& list, uint32_t index, COpenBlocks& blocks) {
    const SBlockExits exits = FindBlockExits(list, index);
    // Without a label nothing in the switch can run, so the loop goes on behind its end.
    if (!exits.labelCount)
        return exits.end;
    if (exits.labelCount > 1 || exits.hasConditionalBreak || exits.firstBreak < exits.firstLabel) {
        list.Copy(index);
        return index;
    }
    const CShaderInstruction label = list.Read(exits.firstLabel);
    const bool isCase = label.GetOpcode() == Case;
    if (isCase) {
        const std::optional<uint32_t> value = GetImmediate(label, 0);
        list.Report(value ? kSuccess : kInvalidRequest);
        CShaderInstruction branch =
            MakeInstruction(IL::Comparing(IfUnsignedCompare, EComparison::Equal), kCopiedOperand,
                IL::Integer(value.value_or(0)));
        branch.CopySourceOperand(list.Read(index), 0, 0);
        ReplicateX(branch, 0);
        list.Append(branch);
    }
    // For example, "switch r0.x, case 3, body, break, endswitch" becomes "if r0.x == 3, body,
    // endif".
    blocks.Push({exits.firstBreak, exits.end, isCase ? EndIf : None});
    return exits.firstLabel;
}

} // namespace

uint32_t LowerSingleCaseSwitches(CShader& shader) {
    return RewriteFunctions(shader, [](CListRewrite& list) {
        COpenBlocks blocks(list);
        for (uint32_t i = 0; i < list.GetCount(); ++i) {
            if (list.GetOpcode(i) == Switch)
                i = BeginSwitch(list, i, blocks);
            else if (!blocks.CloseAt(i))
                list.Copy(i);
        }
    });
}

} // namespace Dovr3D
