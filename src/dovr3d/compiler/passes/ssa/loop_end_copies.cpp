#include "dovr3d/compiler/passes/ssa/loop_end_copies.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/ssa/phi_placement.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

// What the register holds at the end of a predecessor. A register that a phi of this block writes
// has no value there yet, but the phi's source has, and with it the register that was copied into
// the source.
uint32_t FindValueAt(CBlock& block, uint32_t predecessor, uint32_t reg) {
    const CVorn4SSAMappingTable& table = block.GetSSAMappingTable();
    CVorn4LIRInstruction* const phi = table.GetInstruction(reg);
    if (!phi || block.GetPhis().Find(phi) == block.GetPhis().End())
        return reg;
    const uint32_t source = AsPhi(phi).Value(predecessor);
    const CVorn4LIRInstruction* const copy = table.GetInstruction(source);
    return copy && copy->IsCopy() && copy->ReadRegisters().size() == 1 ? copy->ReadRegisters()[0]
                                                                       : source;
}

// `firstRegister` is the phi's source for predecessor 0; those for the others follow at intervals
// of `step`.
uint32_t ReplaceByPhi(CBlock& block, const CVorn4LIRInstruction& copy, uint32_t position,
    uint32_t simdWidth, uint32_t firstRegister, uint32_t step) {
    const bool isFlag = copy.GetFixedDestinationCount() != 0;
    const uint32_t written = copy.WrittenRegisters()[position];
    const uint32_t read = copy.ReadRegisters()[position];
    const uint32_t predecessorCount = block.predecessors.GetSize();
    CVorn4PhiInstruction* phi;
    uint32_t result = CVorn4PhiInstruction::Create(block.GetPool(), block.GetKernel().descriptor,
        isFlag ? EPhiOpcode::Flag : EPhiOpcode::Register, predecessorCount, written, phi);
    if (!Succeeded(result))
        return result;
    phi->SetFlags(copy.GetFlags());
    phi->SetQuarter(copy.GetQuarter());
    phi->SetExemptFromIsolation(true);
    phi->Result() = written;
    for (uint32_t i = 0; i < predecessorCount; ++i) {
        phi->Value(i) = firstRegister + i * step;
        result = block.predecessors.GetElement(i)->InsertCopyAtEnd(
            isFlag ? CBlock::ECopy::Flag : CBlock::ECopy::Register, simdWidth, phi->Value(i),
            FindValueAt(block, i, read));
        if (!Succeeded(result))
            break;
        // Neither the payload nor a phi tells which half of the channels a value belongs to: the
        // replaced copy does.
        CVorn4LIRInstruction& inserted = *block.GetSSAMappingTable().GetInstruction(phi->Value(i));
        if (!inserted.IsNoMask())
            inserted.TakeChannelsOf(copy, written);
    }
    if (!Succeeded(result)) {
        phi->Release();
        return result;
    }
    result = InsertPhi(block, phi);
    return Succeeded(result) ? phi->AddToSSAMappingTable(block.GetSSAMappingTable()) : result;
}

uint32_t SplitCopies(CBlock& block, uint32_t simdWidth, CVorn4ShaderSymbolTable& symbols) {
    CInstructionList& instructions = block.GetInstructions();
    CBlock::CPosition first = instructions.Begin();
    while (first != instructions.End() && (*first)->IsPhi())
        ++first;
    uint32_t copyCount = 0;
    uint32_t registerCount = 0;
    for (CBlock::CPosition position = first;
         position != instructions.End() && (*position)->IsCopy(); ++position) {
        ++copyCount;
        registerCount += static_cast<uint32_t>((*position)->WrittenRegisters().size());
    }

    // Copies that stand together in one predecessor get registers in a row, as the original ones
    // may have.
    uint32_t next = symbols.TakeVirtualRegisters(registerCount * block.predecessors.GetSize());
    for (; copyCount; --copyCount) {
        const CVorn4LIRInstruction& copy = **first;
        for (uint32_t i = 0; i < copy.WrittenRegisters().size(); ++i) {
            const uint32_t result = ReplaceByPhi(block, copy, i, simdWidth, next++, registerCount);
            if (!Succeeded(result))
                return result;
        }
        CBlock::CPosition replaced = first++;
        block.RemoveInstruction(replaced);
    }
    return kSuccess;
}

} // namespace

bool IsReachedByContinue(const CVorn4LIRBasicBlock& block) {
    const auto continues = [](const CBlock* predecessor) {
        const auto* const last = AsFlowControl(predecessor->GetLastInstruction());
        return last && last->IsContinue();
    };
    return block.isLoopEnd && std::ranges::any_of(block.predecessors, continues);
}

uint32_t SplitLoopEndCopies(
    CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth, CVorn4ShaderSymbolTable& symbols) {
    for (CBlock* block : graph.GetBlocks()) {
        if (!IsReachedByContinue(*block))
            continue;
        const uint32_t result = SplitCopies(*block, simdWidth, symbols);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
