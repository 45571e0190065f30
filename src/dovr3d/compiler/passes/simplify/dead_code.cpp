#include "dovr3d/compiler/passes/simplify/dead_code.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

bool IsDead(const CVorn4LIRInstruction& instruction, const CVorn4SSAMappingTable& table) {
    if (instruction.passState.isDead)
        return true;
    const auto written = instruction.WrittenRegisters();
    return !written.empty() && !instruction.HasSideEffects() &&
           std::ranges::none_of(written, [&](uint32_t reg) { return table.GetUseCount(reg) != 0; });
}

// Goes from the last instruction to the first: what only a dead one reads dies in the same walk.
void EliminateDeadCode(CVorn4LIRBasicBlock& block) {
    CInstructionList& instructions = block.GetInstructions();
    for (CVorn4LIRBasicBlock::CPosition next = instructions.End(); next != instructions.Begin();) {
        CVorn4LIRBasicBlock::CPosition position = next;
        --position;
        if (IsDead(**position, block.GetSSAMappingTable()))
            block.RemoveInstruction(position);
        else
            next = position;
    }
}

} // namespace

void EliminateDeadCode(CVorn4LIRControlFlowGraph& graph) {
    for (uint32_t i = graph.reversePostorder.GetSize(); i--;) {
        if (CVorn4LIRBasicBlock* const block =
                graph.FindBlockById(graph.reversePostorder.GetElement(i)))
            EliminateDeadCode(*block);
    }
}

} // namespace Dovr3D
