// Instructions that a pass has given up but not removed: while it walks a block, other walks and
// lists may still point to them. The pass sets their dead mark and takes them out of the SSA
// mapping table, so that nobody finds them any more.
#pragma once

#include "dovr3d/compiler/passes/graph/basic_block.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// The step of every walk that marks instructions: answers the position of the next live instruction
// behind this one, and removes the dead ones that it leaves or passes.
CVorn4LIRBasicBlock::CPosition NextInstruction(
    CVorn4LIRBasicBlock& block, CVorn4LIRBasicBlock::CPosition position);

void RemoveDeadInstructions(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
