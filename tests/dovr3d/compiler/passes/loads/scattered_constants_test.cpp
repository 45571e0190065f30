/*
 * Checks how loads of single constants are gathered into groups and how each group becomes one
 * wider load. Grouping fills a list of loads with group numbers, and rewriting takes that same
 * list to replace the loads. Some tests run both steps and compare printed kernels, while others
 * stop after grouping and look at the numbers. Dominators have to be known before grouping.
 */
#include "dovr3d/compiler/passes/loads/scattered_constants.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using enum EScatteredConstantMode;

constexpr lir_text::SSetup kWithoutIndex = {.generation = kGeneration6};

// Groups with PairsInBlock, so one load may serve two constants, but only for readers in the same
// block. Dead code is removed at the end, since the rewritten loads no longer need the index
// computations that fed the old ones.
std::string Rewrite(
    std::string_view text, const lir_text::SSetup& setup = {}, bool usesSampler = false) {
    lir_text::CKernel kernel(text, setup);
    kernel.EnterSSAForm();
    CVorn4LIRControlFlowGraph& graph = kernel.GetGraph();
    EXPECT_EQ(ComputeDominators(graph), kSuccess);
    EXPECT_EQ(ComputeReverseOrder(graph), kSuccess);
    SScatteredConstants constants;
    EXPECT_EQ(GroupScatteredConstantLoads(graph, PairsInBlock, constants), kSuccess);
    EXPECT_EQ(RewriteScatteredConstantLoads(graph, kernel.GetSymbols(), constants, usesSampler),
        kSuccess);
    EliminateDeadCode(graph);
    return kernel.Print();
}

TEST(ScatteredConstants, ShareALoad) {
    struct SCase {
        const char* reason;
        std::string_view before;
        std::string_view after;
        lir_text::SSetup setup{};
        bool usesSampler = false;
    };
    // The index is r10, copied and shifted left by 2, that is four times r10. The joined load
    // takes r10[0] itself, so the copy and the shift vanish. It returns constants 5 and 7 as eight
    // components: y of the first is component 1, and w of the second is 4 + 3 = 7.
    constexpr std::string_view kIndexedPair = R"(
        r20 = COPYREG r10
        r21 = SHL r20, 2
        r22, r32 = LOADSCATTEREDCONSTANT cb2.y, r21, 5
        r23, r33 = LOADSCATTEREDCONSTANT cb2.w, r21, 7
        r24 = FADD r22, r23
        USEREG r24
    )";
    // In the last case the load runs for the second eight channels, yet its replacement takes the
    // index from element 0, whose channel may not be running. The sum that yields the index
    // therefore becomes _nomask, so that element 0 is computed whatever channels are on.
    const SCase cases[] = {
        {"three components of one constant",
            R"(
                r20 = LOADSCATTEREDCONSTANT_I cb2.x, r3, 5
                r21 = LOADSCATTEREDCONSTANT_I cb2.y, r3, 5
                r22 = LOADSCATTEREDCONSTANT_I cb2.w, r3, 5
                r23 = FMAD r20, r21, r22
                USEREG r23
            )",
            R"(
                r24 = LOADBLOCKCONSTANT_I_w1_nomask cb2, r3, 5
                r20 = REPLICATECOMPONENT r24[0]
                r21 = REPLICATECOMPONENT r24[1]
                r22 = REPLICATECOMPONENT r24[3]
                r23 = FMAD r20, r21, r22
                USEREG r23
            )",
            kWithoutIndex},
        {"two constants with an index", kIndexedPair,
            R"(
                r35, r34 = LOADDUALCONSTANT_nomask_dual cb2, r10[0], 5, 7
                r22 = REPLICATECOMPONENT r35[1]
                r23 = REPLICATECOMPONENT r35[7]
                r24 = FADD r22, r23
                USEREG r24
            )"},
        {"the same through the sampler", kIndexedPair,
            R"(
                r35, r34 = LOADDUALCONSTANT_SAMPLER_nomask_dual cb2, r10[0], 5, 7
                r22 = REPLICATECOMPONENT r35[1]
                r23 = REPLICATECOMPONENT r35[7]
                r24 = FADD r22, r23
                USEREG r24
            )",
            {}, true},
        {"an index that was computed for sixteen channels, of which any may run",
            R"(
                r20-r21 = IADD r10, r12
                r22, r24, r30 = IMUL r20, 4
                if f1
                    r26, r28 = LOADSCATTEREDCONSTANT_q2 cb2.z, r24, 5
                    USEREG r26
                endif
            )",
            R"(
                r20-r21 = IADD_nomask r10, r12
                if f1
                    r34, r35 = SIMDSPLITREG_nomask r20-r21
                    r33, r32 = LOADBLOCKCONSTANT_w1_nomask cb2, r0, r34[0], 5
                    r26 = REPLICATECOMPONENT_q2 r33[2]
                    USEREG r26
                endif
            )",
            {.simdWidth = 16}},
    };
    for (const SCase& test : cases) {
        EXPECT_EQ(Rewrite(test.before, test.setup, test.usesSampler),
            lir_text::CKernel(test.after, test.setup).Print())
            << test.reason;
    }
}

