// Finds instructions that compute what another one has computed on every path before them, and lets
// whoever reads their results read those of the earlier one.
//
// In SSA form, with the mapping table up to date. Where a result stood comes a copy, which loses
// its readers: the caller removes dead code. Phis must not be isolated yet, as their copies would
// be taken for renamings, too.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t NumberValues(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
