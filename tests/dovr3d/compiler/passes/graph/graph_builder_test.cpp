/*
 * Checks how shader text is cut into basic blocks and how these are joined by edges. The texts go
 * through lir_text::CKernel, which builds the graph, and PrintBlocks renders it: a block's number,
 * its depth in ifs and loops, its successors, then its instructions. What the print leaves out,
 * such as loop marks, return spans and the exit, is read from the graph itself. The last tests
 * cover texts that must be refused and builds that run out of memory.
 */
#include "dovr3d/compiler/passes/graph/graph_builder.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/passes/graph/test_graph.h"
#include "support/allocation_failures.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

constexpr std::string_view kConditional = R"(
    r20 = COPYREG r1
    if f30
        r21 = COPYREG r2
    else
        r22 = COPYREG r3
    endif
    r23 = COPYREG r4
)";

// Block 1 is the then part and ends with the else. By default it leads to the else part (2) as
// well as to the endif (3).
TEST(GraphBuilder, LinksTheThenPartToTheElsePart) {
    EXPECT_EQ(lir_text::CKernel(kConditional).PrintBlocks(), R"(0 -> 1 2
    r20 = COPYREG r1
    if f30
1 (if 1) -> 2 3
    r21 = COPYREG r2
    else
2 (if 1) -> 3
    r22 = COPYREG r3
3 (if 1) -> 4
    endif
4
    r23 = COPYREG r4
)");
    // With the sibling analysis requested, the edge from 1 to 2 is left out, so neither part is
    // reached through the other.
    const lir_text::CKernel kernel(
        kConditional, {.flags = {.analyses = SKernelCompileFlags::kDominatorSiblings}});
    EXPECT_THAT(CTestGraph::Ids(kernel.GetBlock(1).successors), ElementsAre(3));
}

// The continue in 5 leads to 11, the block of the endloop, not straight back to 1. The endless
// endloop in 11 has no way onward, so 12 is reached by the break in 10. A while is tested inside
// its loop: 9 goes back to 7, and 7 has the way out to 10.
TEST(GraphBuilder, FollowsLoops) {
    const lir_text::CKernel kernel(R"(
        loop
            r20 = COPYREG r1
            if f30
                loop
                    break f31
                endloop f32
                r21 = COPYREG r1
                continue
            endif
            while f33
                r22 = COPYREG r1
            endloop
            break
        endloop
        r23 = COPYREG r1
    )");
    EXPECT_EQ(kernel.PrintBlocks(), R"(0 -> 1
    loop
1 (loop 1) -> 2 6
    r20 = COPYREG r1
    if f30
2 (if 1, loop 1) -> 3
    loop
3 (if 1, loop 2) -> 4 5
    break f31
4 (if 1, loop 2) -> 5 3
    endloop f32
5 (if 1, loop 1) -> 6 11
    r21 = COPYREG r1
    continue
6 (if 1, loop 1) -> 7
    endif
7 (loop 2) -> 8 10
    while f33
8 (loop 2) -> 9
    r22 = COPYREG r1
9 (loop 2) -> 7
    endloop
10 (loop 1) -> 11 12
    break
11 (loop 1) -> 1
    endloop
12
    r23 = COPYREG r1
)");
    EXPECT_TRUE(kernel.GetGraph().hasLoops);
    // A plain loop is marked at the block that ends with the loop instruction, in front of the
    // body (0 and 2); a while is marked at its own block (7).
    for (const uint32_t start : {0, 2, 7})
        EXPECT_TRUE(kernel.GetBlock(start).isLoopStart);
    for (const uint32_t end : {4, 9, 11})
        EXPECT_TRUE(kernel.GetBlock(end).isLoopEnd);
    EXPECT_TRUE(kernel.GetBlock(7).isConditionalLoop);
    // Counts the ifs opened since the innermost loop began: 1 in block 2, 0 again in block 3
    // inside the inner loop, and 1 once more in block 5 behind it. The print shows the whole if
    // depth, which is 1 for all three.
    EXPECT_EQ(kernel.GetBlock(2).nesting.ifDepthInLoop, 1u);
    EXPECT_EQ(kernel.GetBlock(3).nesting.ifDepthInLoop, 0u);
    EXPECT_EQ(kernel.GetBlock(5).nesting.ifDepthInLoop, 1u);
}

// Block 0 stays empty so that the edge back from 2 leads to 1 and not into the entry.
TEST(GraphBuilder, LeavesABlockInFrontOfALoopThatBeginsTheFunction) {
    EXPECT_EQ(lir_text::CKernel(R"(
        while f1
        endloop
    )")
                  .PrintBlocks(),
        R"(0 -> 1
1 (loop 1) -> 2 3
    while f1
2 (loop 1) -> 1
    endloop
3
)");
}

