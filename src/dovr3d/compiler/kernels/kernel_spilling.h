// Moves the values for which there was no room into scratch memory, in all functions of a kernel.
#pragma once

#include <cstdint>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/passes/registers/interference_graph.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;
class CVorn4ShaderSymbolTable;
class IShaderDecomposer;

struct SSpillingOptions {
    // Whether the liveness knows what lives in dominator siblings.
    bool knowsSiblings = false;
    // Whether the kernel finds out by itself where its scratch memory begins, as compute kernels on
    // some adapters do.
    bool recalculatesScratchBase = false;
};

// `spilled` holds the heads of values, as AllocateRegisters leaves them. The symbols' renumbering
// counter must be the number of the kernel's registers; it grows by those that the new code needs.
uint32_t InsertSpillCode(CVorn4KernelFunctionList& kernel, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols, const CVorn4LIRInterferenceGraph& interference,
    const Ktl::CSparseSet<CAllocator>& spilled, const SSpillingOptions& options);

} // namespace Dovr3D
