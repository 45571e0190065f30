/*
 * Traces operands of each eligible instruction back through copies and, where a replicate wrote
 * the value, swaps in the replicate's own source. FoldReplicates sets up one CReplicateFolding per
 * block and passes it the instructions that CanReadElements admits. Fold then decides operand by
 * operand, with IsSpared holding back some operands of three-source operations. The mapping table
 * must be current, since it leads from a register to its writer.
 */
#include "dovr3d/compiler/passes/simplify/replicate_folding.h"

#include <algorithm>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// Turning copies away loses nothing: Fold looks past them from whichever instruction reads their
// result.
bool CanReadElements(const CVorn4LIRInstruction& instruction) {
    // A marker keeps the very register that it names, and so does a copy with its place at a call.
    return !(instruction.IsMarker() || instruction.HasFixedRegisters() ||
             instruction.IsReplicateComponent() || instruction.IsReplicateVector() ||
             instruction.IsCopy() || instruction.IsSplit() || instruction.IsJoin() ||
             instruction.IsOrderingBarrier() || instruction.IsInstrumentation() ||
             instruction.IsPhi() || instruction.IsInputLookupTable() ||
             instruction.IsIndirectInputLoad() || instruction.AssemblesPayload());
}

class CReplicateFolding {
public:
    CReplicateFolding(CVorn4LIRBasicBlock& block, bool sparesThreeSources)
        : table_(block.GetSSAMappingTable()),
          generation_(block.GetKernel().descriptor.renderCoreGeneration),
          sparesThreeSources_(sparesThreeSources) {}

    uint32_t Fold(CVorn4LIRInstruction& reader);

private:
    bool IsSpared(const CVorn4LIRInstruction& reader, uint32_t source) const;

    CVorn4SSAMappingTable& table_;
    const uint32_t generation_;
    const bool sparesThreeSources_;
};

uint32_t CReplicateFolding::Fold(CVorn4LIRInstruction& reader) {
    const uint32_t sources = reader.GetSourceCount() - reader.GetAddedSourceCount();
    // Added sources stand last and carry old values, so they stay out: with three sources, one of
    // them added, only 0 and 1 are tried.
    for (uint32_t i = 0; i < sources; ++i) {
        const CVorn4LIRInstruction* const writer =
            SkipCopies(table_, reader.SourceRegisters(i), reader.GetQuarter());
        const bool isReplicated =
            writer && (writer->IsReplicateComponent() || writer->IsReplicateVector());
        // An operand that is already scalar or a replicated vector has its own way of reading
        // elements, which the swap would overwrite.
        if (!isReplicated || reader.Source(i).isScalar || reader.Source(i).isReplicatedVector ||
            !reader.AcceptsCopyPropagation() || IsSpared(reader, i))
            continue;
        const uint32_t result =
            reader.ChangeOperands(table_, [&] { return reader.CopySource(*writer, 0, i); });
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

// A vector multiply-add folds only operands whose swizzle repeats one component, and none at all
// with sparesThreeSources_ set. For the listed channel-serial operations that flag holds back
// source 0, and on generation 7 the others too; elsewhere sources 1 and 2 still fold.
bool CReplicateFolding::IsSpared(const CVorn4LIRInstruction& reader, uint32_t source) const {
    if (Computes(&reader, kMultiplyAdd) && IsVectorInstruction(reader)) {
        return sparesThreeSources_ || !IsReplicated(reader.Source(source).swizzle);
    }
    const bool hasThreeSources = reader.GetKind() == EInstructionKind::ChannelSerialAlu &&
                                 (reader.Is(EAluOpcode::FMAD) || reader.Is(EAluOpcode::FLERP) ||
                                     reader.Is(EAluOpcode::UBFE) || reader.Is(EAluOpcode::IBFE) ||
                                     reader.Is(EAluOpcode::BFI));
    return hasThreeSources && sparesThreeSources_ && (source == 0 || generation_ == kGeneration7);
}

} // namespace

uint32_t FoldReplicates(CVorn4LIRControlFlowGraph& graph, bool sparesThreeSources) {
    return VisitBlocksInOrder(graph, [&](CVorn4LIRBasicBlock& block) {
        CReplicateFolding folding(block, sparesThreeSources);
        uint32_t result = kSuccess;
        for (CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            // After a failure the rest of the block is passed over, so the first error is what
            // gets returned.
            if (CanReadElements(*instruction) && Succeeded(result))
                result = folding.Fold(*instruction);
        }
        return result;
    });
}

} // namespace Dovr3D
