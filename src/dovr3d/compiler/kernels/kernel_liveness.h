// What must be known of all functions of a kernel together, because registers pass from one to the
// other: each analysis goes round the functions until nothing is new.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/liveness/component_liveness.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;

// Which registers each subroutine writes on all its ways. Liveness needs it.
uint32_t ComputeMustWriteSets(CVorn4KernelFunctionList& kernel, uint32_t registerCount);

// Leaves the liveness in the blocks and functions, and in the kernel's register marks which
// registers are read as flags. What nobody reads gets the dead mark; see component_liveness.h for
// what the options change in the code. Siblings are collected in the last round, whose results
// hold.
uint32_t ComputeLiveness(
    CVorn4KernelFunctionList& kernel, uint32_t registerCount, const SLivenessOptions& options);

// Which registers each function reads and writes, by itself and with its callees.
uint32_t ComputeRegisterSummaries(CVorn4KernelFunctionList& kernel, uint32_t registerCount);

} // namespace Dovr3D
