/*
 * Walks each block backwards from the registers alive at its end and notes the largest number met
 * on the way. Liveness must have been computed before, as `live.out` is the only start the walk
 * has. One sparse set serves all blocks and is cleared for each.
 */
#include "dovr3d/compiler/passes/liveness/register_pressure.h"

#include <algorithm>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

using CAliveRegisters = Ktl::CSparseSet<CAllocator>;

void EstimateBlock(CVorn4LIRBasicBlock& block, CAliveRegisters& alive, uint32_t& maximum) {
    alive.Clear();
    for (const uint32_t reg : block.live.out)
        alive.Add(reg);
    block.registerPressure = alive.GetCount();

    const CInstructionList& instructions = block.GetInstructions();
    for (auto position = instructions.End(); position != instructions.Begin();) {
        const CVorn4LIRInstruction& instruction = **--position;
        if (instruction.IsSelfCopy({}))
            continue;
        // In front of the label stand phis, whose sources are not alive together, and their copies.
        if (instruction.IsLabel() || instruction.IsPhi())
            break;
        // Destinations are removed before sources are added, so a register that is both written
        // and read stays alive in front of the instruction. With 3 alive, writing one of them and
        // reading two new ones gives 3 - 1 + 2 = 4.
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            for (const uint32_t reg : instruction.DestinationRegisters(i))
                alive.Remove(reg);
        }
        for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i) {
            for (const uint32_t reg : instruction.SourceRegisters(i))
                alive.Add(reg);
        }
        block.registerPressure = std::max(block.registerPressure, alive.GetCount());
    }
    maximum = std::max(maximum, block.registerPressure);
}

} // namespace

uint32_t EstimateRegisterPressure(
    CVorn4LIRControlFlowGraph& graph, uint32_t registerCount, uint32_t& maximum) {
    CAliveRegisters alive(registerCount);
    if (alive.GetSize() != registerCount)
        return kOutOfMemory;
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks())
        EstimateBlock(*block, alive, maximum);
    return kSuccess;
}

} // namespace Dovr3D
