// What the instructions of a basic block do besides computing values. The passes that move code
// consult it before they carry an instruction across the block.
#pragma once

#include "dovr3d/compiler/lir/side_effects.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// Sets the contents of each block and lets each instruction know its block. Both hold until blocks
// or instructions change; whoever is done with them forgets them.
void SummarizeBlocks(CVorn4LIRControlFlowGraph& graph);
void ForgetBlockSummaries(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
