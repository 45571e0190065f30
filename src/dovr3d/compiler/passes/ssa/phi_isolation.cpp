#include "dovr3d/compiler/passes/ssa/phi_isolation.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/ssa/loop_end_copies.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "dovr3d/compiler/passes/ssa/value_channels.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

// Whether the writer makes a message header, a mask or the like that is handed on from instruction
// to instruction and never needed twice: a copy would only get in the way.
bool IsTiedToReaders(const CVorn4LIRInstruction& writer) {
    return writer.GetKind() == EInstructionKind::UrbMessageHeader || writer.IsDiscard() ||
           writer.IsExemptFromIsolation() ||
           (writer.GetKind() == EInstructionKind::ChannelSerialAlu &&
               writer.Is(EAluOpcode::AND_COMPOSED));
}

class CPhiIsolation {
public:
    CPhiIsolation(
        CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth, CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), simdWidth_(simdWidth), symbols_(symbols), table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        const uint32_t found = channels_.Find(graph_);
        if (!Succeeded(found))
            return found;
        while (ExemptTiedPhis()) {
        }
        const uint32_t blockCount = graph_.GetBlockCount();
        // The number of blocks grows while some are inserted.
        for (uint32_t i = 0; i < graph_.GetBlockCount(); ++i) {
            LearnFromWriters(*GetBlock(i));
            const uint32_t result = SplitBehindEndIf(i);
            if (!Succeeded(result))
                return result;
        }
        for (CBlock* block : graph_.GetBlocks()) {
            // The phis at the function's entry get what its callers hand in, and the callers have
            // copied that already.
            if (block == graph_.entry || block->GetPhis().IsEmpty())
                continue;
            uint32_t result = IsolateResults(*block);
            for (uint32_t i = 0; Succeeded(result) && i < block->predecessors.GetSize(); ++i)
                result = IsolateSources(*block, i);
            if (!Succeeded(result))
                return result;
        }
        return graph_.GetBlockCount() == blockCount ? kSuccess : RenewOrders();
    }

