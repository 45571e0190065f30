// Leaves sums and products that only the additions behind them need in the accumulator, where they
// take no register.
//
// In SSA form, with the mapping table and the liveness up to date. Nothing may move afterwards.
//
// No caller reaches this: no program sets the flag that asks for it.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

uint32_t ForwardThroughAccumulator(CVorn4LIRControlFlowGraph& graph);

} // namespace Dovr3D
