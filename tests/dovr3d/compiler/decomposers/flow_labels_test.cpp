/*
 * Checks how labels are numbered and kept on stacks for nested flow control. Labels are handed out
 * in ascending order and not reused after a pop; 0 means that a stack is empty.
 */
#include "dovr3d/compiler/decomposers/flow_labels.h"

#include <gtest/gtest.h>

#include "services/result.h"

namespace Dovr3D {
namespace {

using enum CFlowLabels::EStack;

// A loop takes three labels, for start, continue and break: 1 to 3, then 4 to 6. The switch gets
// 7, and after both pops the outer break is on top again.
TEST(FlowLabels, KeepsTheLabelsOfNestedLoopsAndSwitches) {
    CFlowLabels labels(1);
    EXPECT_EQ(labels.GetTop(Conditional), 0u);
    ASSERT_EQ(labels.PushLoop(), kSuccess);
    ASSERT_EQ(labels.PushLoop(), kSuccess);
    ASSERT_EQ(labels.Push(Break), kSuccess);
    EXPECT_EQ(labels.GetTop(LoopStart), 4u);
    EXPECT_EQ(labels.GetTop(LoopContinue), 5u);
    EXPECT_EQ(labels.GetTop(Break), 7u);
    EXPECT_EQ(labels.Pop(Break), kSuccess);
    EXPECT_EQ(labels.PopLoop(), kSuccess);
    EXPECT_EQ(labels.GetTop(Break), 3u);
}

TEST(FlowLabels, PopsNothingOfALoopThatIsNotOpen) {
    CFlowLabels labels(1);
    ASSERT_EQ(labels.Push(Break), kSuccess);
    // Must fail without touching the break label of the switch.
    EXPECT_EQ(labels.PopLoop(), kInvalidRequest);
    EXPECT_EQ(labels.Pop(Conditional), kInvalidRequest);
    EXPECT_EQ(labels.GetTop(Break), 1u);
}

TEST(FlowLabels, GivesAFunctionOneLabelAndRunsOut) {
    // Leaves room for exactly four labels: one for the function and three for the loop. A known
    // function is still answered afterwards.
    CFlowLabels labels(CFlowLabels::kLimit - 4);
    uint32_t first, again;
    ASSERT_EQ(labels.GetFunctionLabel(9, first), kSuccess);
    EXPECT_EQ(labels.PushLoop(), kSuccess);
    EXPECT_EQ(labels.Push(Conditional), kInvalidRequest);
    EXPECT_EQ(labels.GetFunctionLabel(9, again), kSuccess);
    EXPECT_EQ(again, first);
    EXPECT_EQ(labels.GetFunctionLabel(10, again), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
