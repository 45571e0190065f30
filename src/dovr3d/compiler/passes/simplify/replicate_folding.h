// Has instructions read one element for all channels themselves, where it was replicated into a
// register for them.
//
// In SSA form. The SSA mapping table is used but not kept up to date; the replicating instructions
// are left to dead-code removal.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"

namespace Dovr3D {

class CVorn4KernelFunction;

// Takes all functions of the kernel, null where one was not compiled. `sparesThreeSources`: the
// adapter wants instructions with three sources left alone (EAdapterFlag::KeepReplicatedOperands).
uint32_t FoldReplicates(const Ktl::CDynamicArray<CVorn4KernelFunction*, CAllocator>& functions,
    uint32_t registerCount, bool sparesThreeSources);

} // namespace Dovr3D
