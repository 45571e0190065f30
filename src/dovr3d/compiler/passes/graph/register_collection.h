// Which registers the instructions of a graph use, flags apart from all others, and the renaming of
// those that they read.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/indexed_array.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;

// The two Collect functions add registers to the sets. Of a flag that spans two registers the first
// is added to `flags`, the second to `general`. They answer 8 when a set cannot grow.
uint32_t CollectWrittenRegisters(const CVorn4LIRControlFlowGraph& graph,
    Ktl::CBitSet<CAllocator>& general, Ktl::CBitSet<CAllocator>& flags);
uint32_t CollectReadRegisters(const CVorn4LIRControlFlowGraph& graph,
    Ktl::CBitSet<CAllocator>& general, Ktl::CBitSet<CAllocator>& flags);

// What stands in for a register that a pass no longer writes.
struct SRegisterReplacement {
    bool isReplaced = false;
    // The value lies in the upper half of the register that stands in.
    bool isUpperHalf = false;
    uint32_t reg = 0;
};
using CRegisterReplacements = Ktl::CArray<SRegisterReplacement, CAllocator>; // by register

// Redirects the readers and keeps the SSA mapping table up to date. Answers 8 when that cannot
// grow.
uint32_t ApplyRegisterReplacements(
    CVorn4LIRControlFlowGraph& graph, const CRegisterReplacements& replacements);

} // namespace Dovr3D
