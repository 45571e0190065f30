/*
 * Splits blocks that have a branch in their middle, as a loop written by a pass leaves them. Such
 * a loop turns one block into three: the code up to the loop start, the body with an edge to
 * itself, and the remainder, which takes over the old successors and loop marks. After the last
 * split the blocks are renumbered and both orders computed anew, because the orders hold ids. A
 * graph without such a loop stays as it is.
 */
#include "dovr3d/compiler/passes/graph/inserted_loops.h"

#include <algorithm>
#include <utility>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dominators.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CGraph = CVorn4LIRControlFlowGraph;

// Answers the end of the list for a block without a branch.
CBlock::CPosition FindBehindFirstBranch(CBlock& block) {
    // The position steps past the branch, so a block whose first branch is its last instruction
    // gives the end too, which means that there is nothing to split.
    CBlock::CPosition position = block.GetInstructions().Begin();
    while (position != block.GetInstructions().End()) {
        if ((*position++)->IsFlowControl())
            break;
    }
    return position;
}

// Moves what follows the first branch, and the edges to the successors, into a new block.
uint32_t SplitBehindFirstBranch(CGraph& graph, uint32_t index, const CBlock::SNesting& nesting) {
    CBlock& block = *graph.GetBlocks().GetElement(index);
    // The block count serves as an id until SplitInsertedLoops renumbers all blocks.
    CBlock* const rest = CBlock::Create(graph.GetKernel(), graph.GetBlockCount(), nesting);
    if (!rest)
        return kOutOfMemory;
    const uint32_t result = graph.InsertBlockAt(rest, index + 1, &block == graph.exit);
    if (!Succeeded(result))
        return result;
    CInstructionList& instructions = block.GetInstructions();
    rest->GetInstructions().Splice(rest->GetInstructions().End(), instructions,
        FindBehindFirstBranch(block), instructions.End());
    // The marks tell how a block ends, so they go with its tail.
    rest->isLoopStart = std::exchange(block.isLoopStart, false);
    rest->isLoopEnd = std::exchange(block.isLoopEnd, false);
    rest->isConditionalLoop = std::exchange(block.isConditionalLoop, false);
    for (CBlock* successor : block.successors) {
        if (!rest->successors.Append(successor))
            return kOutOfMemory;
        std::ranges::replace(successor->predecessors, &block, rest);
    }
    block.successors.Delete();
    return block.AddEdgeTo(*rest);
}

uint32_t SplitLoop(CGraph& graph, uint32_t index) {
    CBlock& before = *graph.GetBlocks().GetElement(index);
    const CBlock::SNesting around = before.nesting;
    uint32_t result = SplitBehindFirstBranch(
        graph, index, {.ifDepth = around.ifDepth, .loopDepth = around.loopDepth + 1});
    // The first remainder still holds the loop end and the code behind it, so it is cut once more,
    // with the outer nesting for what follows.
    if (Succeeded(result))
        result = SplitBehindFirstBranch(graph, index + 1, around);
    if (!Succeeded(result))
        return result;
    CBlock& body = *graph.GetBlocks().GetElement(index + 1);
    // Set only after both splits, which would otherwise pass these marks on to the remainder.
    before.isLoopStart = body.isLoopEnd = graph.hasLoops = true;
    return body.AddEdgeTo(body);
}

} // namespace

uint32_t SplitInsertedLoops(CGraph& graph, bool& hasNewBlocks) {
    const uint32_t blockCount = graph.GetBlockCount();
    // The number of blocks grows while the loop runs, as blocks are split.
    for (uint32_t i = 0; i < graph.GetBlockCount(); ++i) {
        CBlock& block = *graph.GetBlocks().GetElement(i);
        // After a split, the first block and the body both end with their branches, but the
        // remainder two places on may hold another loop. One block with two loops grows to three
        // blocks, then to five.
        if (FindBehindFirstBranch(block) == block.GetInstructions().End())
            continue;
        if (const uint32_t result = SplitLoop(graph, i); !Succeeded(result))
            return result;
    }
    if (graph.GetBlockCount() == blockCount)
        return kSuccess;
    hasNewBlocks = true;
    for (uint32_t i = 0; i < graph.GetBlockCount(); ++i)
        graph.GetBlocks().GetElement(i)->id = i;
    const uint32_t result = ComputeForwardOrder(graph);
    return Succeeded(result) ? ComputeReverseOrder(graph) : result;
}

} // namespace Dovr3D
