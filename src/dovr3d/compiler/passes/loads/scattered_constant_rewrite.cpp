#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/loads/scattered_constants.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CMovement = CVorn4CommonDataMovementInstruction;

class CScatteredConstantRewrite {
public:
    CScatteredConstantRewrite(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
        const SScatteredConstants& constants, bool usesSampler)
        : graph_(graph), symbols_(symbols), constants_(constants), usesSampler_(usesSampler),
          table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        if (fetched_.GetSize() != constants_.groups.GetSize())
            return kOutOfMemory;
        for (const SScatteredConstantLoad& load : constants_.loads) {
            uint32_t& fetched = fetched_.GetElement(load.group);
            uint32_t result = fetched ? kSuccess : Fetch(load, fetched);
            if (Succeeded(result))
                result = Replicate(load, fetched);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

private:
    // Loads what the group needs in front of its first load; `fetched` gets the register.
    uint32_t Fetch(const SScatteredConstantLoad& load, uint32_t& fetched) {
        const SScatteredConstantGroup& group = constants_.groups.GetElement(load.group);
        const CVorn4LIRInstruction& first = **load.position;
        CMovement* fetch;
        // A pair uses half of the register for each of its two constants.
        uint32_t result = CMovement::Create(*graph_.GetKernel().pool, graph_.GetKernel().descriptor,
            GetFetchOpcode(group), group.isPair ? 8 : 1, 1, fetch);
        if (!Succeeded(result))
            return result;
        fetch->NumberWrittenRegisters(symbols_);
        fetched = fetch->DestinationRegisters(0)[0] = symbols_.TakeVirtualRegisters();
        fetch->SetConstantBuffer(group.buffer);
        fetch->SetComponentMask(static_cast<uint8_t>(group.componentMask));
        fetch->SetImmediate(0, group.offsets[0]);
        if (group.isPair) {
            fetch->SetDualOffsets(true);
            fetch->SetImmediate(1, group.offsets[1]);
        }
        if (fetch->HasMessageHeader()) {
            fetch->SourceRegisters(0)[0] = first.HasMessageHeader() ? first.SourceRegisters(0)[0]
                                                                    : symbols_.threadHeader.Get();
        }
        fetch->SetFlags(kNoMask);
        fetch->passState.uniformMark = first.passState.uniformMark;
        if (group.opcode == ECommonOpcode::LOADSCATTEREDCONSTANT)
            result = SetIndex(load, group, *fetch);
        if (!Succeeded(result)) {
            fetch->Release();
            return result;
        }
        return load.block->InsertNewInstruction(load.position, fetch);
    }

    ECommonOpcode GetFetchOpcode(const SScatteredConstantGroup& group) const {
        using enum ECommonOpcode;
        const bool isIndexed = group.opcode == LOADSCATTEREDCONSTANT;
        if (!group.isPair)
            return isIndexed ? LOADBLOCKCONSTANT : LOADBLOCKCONSTANT_I;
        if (!isIndexed)
            return LOADDUALCONSTANT_I;
        return usesSampler_ ? LOADDUALCONSTANT_SAMPLER : LOADDUALCONSTANT;
    }

    // The index is the same in all channels, but the load reads that of a single one, and nobody
    // knows which of them run: it must be computed in all.
    uint32_t SetIndex(const SScatteredConstantLoad& load, const SScatteredConstantGroup& group,
        CMovement& fetch) {
        uint32_t reg = group.indexRegister;
        if (CVorn4LIRInstruction* const writer = table_.GetInstruction(reg)) {
            uint32_t result = writer->MarkDependencyClosure(table_);
            if (Succeeded(result))
                result = CutOut(load, *writer, reg);
            if (!Succeeded(result))
                return result;
        }
        fetch.SetScalarSource(fetch.HasMessageHeader(), reg, group.indexElement);
        return kSuccess;
    }

    // Where the index is one register of a larger value it is read through a split.
    uint32_t CutOut(
        const SScatteredConstantLoad& load, const CVorn4LIRInstruction& writer, uint32_t& reg) {
        for (const SWrittenSlot& slot : writer.WrittenSlots()) {
            const auto value = writer.RegistersOf(slot);
            const auto place = static_cast<uint32_t>(std::ranges::find(value, reg) - value.begin());
            if (slot.count < 2 || place == slot.count)
                continue;
            CVorn4CommonSplitInstruction* split;
            const uint32_t result = CVorn4CommonSplitInstruction::Create(*graph_.GetKernel().pool,
                graph_.GetKernel().descriptor, ECommonOpcode::SIMDSPLITREG, writer.GetSimdWidth(),
                {.registersPerPart = 1, .registerCount = slot.count}, split);
            if (!Succeeded(result))
                return result;
            split->SetFlags(kNoMask);
            CVorn4LIRInstruction::CopyRegisters(value, split->ReadRegisters());
            symbols_.TakeVirtualRegisters(split->WrittenRegisters());
            reg = split->WrittenRegisters()[place];
            return load.block->InsertNewInstruction(load.position, split);
        }
        return kSuccess;
    }

    // Puts a replicated component in the place of the load.
    uint32_t Replicate(const SScatteredConstantLoad& load, uint32_t fetched) {
        const CVorn4LIRInstruction& replaced = **load.position;
        CMovement* replicate;
        uint32_t result = CMovement::Create(*graph_.GetKernel().pool, graph_.GetKernel().descriptor,
            ECommonOpcode::REPLICATECOMPONENT, replaced.GetSimdWidth(),
            replaced.Destination(0).count, replicate);
        if (!Succeeded(result))
            return result;
        replicate->CopyWrittenRegisters(replaced, 0, 0);
        replicate->SetScalarSource(0, fetched, load.component);
        CopyPassState(replaced, *replicate);
        result = load.block->InsertNewInstruction(load.position, replicate);
        if (!Succeeded(result))
            return result;
        CBlock::CPosition position = load.position;
        load.block->RemoveInstruction(position);
        return kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    CVorn4ShaderSymbolTable& symbols_;
    const SScatteredConstants& constants_;
    const bool usesSampler_;
    CVorn4SSAMappingTable& table_;
    // The register that holds each group's constants, once they are loaded.
    Ktl::CDynamicArray<uint32_t, CAllocator> fetched_{constants_.groups.GetSize()};
};

} // namespace

uint32_t RewriteScatteredConstantLoads(CVorn4LIRControlFlowGraph& graph,
    CVorn4ShaderSymbolTable& symbols, const SScatteredConstants& constants, bool usesSampler) {
    return CScatteredConstantRewrite(graph, symbols, constants, usesSampler).Run();
}

} // namespace Dovr3D
