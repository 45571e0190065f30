// What the passes that move code want to know of a kernel in SSA form.
#pragma once

#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "dovr3d/compiler/passes/liveness/register_pressure.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"

namespace Dovr3D {

// All of them answer a result word.

inline uint32_t SummarizeForMotion(const lir_text::CKernel& kernel) {
    uint32_t pressure = 0;
    SummarizeBlocks(kernel.GetGraph());
    return EstimateRegisterPressure(kernel.GetGraph(), kernel.GetRegisterCount(), pressure);
}

inline uint32_t Analyse(const lir_text::CKernel& kernel) {
    uint32_t result = CPassOrder(kernel).ComputeDominance();
    if (Succeeded(result))
        result = ComputeLiveness(kernel.GetFunctions(), kernel.GetRegisterCount(), {});
    return Succeeded(result) ? SummarizeForMotion(kernel) : result;
}

} // namespace Dovr3D
