/*
 * Sends the atomics that all channels make to one constant address through an expansion into a
 * single one. Run goes over the loads and stores, HasConstantAddress sifts them by what
 * AnalyzeUniformValues left in passState, and AddOnce has the instruction expand itself and puts
 * the additional instructions around it. The blocks and the SSA mapping table change in place, and
 * the first failure ends the walk, with earlier changes left standing.
 */
#include "dovr3d/compiler/passes/uniformity/uniform_atomics.h"

#include "dovr3d/compiler/lir/channel_serial/memory_access.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

class CUniformAtomics {
public:
    CUniformAtomics(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), symbols_(symbols), table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        for (CBlock* block : graph_.GetBlocks()) {
            CBlock::CPosition next = block->GetInstructions().Begin();
            while (next != block->GetInstructions().End()) {
                // Steps on before the block changes: AddOnce puts the old values right in front of
                // the former successor, and the walk does not visit what was inserted.
                const CBlock::CPosition position = next++;
                const EInstructionKind kind = (*position)->GetKind();
                if (kind != EInstructionKind::ChannelSerialLoadVorn7 &&
                    kind != EInstructionKind::ChannelSerialStoreVorn7)
                    continue;
                auto& atomic = static_cast<CVorn7CSMemoryInstruction&>(**position);
                if (!HasConstantAddress(atomic))
                    continue;
                const uint32_t result = AddOnce(*block, position, next, atomic);
                if (!Succeeded(result))
                    return result;
            }
        }
        return kSuccess;
    }

private:
    CVorn4LIRInstruction* GetAddress(const CVorn4LIRInstruction& atomic, uint32_t source) const {
        const auto registers = atomic.SourceRegisters(source);
        return registers.empty() ? nullptr : table_.GetInstruction(registers[0]);
    }

    // Whether the address is a constant that is set where channels go different ways: its value is
    // then uniform within one block only.
    bool HasConstantAddress(const CVorn7CSMemoryInstruction& atomic) const {
        const uint32_t count = atomic.GetAggregatableAddressCount();
        for (uint32_t i = 0; i < count; ++i) {
            const CVorn4LIRInstruction* const address = GetAddress(atomic, i);
            // A region of 0, for a value that is uniform in the whole function, is turned down
            // just like kVarying; only a block's id passes.
            if (!address || address->GetKind() != EInstructionKind::ChannelSerialAlu ||
                !address->IsMoveImmediate() || !address->passState.uniformRegion ||
                address->passState.uniformRegion == SPassState::kVarying)
                return false;
        }
        // Without such addresses the loop has nothing to object to, and the count of 0 makes the
        // answer false.
        return count;
    }

    // Takes the atomic out of the mapping table while its registers may change, and enters it
    // again even if the expansion or an insertion failed. Without parts.sum nothing is inserted
    // and the addresses keep their flags.
    uint32_t AddOnce(CBlock& block, const CBlock::CPosition& position,
        const CBlock::CPosition& next, CVorn7CSMemoryInstruction& atomic) {
        atomic.RemoveFromSSAMappingTable(table_);
        SScalarAtomicParts parts;
        uint32_t result =
            atomic.ExpandToScalarAtomic(graph_.GetKernel().descriptor, symbols_, parts);
        // Puts one of the new instructions into the block, which owns it from then on. If that
        // fails, the instruction is freed.
        const auto insert = [&](const CBlock::CPosition& place, CVorn4LIRInstruction* part) {
            if (!part)
                return;
            const uint32_t inserted = block.InsertNewInstruction(place, part);
            // Only noted, so that the parts still to come are handed over as well and do not
            // remain without an owner.
            if (!Succeeded(inserted))
                result = inserted;
        };
        if (Succeeded(result) && parts.sum) {
            insert(position, parts.channelNumbers);
            insert(position, parts.sum);
            insert(next, parts.oldValues);
            // A single channel sends the sum, whichever that is, so all channels must have the
            // address.
            for (uint32_t i = 0; i < atomic.GetAggregatableAddressCount(); ++i) {
                CVorn4LIRInstruction& address = *GetAddress(atomic, i);
                address.SetFlags(address.GetFlags() | kNoMask);
            }
        }
        const uint32_t recorded = atomic.AddToSSAMappingTable(table_);
        return Succeeded(result) ? recorded : result;
    }

    CVorn4LIRControlFlowGraph& graph_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4SSAMappingTable& table_;
};

} // namespace

uint32_t ScalarizeUniformAtomics(
    CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols) {
    return CUniformAtomics(graph, symbols).Run();
}

} // namespace Dovr3D
