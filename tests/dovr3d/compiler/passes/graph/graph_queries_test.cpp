// What the driver and the passes ask about a graph as a whole.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/graph/kernel_content.h"
#include "dovr3d/compiler/passes/graph/register_collection.h"
#include "dovr3d/compiler/passes/graph/test_graph.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

// The matchers below compare order too, so the expected lists follow the order in which the set is
// walked, which is ascending.
std::vector<uint32_t> List(const CRegisterSet& set) {
    std::vector<uint32_t> registers;
    for (const uint32_t reg : set)
        registers.push_back(reg);
    return registers;
}

// A register pair is not sorted as one: of f32-f33, 32 counts as a flag and 33 as a general
// register, while r40 brings 41 along.
TEST(RegisterCollection, KeepsFlagsApart) {
    const lir_text::CKernel kernel(R"(
        f30, r20 = FCMP_gt r1, r2
        (f30) r21 = FMOV r20 | r21
        f32-f33, r40 = JOINFLAG f30, f31
    )");
    CRegisterSet general, flags;
    EXPECT_EQ(CollectWrittenRegisters(kernel.GetGraph(), general, flags), kSuccess);
    EXPECT_THAT(List(general), ElementsAre(20, 21, 33, 40, 41));
    EXPECT_THAT(List(flags), ElementsAre(30, 32));
    // The same two sets serve for the reads, so what was written is dropped first.
    general.Delete();
    flags.Delete();
    EXPECT_EQ(CollectReadRegisters(kernel.GetGraph(), general, flags), kSuccess);
    // The value behind the bar is a read as well: r21 is kept where f30 is off. The flag in front
    // of the instruction, f30, likewise counts among the read flags.
    EXPECT_THAT(List(general), ElementsAre(1, 2, 20, 21));
    EXPECT_THAT(List(flags), ElementsAre(30, 31));
}

// Replacements apply to sources alone: r10 is still written by the second instruction, although
// its reader now takes r30.
TEST(RegisterCollection, RedirectsReadersOfReplacedRegisters) {
    const lir_text::CKernel kernel("r20 = FADD r10[1], r11[2]\n r10 = FMOV r12");
    CRegisterReplacements replacements;
    ASSERT_TRUE(replacements.SetElement(10, {.isReplaced = true, .reg = 30}));
    // A value in the upper half lies four elements higher, so r11[2] becomes r31[6].
    ASSERT_TRUE(replacements.SetElement(11, {.isReplaced = true, .isUpperHalf = true, .reg = 31}));
    EXPECT_EQ(ApplyRegisterReplacements(kernel.GetGraph(), replacements), kSuccess);
    EXPECT_EQ(kernel.Print(), kernel.Normalize("r20 = FADD r30[1], r31[6]\n r10 = FMOV r12"));
}

TEST(KernelContent, TellsWhichPassesHaveSomethingToDo) {
    // The kernel ends with the call, so the content is returned by value. Dominators are computed
    // before the content is collected.
    const auto collect = [](std::string_view text, uint32_t simdWidth = 8) {
        const lir_text::CKernel kernel(text, {.simdWidth = simdWidth});
        EXPECT_EQ(ComputeDominators(kernel.GetGraph()), kSuccess);
        SKernelContent content;
        CollectContent(kernel.GetGraph(), content);
        return content;
    };
    EXPECT_FALSE(collect("r20 = FADD r1, r2").branches);
    EXPECT_TRUE(collect("if f30\n endif").branches);
    EXPECT_TRUE(collect("r20, r30 = LOADDUALCONSTANT cb0, r1").loadsConstants);
    EXPECT_TRUE(collect("r20 = REPLICATECOMPONENT r1").replicates);
    EXPECT_TRUE(collect("r20 = FMOV r1").movesFloats);
    // The same kind of addition is wide at 16 channels but not at 8, and a flag in front of it
    // keeps it from counting even at 16.
    EXPECT_FALSE(collect("r20 = FADD r1, r2").hasWideAlu);
    EXPECT_TRUE(collect("r20 = FADD r2, r4", 16).hasWideAlu);
    EXPECT_FALSE(collect("(f30) r20 = FADD r2, r4", 16).hasWideAlu);
}

// The 7 is the answer when no barrier has a second destination. In the second text the first SYNC
// is passed over, the next one gives r22, and r24 comes too late.
TEST(KernelContent, FindsTheRegisterOfTheFirstBarrierThatHasOne) {
    const auto find = [](std::string_view text) {
        return FindSyncResultRegister(lir_text::CKernel(text).GetGraph(), 7);
    };
    EXPECT_EQ(find("r20 = SYNC r0"), 7u);
    EXPECT_EQ(find("r20 = SYNC r0\n r21, r22 = SYNC r0\n r23, r24 = SYNC r0"), 22u);
}

// A label number of 0 means that the block does not end with a label, which includes a block
// without instructions.
TEST(BlockQueries, FindTheLabelAtTheEnd) {
    EXPECT_EQ(CTestGraph(1, {})[0].GetLastInstructionLabel(), 0u) << "an empty block";
    const lir_text::CKernel kernel("r20 = FMOV r1\n label 7");
    EXPECT_EQ(kernel.GetGraph().exit->GetLastInstructionLabel(), 7u);
}

// SYNC and SET_RTZ stand alone in blocks 1 and 2, which pushes the scratch write into block 3.
TEST(BlockContents, ListWhatNoInstructionMayCross) {
    const lir_text::CKernel kernel(R"(
        r20 = COPYREG r1
        r21 = SYNC r0
        SET_RTZ
        r22 = WRITEDUALSCRATCHREG_I r0, r20, 3
    )");
    SummarizeBlocks(kernel.GetGraph());
    // Takes the flag to look at as a pointer to a member and returns the numbers of the blocks
    // where it is set.
    const auto count = [&](bool SBlockContents::*content) {
        std::vector<uint32_t> blocks;
        for (const CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
            if (block->contents.*content)
                blocks.push_back(block->id);
        }
        return blocks;
    };
    EXPECT_THAT(count(&SBlockContents::synchronizes), ElementsAre(1));
    EXPECT_THAT(count(&SBlockContents::changesRounding), ElementsAre(2));
    EXPECT_THAT(count(&SBlockContents::writesScratch), ElementsAre(3));
    // Summarizing also leaves a pointer to the block in its instructions. Forgetting has to clear
    // both that pointer and the summaries.
    EXPECT_EQ(kernel.GetBlock(0).GetLastInstruction()->passState.block, &kernel.GetBlock(0));
    ForgetBlockSummaries(kernel.GetGraph());
    EXPECT_EQ(kernel.GetBlock(0).GetLastInstruction()->passState.block, nullptr);
    EXPECT_THAT(count(&SBlockContents::synchronizes), testing::IsEmpty());
}

} // namespace
} // namespace Dovr3D
