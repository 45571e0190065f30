// Lets each instruction fold what is known to be constant: it may change itself, be replaced by
// another one, and tell what its own results are.
//
// In SSA form, with the mapping table up to date.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t PropagateImmediates(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
