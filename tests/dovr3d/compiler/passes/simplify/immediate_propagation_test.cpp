/*
 * Checks that known constants move into the instructions that read them and turn into new
 * constants where all sources are known. One test runs the pass over a branch and a loop and looks
 * at the SSA table afterwards; the other tries the map from registers to constants by itself.
 */
#include "dovr3d/compiler/passes/simplify/immediate_propagation.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

// r21 becomes 3 + 4 = 7, and through the copy r24 becomes 7 + 3 = 10. The phi differs from round
// to round, so r26 gets just its second source replaced.
TEST(ImmediatePropagation, FoldsWhatFollowsFromConstants) {
    lir_text::CKernel kernel(R"(
        r20 = MOV_I 3
        r21 = IADD r20, 4
        r22 = IADD r10, r21
        if f1
            r23 = COPYREG r21
            r24 = IADD r23, r20
            USEREG r24
        endif
        loop
            r25 = phi r20, r26
            r26 = IADD r25, r20
        endloop
        USEREG r22
    )");
    kernel.EnterSSAForm();
    ASSERT_EQ(PropagateImmediates(kernel.GetGraph()), kSuccess);
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        r20 = MOV_I 3
        r21 = MOV_I 7
        r22 = IADD r10, 7
        if f1
            r23 = COPYREG r21
            r24 = MOV_I 10
            USEREG r24
        endif
        loop
            r25 = phi r20, r26
            r26 = IADD r25, 3
        endloop
        USEREG r22
    )"));
    // The table must follow the rewriting: register 21 is now defined by a move.
    const CVorn4SSAMappingTable& table = kernel.GetSSAMappingTable();
    EXPECT_TRUE(table.GetInstruction(21)->IsMoveImmediate());
    EXPECT_EQ(table.GetUseCount(21), 1u) << "the copy alone still reads it";
}

TEST(RegisterImmediateMap, KnowsWhatItWasToldLast) {
    CVorn4RegImmedMap map;
    EXPECT_EQ(map.Lookup(7), std::nullopt);
    EXPECT_EQ(map.Insert(7, 1), kSuccess);
    EXPECT_EQ(map.Insert(7, 2), kSuccess);
    EXPECT_EQ(map.Lookup(7), 2u);
    EXPECT_EQ(map.Lookup(6), std::nullopt);
    // Whole values and components are kept apart, so neither answers for the other.
    EXPECT_EQ(map.LookupComponent(7, 0), std::nullopt);
    EXPECT_EQ(map.InsertComponent(7, 3, 5), kSuccess);
    EXPECT_EQ(map.LookupComponent(7, 3), 5u);
    // Components run from 0 to 3; an index of 4 is refused and stores nothing.
    EXPECT_EQ(map.InsertComponent(7, 4, 5), kInvalidRequest);
    EXPECT_EQ(map.LookupComponent(7, 4), std::nullopt);
    EXPECT_EQ(map.Lookup(7), 2u);
}

} // namespace
} // namespace Dovr3D
