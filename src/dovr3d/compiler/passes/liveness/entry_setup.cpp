#include "dovr3d/compiler/passes/liveness/entry_setup.h"

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/common/init_instruction.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

// Defines the set's registers from `firstRegister` on, in ascending order in front of the block's
// first instruction, and takes them out of the set.
uint32_t DefineAll(CVorn4LIRBasicBlock& block, EInitOpcode opcode, uint32_t firstRegister,
    CVorn4LIRBasicBlock::CLiveSet& undefined) {
    const auto first = block.GetInstructions().Begin();
    for (const uint32_t reg : undefined) {
        if (reg < firstRegister)
            continue;
        CVorn4InitInstruction* init;
        uint32_t result = CVorn4InitInstruction::Create(
            block.GetPool(), block.GetKernel().descriptor, opcode, 1, init);
        if (!Succeeded(result))
            return result;
        init->WrittenRegisters()[0] = reg;
        result = block.InsertInstruction(first, init);
        if (Succeeded(result))
            result = init->AddToSSAMappingTable(block.GetSSAMappingTable());
        if (!Succeeded(result))
            return result;
    }
    undefined.ClearFrom(firstRegister);
    return kSuccess;
}

} // namespace

uint32_t InitializeUndefinedRegisters(
    CVorn4LIRControlFlowGraph& graph, uint32_t payloadRegisterCount, uint32_t payloadFlagCount) {
    const CVorn4KernelFunction* const function = graph.GetFunction();
    const bool isMain = !function || function->IsMainProgram();
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        if (block->predecessors.GetSize())
            continue;
        const bool hasPayload = isMain && block == graph.entry;
        uint32_t result = DefineAll(
            *block, EInitOpcode::Registers, hasPayload ? payloadRegisterCount : 0, block->live.in);
        if (Succeeded(result)) {
            result = DefineAll(
                *block, EInitOpcode::Flag, hasPayload ? payloadFlagCount : 0, block->live.flagsIn);
        }
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t InsertScratchPointerRecalculation(
    CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols) {
    CVorn4LIRBasicBlock& entry = *graph.entry;
    constexpr uint32_t kWidth = 8;
    CVorn4CSALUInstruction* recalculation;
    const uint32_t result =
        CVorn4CSALUInstruction::Create(entry.GetPool(), entry.GetKernel().descriptor,
            EAluOpcode::RECALC_SCRATCH_PTR, kWidth, 1, false, recalculation);
    if (!Succeeded(result))
        return result;
    recalculation->SetFlags(kNoMask);
    recalculation->DestinationRegisters(0)[0] = symbols.scratchPointer;
    recalculation->SourceRegisters(0)[0] = symbols.threadHeader.Get();
    return entry.InsertInstruction(entry.GetInstructions().Begin(), recalculation);
}

} // namespace Dovr3D