TEST(ScatteredConstants, StayWhenTheIndexIsUnsuitable) {
    // A usable index is four times a register, without condition. Here r20 is eight times one, r21
    // negates its source, r22 is shifted only where f1 holds and is r11 elsewhere, and r23 is a
    // plain sum.
    constexpr std::string_view kText = R"(
        r20 = SHL r10, 3
        r21 = SHL -r10, 2
        (f1) r22 = SHL r10, 2 | r11
        r23 = IADD r10, r11
        r24, r34 = LOADSCATTEREDCONSTANT cb2.x, r20, 5
        r25, r35 = LOADSCATTEREDCONSTANT cb2.x, r21, 5
        r26, r36 = LOADSCATTEREDCONSTANT cb2.x, r22, 5
        r27, r37 = LOADSCATTEREDCONSTANT cb2.x, r23, 5
        USEREG r24
        USEREG r25
        USEREG r26
        USEREG r27
    )";
    EXPECT_EQ(Rewrite(kText), lir_text::CKernel(kText).Print());
}

// The group that each load belongs to.
std::vector<uint32_t> Group(EScatteredConstantMode mode, uint32_t uniformRegion = 0) {
    lir_text::CKernel kernel(R"(
        r20 = LOADSCATTEREDCONSTANT_I cb2.x, r0, 5
        r21 = LOADSCATTEREDCONSTANT_I cb2.x, r0, 6
        r22 = LOADSCATTEREDCONSTANT_I cb3.x, r0, 9
        if f1
            r23 = LOADSCATTEREDCONSTANT_I cb2.y, r0, 5
            r24 = LOADSCATTEREDCONSTANT_I cb2.y, r0, 6
            r25 = LOADSCATTEREDCONSTANT_I cb3.y, r0, 9
            r26 = LOADSCATTEREDCONSTANT_I cb3.y, r0, 10
        endif
    )",
        kWithoutIndex);
    kernel.EnterSSAForm();
    // Marks just the loads inside the branch, and has to happen before the grouping.
    for (CVorn4LIRInstruction* load : kernel.GetBlock(1).GetInstructions())
        load->passState.uniformRegion = uniformRegion;
    EXPECT_EQ(ComputeDominators(kernel.GetGraph()), kSuccess);
    SScatteredConstants constants;
    EXPECT_EQ(GroupScatteredConstantLoads(kernel.GetGraph(), mode, constants), kSuccess);
    std::vector<uint32_t> groups;
    for (const SScatteredConstantLoad& load : constants.loads)
        groups.push_back(load.group);
    return groups;
}

TEST(ScatteredConstants, AreGroupedAsFarAsTheModeReaches) {
    using testing::ElementsAre;
    EXPECT_THAT(Group(Off), ElementsAre());
    EXPECT_THAT(Group(SinglesInBlock), ElementsAre(0, 1, 2, 3, 4, 5, 6));
    // Constants 5 and 6 pair up in either block, and so do 9 and 10 inside the branch, but nothing
    // crosses into it.
    EXPECT_THAT(Group(PairsInBlock), ElementsAre(0, 0, 1, 2, 2, 3, 3));
    // A group with one constant is now found from the branch: the sixth load joins the third, as
    // both want constant 9. The pair of 5 and 6 is not, so the branch begins its own.
    EXPECT_THAT(Group(SinglesAnywhere), ElementsAre(0, 0, 1, 2, 2, 1, 3));
    // Pairs are shared across blocks too, but 10 may not turn the outer group of 9 into a pair,
    // which the next mode allows.
    EXPECT_THAT(Group(PairsGrowAnywhere), ElementsAre(0, 0, 1, 0, 0, 1, 2));
    EXPECT_THAT(Group(PairsAnywhere), ElementsAre(0, 0, 1, 0, 0, 1, 1));
    // What is the same only for the channels that run here joins others, but begins nothing.
    EXPECT_THAT(Group(SinglesAnywhere, 1), ElementsAre(0, 0, 1, 1));
}

} // namespace
} // namespace Dovr3D
