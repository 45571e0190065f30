// Gives the loops that a pass has written into the middle of blocks their own blocks and edges, as
// if they had been there when the graph was built.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// A loop written by a pass is LOOP, a label, code without branches and phis, ENDLOOP_F and a label.
// Where there is one, `hasNewBlocks` is set and the graph gets new ids and orders; dominators and
// liveness are stale.
uint32_t SplitInsertedLoops(CVorn4LIRControlFlowGraph& graph, bool& hasNewBlocks);

} // namespace Dovr3D
