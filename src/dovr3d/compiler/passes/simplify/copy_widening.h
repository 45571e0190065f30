// Joins copies of single registers into one copy where the results are read together, so that the
// register allocator sees them as a group.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"

namespace Dovr3D {

class CVorn4KernelFunction;
using CKernelFunctions = Ktl::CDynamicArray<CVorn4KernelFunction*, CAllocator>;

enum class ECopyWidening : uint8_t {
    // What subroutines hand back: the copies at their exits.
    SubroutineResults,
    All,
};

// Takes all functions of the kernel, null where one was not compiled: a group may be read in one
// function and copied in another.
uint32_t WidenCopies(const CKernelFunctions& functions, ECopyWidening widening,
    uint32_t registerCount, uint32_t simdWidth);

} // namespace Dovr3D
