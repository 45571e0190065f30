// How much it would cost to keep each register in memory.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/indexed_array.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// The costs in all functions of a kernel together.
struct SSpillCosts {
    // The arrays in this record are indexed by register number and have an element for each
    // register.
    Ktl::CArray<float, CAllocator> costs;
    Ktl::CArray<bool, CAllocator> mustStay;
    // The largest number of general registers alive at the same time.
    uint32_t mostAlive = 0;

    // Sets everything to 0. Answers a result word.
    uint32_t Initialize(uint32_t registerCount);
};

// Adds the function's share to the costs.
uint32_t ComputeSpillCosts(CVorn4LIRControlFlowGraph& graph, SSpillCosts& costs);

} // namespace Dovr3D
