// Replaces arithmetic on sixteen channels that stands between joins and splits of its halves by an
// instruction for each half, which makes the joins and splits superfluous.
//
// In SSA form, with the mapping table up to date. What is replaced gets the dead mark.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

uint32_t SplitWideALUInstructions(
    CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
