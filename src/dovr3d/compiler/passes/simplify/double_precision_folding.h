// Has double-precision instructions read a double directly where it was only split into halves and
// joined again.
//
// In SSA form. Splits and joins may lose their last reader and are left to dead-code removal.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t FoldDoublePrecisionSplitJoins(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