// SET_RTZ and SET_RTNE each fill a block of their own, and the block behind the loop (4) stays
// empty because label 3 opens block 5.
TEST(GraphBuilder, KeepsApartWhatMustStandAlone) {
    EXPECT_EQ(lir_text::CKernel("").PrintBlocks(), "0\n");
    // Labels share a block, except that the first one behind a loop keeps its own.
    const lir_text::CKernel kernel(R"(
        label 1
        label 2
        r20 = COPYREG r1
        SET_RTZ
        r21 = COPYREG r20
        loop
        endloop f30
        label 3
        label 4
        SET_RTNE
    )");
    EXPECT_EQ(kernel.PrintBlocks(), R"(0 -> 1
    label 1
    label 2
    r20 = COPYREG r1
1 -> 2
    SET_RTZ
2 -> 3
    r21 = COPYREG r20
    loop
3 (loop 1) -> 4 3
    endloop f30
4 -> 5
5 -> 6
    label 3
    label 4
6 -> 7
    SET_RTNE
7
)");
    EXPECT_EQ(kernel.GetGraph().exit, &kernel.GetBlock(7));
}

// The call leads to one copy per body in its list: 2, 6 and 9. Body 8 is copied into the copy of
// body 6 at the inner call. The last body of a call loses its ret and runs on into the block
// behind the call, as 7 does into 8 and 9 into 10.
TEST(GraphBuilder, CopiesTheBodiesThatACallMayReach) {
    const lir_text::CKernel kernel(R"(
        if f30
            fcall r20, 5, 6, 7
            r21 = COPYREG r22
        endif
        body 5:
            loop
                r22 = COPYREG r1
            endloop f31
            ret
        body 6:
            r22 = COPYREG r2
            fcall r20, 8
            ret
        body 7:
            r22 = COPYREG r3
            ret
        body 8:
            r23 = COPYREG r22
            ret
    )");
    EXPECT_EQ(kernel.PrintBlocks(), R"(0 -> 1 11
    if f30
1 (if 1) -> 2 6 9
    fcall r20, 5, 6, 7
2 (if 1) -> 3
    ; body 5
    loop
3 (if 1, loop 1) -> 4
    r22 = COPYREG r1
4 (if 1, loop 1) -> 5 3
    endloop f31
5 (if 1) -> 10
    ret
6 (if 1) -> 7
    ; body 6
    r22 = COPYREG r2
    fcall r20, 8
7 (if 1) -> 8
    ; body 8
    r23 = COPYREG r22
8 (if 1) -> 10
    ret
9 (if 1) -> 10
    ; body 7
    r22 = COPYREG r3
10 (if 1) -> 11
    r21 = COPYREG r22
11 (if 1) -> 12
    endif
12
)");
    EXPECT_TRUE(kernel.GetGraph().hasLoops);
    EXPECT_TRUE(kernel.GetBlock(4).isLoopEnd);
    // The first two jump to the label behind the call, over the bodies that follow them.
    const CVorn4LIRInstruction& label = **kernel.GetBlock(10).GetInstructions().Begin();
    // The cast is unchecked, so this fits blocks that end with a ret, such as 5 and 8, but not 9,
    // which ends with a copy.
    const auto getReturn = [&](uint32_t block) -> const auto& {
        return static_cast<const CVorn7CommonFunctionInstruction&>(
            *kernel.GetBlock(block).GetLastInstruction());
    };
    EXPECT_EQ(getReturn(5).GetImmediate(0), label.GetImmediate(0));
    EXPECT_EQ(getReturn(8).GetImmediate(0), label.GetImmediate(0));
    // From body 6 only body 7 has to be passed, which makes 3. From body 5 the copy of body 6,
    // with body 8 inside it, is passed as well and adds 7.
    EXPECT_EQ(getReturn(8).GetReturnSpan(), 3u);
    EXPECT_EQ(getReturn(5).GetReturnSpan(), 3u + 7u);
}

// Among these are parts closed in the wrong order, a break outside a loop, a call to a body that
// does not exist, a call without a list and a body that lacks its ret.
TEST(GraphBuilder, RefusesWhatDoesNotFitTogether) {
    constexpr std::string_view kTexts[] = {"else", "endif", "endloop", "if f1\n loop\n endif",
        "loop\n else", "break", "IF_F f1, 7, 7", "fcall r20, 9", "fcall r20",
        "fcall r20, 5\n body 5:\n r22 = COPYREG r3"};
    for (const std::string_view text : kTexts)
        EXPECT_EQ(lir_text::CKernel::TryCreate(text), kInvalidRequest) << text;
}

TEST(GraphBuilder, ReportsALackOfMemory) {
    constexpr std::string_view kText = R"(
        if f30
            fcall r20, 5, 6
        else
            loop
                break f31
            endloop
        endif
        body 5:
            ret
        body 6:
            ret
    )";
    const lir_text::CKernel kernel(kText);
    std::vector<uint32_t> results;
    // The kernel has been built once without trouble; here its compilation is repeated with
    // failing allocations, and the result of each run is kept.
    WithEachAllocationFailing([&] { results.push_back(kernel.CompileAgain()); });
    EXPECT_EQ(results.back(), kSuccess);
    results.pop_back();
    // The last run went through, so it is taken off first. In the others a lost allocation must
    // show up as a failure and not be swallowed.
    EXPECT_THAT(results, testing::Each(testing::ResultOf(Succeeded, false)));
}

} // namespace
} // namespace Dovr3D
