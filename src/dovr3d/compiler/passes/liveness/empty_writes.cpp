#include "dovr3d/compiler/passes/liveness/empty_writes.h"

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

// Where the only result of the instruction comes from when nothing new is written; else null.
const SReadSlot* FindPassedValue(CVorn4LIRInstruction& instruction) {
    if (instruction.passState.isDead || instruction.GetWrittenSlotCount() != 1 ||
        instruction.WrittenSlots()[0].GetEffectiveMask())
        return nullptr;
    const SReadSlot* const old = instruction.GetDestinationCount()
                                     ? instruction.FindOldValue(0)
                                     : instruction.FindFixedOldValue(0);
    return old && old->count ? old : nullptr;
}

uint32_t InsertCopyBehind(
    CVorn4LIRBasicBlock& block, CVorn4LIRBasicBlock::CPosition position, const SReadSlot& value) {
    const CVorn4LIRInstruction& instruction = **position;
    const auto written = instruction.WrittenRegisters();
    CVorn4CommonDataMovementInstruction* copy;
    uint32_t result =
        CVorn4CommonDataMovementInstruction::Create(block.GetPool(), block.GetKernel().descriptor,
            instruction.GetDestinationCount() ? ECommonOpcode::COPYREG : ECommonOpcode::COPYFLAG,
            instruction.GetSimdWidth(), static_cast<uint32_t>(written.size()), copy);
    if (!Succeeded(result))
        return result;
    copy->SetQuarter(instruction.GetQuarter());
    copy->SetFlags(instruction.GetFlags() & kNoMask);
    result =
        CVorn4LIRInstruction::CopyRegisters(instruction.RegistersOf(value), copy->ReadRegisters());
    if (Succeeded(result))
        result = CVorn4LIRInstruction::CopyRegisters(written, copy->WrittenRegisters());
    if (!Succeeded(result)) {
        copy->Release();
        return result;
    }
    result = block.InsertInstructionAfter(position, copy);
    return Succeeded(result) ? copy->AddToSSAMappingTable(block.GetSSAMappingTable()) : result;
}

} // namespace

bool IsEmptyWrite(CVorn4LIRInstruction& instruction) {
    return FindPassedValue(instruction) != nullptr;
}

uint32_t ReplaceEmptyWrites(CVorn4LIRControlFlowGraph& graph) {
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        if (!block->needsCopies)
            continue;
        CInstructionList& instructions = block->GetInstructions();
        for (auto position = instructions.End(); position != instructions.Begin();) {
            CVorn4LIRInstruction& instruction = **--position;
            const SReadSlot* const value = FindPassedValue(instruction);
            if (!value)
                continue;
            const uint32_t result = InsertCopyBehind(*block, position, *value);
            if (!Succeeded(result))
                return result;
            instruction.passState.isDead = true;
        }
        block->needsCopies = false;
    }
    return kSuccess;
}

} // namespace Dovr3D
