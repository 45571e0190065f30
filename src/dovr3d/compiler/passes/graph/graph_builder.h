// Cuts the instructions of one kernel function into basic blocks and draws the edges between them.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4LIRInstructionList;

// Fills an empty graph, which takes a reference on each instruction, and computes both orders.
//
// A block ends where execution may go elsewhere or come in from elsewhere. An instruction that
// nothing may cross stands in a block alone. Behind a call through an interface come the bodies of
// all functions that it may reach, copied from their own graphs: those are built before.
//
// The channels that wait for the second part of a conditional keep their values in the registers
// that the first part uses. `linksThenToElse` draws an edge from the end of the first part into the
// second, which no channel takes, so that those values count as alive. Whoever leaves it out keeps
// the parts apart by their dominator siblings.
//
// Answers 2 for instructions that don't fit together, such as an else without an if.
uint32_t BuildGraph(CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstructionList& instructions,
    bool linksThenToElse);

} // namespace Dovr3D