private:
    CBlock* GetBlock(uint32_t index) const { return graph_.GetBlocks().GetElement(index); }

    // Exempts the phis of values that are tied to their readers. In a loop that may tie phis that
    // were looked at before: answers whether another round is needed.
    bool ExemptTiedPhis() {
        bool hasChanged = false;
        for (CBlock* block : graph_.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetPhis()) {
                CVorn4PhiInstruction& phi = AsPhi(instruction);
                for (uint32_t i = 0; i < phi.GetValueCount() && !phi.IsExemptFromIsolation(); ++i) {
                    const CVorn4LIRInstruction* const writer = table_.GetInstruction(phi.Value(i));
                    if (!writer || !IsTiedToReaders(*writer))
                        continue;
                    phi.SetExemptFromIsolation(true);
                    hasChanged = true;
                }
            }
        }
        return hasChanged;
    }

    void LearnFromWriters(CBlock& block) {
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            for (uint32_t i = 0; i < phi.GetValueCount(); ++i) {
                const CVorn4LIRInstruction* const writer = table_.GetInstruction(phi.Value(i));
                if (writer && !IsTiedToReaders(*writer))
                    phi.TakeChannelsOf(*writer, phi.Value(i));
            }
        }
    }

    // The channels that skipped a conditional run again only behind its last instruction, which
    // ends its block. Copies for all channels get a block of their own behind it.
    uint32_t SplitBehindEndIf(uint32_t index) {
        CBlock& block = *GetBlock(index);
        if (!block.EndsWithEndIf() || !block.successors.GetSize() ||
            block.successors.GetElement(0)->predecessors.GetSize() < 2)
            return kSuccess;
        CBlock* const inserted =
            CBlock::Create(graph_.GetKernel(), graph_.GetBlockCount(), block.nesting);
        if (!inserted)
            return kOutOfMemory;
        const uint32_t result = graph_.InsertBlockAt(inserted, index + 1, false);
        if (!Succeeded(result))
            return result;
        for (CBlock* successor : block.successors) {
            if (!inserted->successors.Append(successor))
                return kOutOfMemory;
            std::replace(
                successor->predecessors.begin(), successor->predecessors.end(), &block, inserted);
        }
        block.successors.Delete();
        CBlock::SLiveness& live = inserted->live;
        if (!live.in.Assign(block.live.out) || !live.out.Assign(block.live.out) ||
            !live.flagsIn.Assign(block.live.flagsOut) || !live.flagsOut.Assign(block.live.flagsOut))
            return kOutOfMemory;
        return block.AddEdgeTo(*inserted);
    }

    static CBlock::ECopy GetCopy(const CVorn4PhiInstruction& phi) {
        return phi.IsFlagPhi() ? CBlock::ECopy::Flag : CBlock::ECopy::Register;
    }
    uint32_t GetWidth(const CVorn4PhiInstruction& phi) const {
        return phi.passState.uniformMark == SPassState::kScalarForm
                   ? 8
                   : CBlock::GetCopyWidth(GetCopy(phi), simdWidth_);
    }

    uint32_t IsolateResults(CBlock& block) {
        // Channels that continue the loop would miss copies of the phis' results here. The copies
        // of the sources are enough: where they are written the result is not alive.
        if (IsReachedByContinue(block))
            return kSuccess;
        CBlock& target = block.EndsWithEndIf() && block.successors.GetSize()
                             ? *block.successors.GetElement(0)
                             : block;
        CBlock::CPosition position = target.GetInstructions().Begin();
        while (position != target.GetInstructions().End() &&
               ((*position)->IsPhi() || (!target.isLoopEnd && (*position)->IsLabel())))
            ++position;
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            if (phi.IsExemptFromIsolation())
                continue;
            const uint32_t result = phi.Result();
            const uint32_t own = symbols_.TakeVirtualRegisters();
            CVorn4LIRInstruction* copy;
            const uint32_t inserted =
                target.InsertCopy(GetCopy(phi), GetWidth(phi), 1, result, own, position, copy);
            if (!Succeeded(inserted))
                return inserted;
            copy->TakeChannelsOf(phi, result);
            channels_.Apply(result, *copy);
            phi.Result() = own;
            if (!Succeeded(table_.SetInstruction(own, &phi)))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    uint32_t IsolateSources(CBlock& block, uint32_t predecessor) {
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            const uint32_t source = phi.Value(predecessor);
            const bool isUndefined =
                source >= symbols_.GetFirstVirtualRegister() && !table_.GetInstruction(source);
            if (phi.IsExemptFromIsolation() || isUndefined)
                continue;
            const uint32_t own = symbols_.TakeVirtualRegisters();
            uint32_t result = block.predecessors.GetElement(predecessor)
                                  ->InsertCopyAtEnd(GetCopy(phi), simdWidth_, own, source);
            if (Succeeded(result)) {
                channels_.Apply(source, *table_.GetInstruction(own));
                // Thousands of values may meet in a phi: the others keep their entries.
                result = ReplaceReads(phi, {&phi.Value(predecessor), 1}, {&own, 1}, table_);
            }
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    uint32_t RenewOrders() {
        const bool hadSiblings = std::ranges::any_of(graph_.GetBlocks(),
            [](const CBlock* block) { return block->dominatorSiblings.GetSize() != 0; });
        for (auto compute : {ComputeForwardOrder, ComputeReverseOrder, ComputeDominators,
                 ComputePostDominators, ComputeDominanceFrontiers}) {
            const uint32_t result = compute(graph_);
            if (!Succeeded(result))
                return result;
        }
        return hadSiblings ? CollectDominatorSiblings(graph_) : kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    const uint32_t simdWidth_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4SSAMappingTable& table_;
    CValueChannels channels_;
};

} // namespace

uint32_t IsolatePhis(
    CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth, CVorn4ShaderSymbolTable& symbols) {
    return CPhiIsolation(graph, simdWidth, symbols).Run();
}

} // namespace Dovr3D
