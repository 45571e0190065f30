// Reads neighbouring doublewords of a buffer, which a compute kernel loads one by one, with one
// load of sixteen bytes.
//
// For generation 7 on, in SSA form, with the mapping table up to date. The readers take the new
// load's results; the old loads are left to dead-code removal.
//
// No caller reaches this: no program sets the flag that asks for it.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

uint32_t CoalesceLoads(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
