// In which order the blocks of a graph run, and which of them every path must cross. The results
// stand in the graph and its blocks until blocks or edges change; then all is computed again, in
// the order given here. Results are result words; only a lack of memory makes them fail.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRBasicBlock;
class CVorn4LIRControlFlowGraph;

// Depth-first numbers along the edges and along the reversed edges. Walked from its end, a
// postorder array visits each block before those behind it.
uint32_t ComputeForwardOrder(CVorn4LIRControlFlowGraph& graph);
uint32_t ComputeReverseOrder(CVorn4LIRControlFlowGraph& graph);

// The immediate dominators and the tree that they form. The entry is its own dominator.
uint32_t ComputeDominators(CVorn4LIRControlFlowGraph& graph);
uint32_t ComputePostDominators(CVorn4LIRControlFlowGraph& graph);
// The nearest block that dominates both. There must be one.
CVorn4LIRBasicBlock* FindCommonDominator(CVorn4LIRBasicBlock* first, CVorn4LIRBasicBlock* second);

// Finds for each block the blocks where its values meet others.
uint32_t ComputeDominanceFrontiers(CVorn4LIRControlFlowGraph& graph);

// Finds for each block those where channels may wait while it runs: the other arms of the
// conditional that it belongs to, and what follows the loops around it. An instruction that ignores
// the channel mask would overwrite what lives there. The arms of outer conditionals are siblings of
// the block's dominators.
uint32_t CollectDominatorSiblings(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
