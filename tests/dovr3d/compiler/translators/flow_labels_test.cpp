/*
 * Checks how label numbers are handed out in sequence and how the labels of open loops and
 * switches are stacked. A loop takes three at once and a switch one, and closing a block brings
 * back the labels of the one around it.
 */
#include "dovr3d/compiler/translators/flow_labels.h"

#include <gtest/gtest.h>

#include "services/result.h"

namespace Dovr3D {
namespace {

// Counting from 1, the outer loop gets 1 to 3, the inner one 4 to 6 and the switch 7. With the
// switch and the inner loop closed, a break goes to 3 again. With nothing open the label is 0.
TEST(FlowLabels, KeepsTheLabelsOfNestedLoopsAndSwitches) {
    CFlowLabels labels(1);
    EXPECT_EQ(labels.GetLabel(), 0u);
    ASSERT_EQ(labels.PushLoopLabels(), kSuccess);
    ASSERT_EQ(labels.PushLoopLabels(), kSuccess);
    ASSERT_EQ(labels.PushBreakLabel(), kSuccess);
    EXPECT_EQ(labels.GetLoopStartLabel(), 4u);
    EXPECT_EQ(labels.GetLoopContinueLabel(), 5u);
    EXPECT_EQ(labels.GetBreakLabel(), 7u);
    EXPECT_EQ(labels.PopBreakLabel(), kSuccess);
    EXPECT_EQ(labels.PopLoopLabels(), kSuccess);
    EXPECT_EQ(labels.GetBreakLabel(), 3u);
}

// A refused pop must leave the stack as it was, so the break label is still 1.
TEST(FlowLabels, PopsNothingOfALoopThatIsNotOpen) {
    CFlowLabels labels(1);
    ASSERT_EQ(labels.PushBreakLabel(), kSuccess);
    EXPECT_EQ(labels.PopLoopLabels(), kInvalidRequest);
    EXPECT_EQ(labels.PopLabel(), kInvalidRequest);
    EXPECT_EQ(labels.GetBreakLabel(), 1u);
}

// Four numbers are left: one goes to function 9 and three to the loop. After that a function
// already known still gets its label, but a new one is refused.
TEST(FlowLabels, GivesAFunctionOneLabelAndRunsOut) {
    CFlowLabels labels(CFlowLabels::kLimit - 4);
    uint32_t first, again;
    ASSERT_EQ(labels.GetFunctionLabel(9, first), kSuccess);
    EXPECT_EQ(labels.PushLoopLabels(), kSuccess);
    EXPECT_EQ(labels.PushLabel(), kInvalidRequest);
    EXPECT_EQ(labels.GetFunctionLabel(9, again), kSuccess);
    EXPECT_EQ(again, first);
    EXPECT_EQ(labels.GetFunctionLabel(10, again), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
