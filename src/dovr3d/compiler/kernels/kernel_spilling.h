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
    // The liveness knows what lives in dominator siblings.
    bool knowsSiblings = false;
    // Compute kernels on some adapters find out by themselves where their scratch memory begins.
    bool recalculatesScratchBase = false;
};

// `spilled` holds the heads of values, as AllocateRegisters leaves them. The symbols' renumbering
// counter must be the number of the kernel's registers; it grows by those that the new code needs.
uint32_t InsertSpillCode(CVorn4KernelFunctionList& kernel, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols, const CVorn4LIRInterferenceGraph& interference,
    const Ktl::CSparseSet<CAllocator>& spilled, const SSpillingOptions& options);

} // namespace Dovr3D
