// How many registers a function needs at the same time.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// Notes each block's largest number of general registers alive together, and raises the maximum.
uint32_t EstimateRegisterPressure(
    CVorn4LIRControlFlowGraph& graph, uint32_t registerCount, uint32_t& maximum);

} // namespace Dovr3D
