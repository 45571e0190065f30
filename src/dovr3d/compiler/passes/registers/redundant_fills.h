// Once registers are assigned: a fill whose value still stands in some register becomes a copy from
// there, or vanishes.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// `simdWidth` is that of the dispatch.
uint32_t RemoveRedundantFills(CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth,
    uint32_t flagCount, uint32_t registerCount);

} // namespace Dovr3D
