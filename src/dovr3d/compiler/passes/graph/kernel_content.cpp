/*
 * Sums up which kinds of instructions a graph contains, and finds the register that takes the
 * second result of a Sync instruction. Flags are set but never cleared, so the record must start
 * out clean unless several graphs are to add to it. Both functions leave the graph alone but rely
 * on results stored there earlier: the dominator children and the forward postorder.
 */
#include "dovr3d/compiler/passes/graph/kernel_content.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

void AddContent(const CVorn4LIRInstruction& instruction, SKernelContent& content) {
    constexpr uint32_t kWide = 16;
    const EInstructionKind kind = instruction.GetKind();
    const bool isSerialAlu = kind == EInstructionKind::ChannelSerialAlu;
    const bool isParallelAlu = kind == EInstructionKind::ChannelParallelAlu;

    // The join and split kinds don't set the flag, even where IsDoublePrecision answers true for
    // them.
    content.hasDoublePrecision |= instruction.IsDoublePrecision() &&
                                  kind != EInstructionKind::DoublePrecisionJoin &&
                                  kind != EInstructionKind::DoublePrecisionSplit;
    content.loadsMemory |= kind == EInstructionKind::ChannelSerialLoadVorn7;
    content.accessesMemory |= kind == EInstructionKind::ChannelSerialLoadVorn7 ||
                              kind == EInstructionKind::ChannelSerialStoreVorn7;
    content.loadsConstants |= instruction.IsDualOrImmediateBlockConstantLoad();
    content.loadsBuffers |= instruction.IsBufferLoad();
    content.replicates |= instruction.IsReplicateComponent() || instruction.IsReplicateVector();
    // All conditions must hold at once: a serial ALU instruction of width 16 that is predicated,
    // or has one fixed source, doesn't count.
    content.hasWideAlu |= isSerialAlu && instruction.GetSimdWidth() == kWide &&
                          !instruction.GetFixedSourceCount() &&
                          !instruction.GetFixedDestinationCount() && !instruction.IsPredicated();
    content.samplesOrWritesTargets |= kind == EInstructionKind::ChannelSerialSample ||
                                      kind == EInstructionKind::RenderTargetWrite;
    // The kind is tested first, because each opcode enum belongs to one kind.
    content.movesFloats |= (isSerialAlu && instruction.Is(EAluOpcode::FMOV)) ||
                           (isParallelAlu && instruction.Is(EParallelOpcode::FMOV));
}

} // namespace

void CollectContent(const CVorn4LIRControlFlowGraph& graph, SKernelContent& content) {
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        // One block that immediately dominates another is enough, so blocks in a plain chain count
        // as well.
        content.branches |= block->dominatorChildren.GetSize() != 0;
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions())
            AddContent(*instruction, content);
    }
}

// `reg` is the fallback and also the sign for nothing found: the search goes on until a block
// gives a different register.
uint32_t FindSyncResultRegister(const CVorn4LIRControlFlowGraph& graph, uint32_t reg) {
    const auto findInBlock = [&](const CVorn4LIRBasicBlock& block) {
        for (const CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            // The count is tested before Destination(1) is touched, and a second destination with
            // a count of 0 is passed over.
            if (instruction->GetKind() == EInstructionKind::Sync &&
                instruction->GetDestinationCount() > 1 && instruction->Destination(1).count)
                return instruction->DestinationRegisters(1)[0];
        }
        return reg;
    };
    // Walked from its end, the postorder puts a block before those that it dominates, so a Sync
    // there wins over later ones.
    for (uint32_t i = graph.forwardPostorder.GetSize(); i--;) {
        const CVorn4LIRBasicBlock* block =
            graph.FindBlockById(graph.forwardPostorder.GetElement(i));
        if (const uint32_t found = block ? findInBlock(*block) : reg; found != reg)
            return found;
    }
    return reg;
}

} // namespace Dovr3D
