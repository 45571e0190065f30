// Shortens chains of partial writes in vector code. Such a write carries the other components of
// its register along, so that all later readers wait for the whole chain. A reader that needs none
// of the components that a write changed reads the value from before that write.
//
// In SSA form. Writes may lose their last reader; the caller removes dead code when `changed` was
// set, which is never cleared here.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t BypassTiedSources(CVorn4LIRControlFlowGraph& graph, bool& changed);

} // namespace Dovr3D
