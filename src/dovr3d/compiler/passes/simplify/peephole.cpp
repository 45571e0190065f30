/*
 * Walks the instructions of a block in order and tries the rules that fit the kind of each. Rules
 * that need a new instruction put it into a CReplacement, which Run installs if it is not empty;
 * the others are handed the changed flag and report through it themselves. Arithmetic on vectors
 * is first offered to MergePartialWrites, and only an instruction that was not merged goes on to
 * the other rules. A failure ends the walk of the block at once, and what was changed before stays
 * changed.
 */
#include "dovr3d/compiler/passes/simplify/peephole.h"

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/flag_folding.h"
#include "dovr3d/compiler/passes/simplify/multiply_add_fusion.h"
#include "dovr3d/compiler/passes/simplify/partial_write_merge.h"
#include "dovr3d/compiler/passes/simplify/power_and_root_fusion.h"
#include "dovr3d/compiler/passes/simplify/replacement.h"

namespace Dovr3D {

namespace {

class CPeephole {
public:
    CPeephole(CVorn4LIRBasicBlock& block, CVorn4ShaderSymbolTable& symbols,
        const SPeepholeOptions& options, bool& changed)
        : block_(block), table_(block.GetSSAMappingTable()), symbols_(symbols), options_(options),
          changed_(changed) {}

    uint32_t Run();

private:
    uint32_t Simplify(CVorn4LIRInstruction& instruction, CReplacement& replacement);
    uint32_t SimplifyBranch(CVorn6CommonFlowControlInstruction& branch, CReplacement& replacement);
    // Tries the rules that hold for arithmetic on vectors and on single channels alike.
    uint32_t Fuse(const CVorn4LIRInstruction& instruction, CReplacement& replacement);

    CVorn4LIRBasicBlock& block_;
    CVorn4SSAMappingTable& table_;
    CVorn4ShaderSymbolTable& symbols_;
    const SPeepholeOptions& options_;
    bool& changed_;
};

uint32_t CPeephole::Run() {
    CInstructionList& instructions = block_.GetInstructions();
    CVorn4LIRBasicBlock::CPosition position = instructions.Begin();
    while (position != instructions.End()) {
        CVorn4LIRInstruction& instruction = **position;
        if (instruction.GetKind() == EInstructionKind::ChannelParallelAlu) {
            bool merged;
            const uint32_t result = MergePartialWrites(
                static_cast<CVorn4CPALUInstruction&>(instruction), table_, merged);
            if (!Succeeded(result))
                return result;
            if (merged) {
                changed_ = true;
                // The position must leave the entry before it is removed. If the reader that took
                // over the work comes later in the walk, it may itself be merged into the next
                // write: partial writes of x, then y, then z can end up as one instruction.
                CVorn4LIRBasicBlock::CPosition write = position++;
                block_.RemoveInstruction(write);
                continue;
            }
        }
        // Made anew for each instruction, so that whatever a rule built without getting it
        // installed is released at the end of the round.
        CReplacement replacement(block_, symbols_);
        uint32_t result = Simplify(instruction, replacement);
        if (Succeeded(result) && !replacement.IsEmpty()) {
            changed_ = true;
            // Install leaves the position on the new instruction. The increment below then goes on
            // behind the replaced one, and the new one is not looked at again in this walk.
            result = replacement.Install(position);
        }
        if (!Succeeded(result))
            return result;
        ++position;
    }
    return kSuccess;
}

uint32_t CPeephole::Simplify(CVorn4LIRInstruction& instruction, CReplacement& replacement) {
    switch (instruction.GetKind()) {
    case EInstructionKind::FlowControl:
        return SimplifyBranch(
            static_cast<CVorn6CommonFlowControlInstruction&>(instruction), replacement);
    case EInstructionKind::ChannelSerialAlu:
        // Selects have the same kind as other serial arithmetic, so they must be told apart before
        // Fuse.
        if (IsSerialSelect(instruction)) {
            return FoldSelectCondition(
                static_cast<CVorn4CSALUInstruction&>(instruction), table_, changed_);
        }
        return Fuse(instruction, replacement);
    case EInstructionKind::ChannelParallelAlu:
        return Fuse(instruction, replacement);
    case EInstructionKind::ChannelSerialComparison:
        return SimplifySerialComparison(
            static_cast<CVorn4CSComparisonInstruction&>(instruction), table_, changed_);
    default:
        return kSuccess;
    }
}

uint32_t CPeephole::SimplifyBranch(
    CVorn6CommonFlowControlInstruction& branch, CReplacement& replacement) {
    // The condition is folded first, so that the comparison rule works on the branch as this one
    // left it. After a failure the second rule is not tried.
    const uint32_t result = FoldBranchCondition(branch, table_, changed_);
    return Succeeded(result) ? FoldComparisonIntoBranch(branch, replacement) : result;
}

// At most one rule runs per instruction, so the replacement is filled no more than once. A sum
// without fusesMultiplyAdd, or an exponential with expandsPowers, leaves it empty and still counts
// as success.
uint32_t CPeephole::Fuse(const CVorn4LIRInstruction& instruction, CReplacement& replacement) {
    if (Computes(&instruction, kExponential) && !options_.expandsPowers)
        return FusePower(instruction, replacement);
    if (Computes(&instruction, kReciprocal))
        return FoldReciprocalRoot(instruction, replacement);
    const bool isSum = Computes(&instruction, kAdd) || Computes(&instruction, kDoubleAdd);
    return isSum && options_.fusesMultiplyAdd ? FuseMultiplyAdd(instruction, replacement)
                                              : kSuccess;
}

} // namespace

uint32_t CombineInstructions(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
    const SPeepholeOptions& options, bool& changed) {
    return VisitBlocksInOrder(graph, [&](CVorn4LIRBasicBlock& block) {
        // Each block brings its own mapping table reference, hence one CPeephole per block; the
        // changed flag is shared by them.
        return CPeephole(block, symbols, options, changed).Run();
    });
}

} // namespace Dovr3D
