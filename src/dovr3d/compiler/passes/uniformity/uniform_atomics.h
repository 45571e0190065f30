// Has atomic additions to one place in memory, made by all channels, add their sum once.
//
// From generation 7 on, in SSA form, with the mapping table up to date and the findings of
// AnalyzeUniformValues.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4ShaderSymbolTable;

uint32_t ScalarizeUniformAtomics(
    CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols);

} // namespace Dovr3D
