// Moves the values for which there was no room into scratch memory, in all functions of a kernel.
#pragma once

#include <cstdint>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/passes/registers/interference_graph.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;
class CVorn4ShaderSymbolTable;
class IShaderDecomposer;

// `spilled` holds heads of values, as AllocateRegisters leaves them. The kernel then needs
// registers anew: fresh numbers come from the symbol table's renumbering counter.
uint32_t InsertSpillCode(CVorn4KernelFunctionList& kernel, IShaderDecomposer& decomposer,
    CVorn4ShaderSymbolTable& symbols, const CVorn4LIRInterferenceGraph& interference,
    const Ktl::CSparseSet<CAllocator>& spilled, bool separatesSiblings);

} // namespace Dovr3D
