/*
 * Checks that instructions marked dead disappear from their block, both while a walk over the
 * block is under way and in one sweep over the graph. A pass sets passState.isDead and leaves the
 * unlinking to NextInstruction, which removes the instruction it is leaving together with dead
 * ones right behind it and returns the next live position. RemoveDeadInstructions does the same
 * job without a walk.
 */
#include "dovr3d/compiler/passes/graph/dead_instructions.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

constexpr std::string_view kText = R"(
    r20 = phi r1, r2
    r21 = COPYREG r20
    r22 = COPYREG r20
    r23 = COPYREG r20
    r24 = COPYREG r21
)";

// The index counts the phi as 0, so r21 to r24 are 1 to 4. It shifts once something has been
// removed.
CVorn4LIRInstruction& GetInstruction(const lir_text::CKernel& kernel, uint32_t index) {
    return **kernel.GetBlock(0).GetInstructions().GetIterator(index);
}

TEST(DeadInstructions, AreRemovedAsAWalkLeavesThem) {
    lir_text::CKernel kernel(kText);
    kernel.EnterSSAForm();
    // Entered after the SSA form is set up, because the use counts checked at the end come from
    // its mapping table.
    CVorn4LIRBasicBlock& block = kernel.GetBlock(0);
    // The walk gives up the instruction that it is at, and those behind it.
    std::vector<uint32_t> visited;
    auto position = block.GetInstructions().Begin();
    while (position != block.GetInstructions().End()) {
        visited.push_back((*position)->WrittenRegisters()[0]);
        if (visited.back() == 21) {
            // Marks r21, where the walk stands, and the two after it. None of them is unlinked
            // yet, so the indices still hold.
            for (uint32_t i : {1, 2, 3})
                GetInstruction(kernel, i).passState.isDead = true;
        }
        position = NextInstruction(block, position);
    }
    // r22 and r23 are skipped, as they were removed in the same step as r21.
    EXPECT_EQ(visited, (std::vector<uint32_t>{20, 21, 24}));
    // r24 still reads r21. Removal goes by the mark alone and does not ask whether a result is
    // used.
    EXPECT_EQ(kernel.Print(), kernel.Normalize("r20 = phi r1, r2\n r24 = COPYREG r21"));
    // The three removed copies were the users of r20, so its count falls from 3 to 0.
    EXPECT_EQ(kernel.GetSSAMappingTable().GetUseCount(20), 0u);
    // Asking again at the end of the block stays at the end.
    EXPECT_EQ(NextInstruction(block, position), block.GetInstructions().End());
}

TEST(DeadInstructions, MayBeAllOfABlock) {
    const lir_text::CKernel kernel(kText);
    for (uint32_t i = 0; i < 5; ++i)
        GetInstruction(kernel, i).passState.isDead = true;
    RemoveDeadInstructions(kernel.GetGraph());
    EXPECT_TRUE(kernel.GetBlock(0).GetInstructions().IsEmpty());
    // The phi is dead as well, and it has to leave the block's list of phis too.
    EXPECT_TRUE(kernel.GetBlock(0).GetPhis().IsEmpty());
}

} // namespace
} // namespace Dovr3D
