#include "dovr3d/compiler/passes/simplify/dead_code.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

TEST(DeadCode, GoesWithAllThatOnlyItReads) {
    lir_text::CKernel kernel(R"(
        r20 = FADD r10, r11
        r21 = FMUL r20, r11
        f30 = FCMP_gt r20, r10
        if f30
            r22 = FMUL r21, r21
            r23, r24 = IMUL r10, r11
            r25 = WRITEDUALSCRATCHREG_I r0, r24, 3
        else
            r26 = FADD r20, r22
        endif
        r27 = phi r22, r26
        loop
            r28 = phi r10, r29
            r29 = FADD r28, r11
        endloop
    )");
    kernel.EnterSSAForm();
    ASSERT_EQ(ComputeReverseOrder(kernel.GetGraph()), kSuccess);
    EliminateDeadCode(kernel.GetGraph());
    // One result of two is read, a write to memory has an effect, and around the loop each value
    // has the other as its reader.
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        r20 = FADD r10, r11
        f30 = FCMP_gt r20, r10
        if f30
            r23, r24 = IMUL r10, r11
            r25 = WRITEDUALSCRATCHREG_I r0, r24, 3
        else
        endif
        loop
            r28 = phi r10, r29
            r29 = FADD r28, r11
        endloop
    )"));
    EXPECT_EQ(kernel.GetSSAMappingTable().GetUseCount(20), 1u);
}

} // namespace
} // namespace Dovr3D
