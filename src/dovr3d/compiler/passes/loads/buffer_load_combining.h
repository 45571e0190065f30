// Has a vertex read elements of a buffer that lie at known distances from each other with one
// message for up to four of them.
//
// In SSA form, with the mapping table up to date. Kernels of a single vertex stay as they are.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

uint32_t CombineBufferLoads(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
