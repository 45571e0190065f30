#include "dovr3d/compiler/passes/graph/dead_instructions.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

using CPosition = CVorn4LIRBasicBlock::CPosition;

namespace {

CPosition RemoveDeadFrom(CVorn4LIRBasicBlock& block, CPosition position) {
    while (position != block.GetInstructions().End() && (*position)->passState.isDead) {
        CPosition dead = position++;
        block.RemoveInstruction(dead);
    }
    return position;
}

} // namespace

CPosition NextInstruction(CVorn4LIRBasicBlock& block, CPosition position) {
    if (position != block.GetInstructions().End() && !(*position)->passState.isDead)
        ++position;
    return RemoveDeadFrom(block, position);
}

void RemoveDeadInstructions(CVorn4LIRControlFlowGraph& graph) {
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        CPosition position = block->GetInstructions().Begin();
        while (position != block->GetInstructions().End())
            position = NextInstruction(*block, position);
    }
}

} // namespace Dovr3D
