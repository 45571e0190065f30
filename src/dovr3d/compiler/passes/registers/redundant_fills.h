// Looks, once registers are assigned, for fills whose value still stands in some register: they
// become copies from there, or vanish. Spilled flags come back from the flag that held them last.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// `simdWidth` is that of the dispatch. Registers from the counts on are not looked at.
uint32_t RemoveRedundantFills(CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth,
    uint32_t flagCount, uint32_t registerCount);

} // namespace Dovr3D
