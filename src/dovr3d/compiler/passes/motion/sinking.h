// Moves instructions whose results are needed in one part of a conditional only into that part, so
// that whoever skips it does not compute them.
//
// In SSA form, with the mapping table and the block summaries up to date.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// Sets `changed` when something moved, and never clears it: the liveness is then stale.
uint32_t SinkInstructions(CVorn4LIRControlFlowGraph& graph, bool& changed);

} // namespace Dovr3D
