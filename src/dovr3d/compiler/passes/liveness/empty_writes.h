// An instruction may be left of which nothing is needed but the old value that it passes on. It
// becomes a copy.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// Puts the copies behind such instructions, which get the dead mark. Liveness has marked the blocks
// that hold some.
uint32_t ReplaceEmptyWrites(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
