/*
 * Finds, for each block, the registers that are written on every path from the function's entry to
 * the block's end. A block begins with the intersection of its predecessors' sets, then adds its
 * own writes and the summaries of the functions it calls. Passes over the graph repeat until no
 * set changes, and the exit's set then goes into the function's summary, which callers read in
 * turn.
 */
#include "dovr3d/compiler/passes/liveness/must_write_sets.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/liveness/register_sets.h"

namespace Dovr3D {

namespace {

// What every way into the block has written. Nothing is known yet of a block that was not visited,
// so it forbids nothing: a loop's first visit looks only at the ways that lead there from outside.
void CollectAtEntry(const CVorn4LIRBasicBlock& block, CRegisterSet& written) {
    written.Clear();
    // Without this test a block that nothing leads to would keep the full set, as if all registers
    // had been written.
    if (!block.predecessors.GetSize())
        return;
    written.SetAll();
    for (const CVorn4LIRBasicBlock* predecessor : block.predecessors)
        written.Intersect(predecessor->mustWrite);
}

uint32_t ComputeAtExit(
    CVorn4LIRControlFlowGraph& graph, CVorn4LIRBasicBlock& block, CRegisterSet& written) {
    CollectAtEntry(block, written);
    for (const CVorn4LIRInstruction* instruction : block.GetInstructions()) {
        for (const uint32_t reg : instruction->WrittenRegisters())
            written.SetBit(reg);
        if (!instruction->IsCall())
            continue;
        const CVorn4KernelFunction* const callee = FindCalledFunction(graph, *instruction);
        if (!callee)
            return kInvalidRequest;
        written.Union(callee->registers.mustWrite);
    }
    return kSuccess;
}

} // namespace

uint32_t ComputeMustWriteSets(
    CVorn4LIRControlFlowGraph& graph, uint32_t registerCount, bool& changed) {
    CRegisterSet written(registerCount);
    CRegisterSet& summary = graph.GetFunction()->registers.mustWrite;
    if (written.GetSize() != registerCount || !summary.Resize(registerCount))
        return kOutOfMemory;

    // A change can reach a block already passed, through a loop's back edge, so only a whole pass
    // without changes ends the search.
    for (bool isStable = false; !isStable;) {
        isStable = true;
        for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            const uint32_t result = ComputeAtExit(graph, *block, written);
            if (!Succeeded(result))
                return result;
            if (block->mustWrite == written)
                continue;
            isStable = false;
            block->mustWrite = written;
            // The assignment reports no failure, so a copy that differs from its source is taken
            // as lack of memory.
            if (block->mustWrite != written)
                return kOutOfMemory;
        }
    }
    return AddRegisters(summary, graph.exit->mustWrite, changed) ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
