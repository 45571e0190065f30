#include "dovr3d/compiler/passes/graph/block_contents.h"

#include "dovr3d/compiler/lir/channel_serial/memory_operations.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

void AddDataMovement(ECommonOpcode opcode, SBlockContents& contents) {
    using enum ECommonOpcode;
    contents.writesScratch |= IsBetween(opcode, WRITESCATTEREDSCRATCHREG, WRITEBLOCKSCRATCHREG) ||
                              opcode == READDUALINSTANCEINPUTSCRATCHREG;
    contents.changesRounding |= IsBetween(opcode, SET_RTZ, SET_RTNE);
}

void AddMemoryWrite(EAluOpcode opcode, SBlockContents& contents) {
    const auto operation = GetMemoryOperation(opcode);
    const bool isShared = operation && operation->memory == EMemoryKind::GroupMemory;
    (isShared ? contents.writesSharedMemory : contents.writesUnorderedAccess) = true;
}

void AddInstruction(const CVorn4LIRInstruction& instruction, SBlockContents& contents) {
    using enum EAluOpcode;
    const auto aluOpcode = static_cast<EAluOpcode>(instruction.GetOpcode());
    switch (instruction.GetKind()) {
    case EInstructionKind::DataMovement:
        AddDataMovement(static_cast<ECommonOpcode>(instruction.GetOpcode()), contents);
        break;
    case EInstructionKind::ChannelSerialLoadVorn7:
        if (IsBetween(aluOpcode, IMM_ATOMIC_ALLOC_UAV, IMM_ATOMIC_CMP_EXCH_TYPED_UAV_3D))
            AddMemoryWrite(aluOpcode, contents);
        break;
    case EInstructionKind::ChannelSerialStoreVorn7:
        if (IsBetween(aluOpcode, STORE_RAW_UAV, ATOMIC_XOR_TYPED_UAV_3D))
            AddMemoryWrite(aluOpcode, contents);
        break;
    case EInstructionKind::ComputePointer:
        contents.hasPointerSideEffects |= instruction.HasSideEffects();
        break;
    case EInstructionKind::Sync:
        contents.synchronizes = true;
        break;
    case EInstructionKind::Function:
        // A call counts as doing all that any function could do.
        if (instruction.IsCall() || instruction.IsVirtualCall()) {
            contents.Add({.writesScratch = true,
                .writesUnorderedAccess = true,
                .writesSharedMemory = true,
                .hasPointerSideEffects = true});
        }
        break;
    default:
        break;
    }
}

} // namespace

void SummarizeBlocks(CVorn4LIRControlFlowGraph& graph) {
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        block->contents = {};
        for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            instruction->passState.block = block;
            AddInstruction(*instruction, block->contents);
        }
    }
}

void ForgetBlockSummaries(CVorn4LIRControlFlowGraph& graph) {
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        block->contents = {};
        block->registerPressure = 0;
        for (CVorn4LIRInstruction* instruction : block->GetInstructions())
            instruction->passState.block = nullptr;
    }
}

} // namespace Dovr3D
