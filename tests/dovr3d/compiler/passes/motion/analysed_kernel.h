// What the passes that move code want to know of a kernel in SSA form.
#pragma once

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "dovr3d/compiler/passes/liveness/register_pressure.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"

namespace Dovr3D {

inline uint32_t Analyse(const lir_text::CKernel& kernel) {
    uint32_t result = CPassOrder(kernel).ComputeDominance();
    if (Succeeded(result))
        result = ComputeLiveness(kernel.GetFunctions(), kernel.GetRegisterCount(), {});
    uint32_t pressure = 0;
    if (Succeeded(result)) {
        result = EstimateRegisterPressure(kernel.GetGraph(), kernel.GetRegisterCount(), pressure);
    }
    SummarizeBlocks(kernel.GetGraph());
    return result;
}

} // namespace Dovr3D
