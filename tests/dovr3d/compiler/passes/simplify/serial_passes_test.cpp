// The smaller passes on values of single channels: clamping moves, doubles, replicated elements and
// copies of groups.
#include "dovr3d/compiler/passes/simplify/copy_widening.h"
#include "dovr3d/compiler/passes/simplify/double_precision_folding.h"
#include "dovr3d/compiler/passes/simplify/replicate_folding.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"
#include "dovr3d/compiler/passes/simplify/saturating_moves.h"

namespace Dovr3D {
namespace {

// The clamp can move into the addition only if all readers of the sum want it clamped. With a sign
// the order matters: for r20 = -0.5, clamping -r20 gives 0.5, but clamping r20 first gives 0.
// Under a flag the other channels keep r3, which must not be clamped. An integer sum clamps to the
// range of integers and not to 0 to 1. A phi keeps reading the move, so the move stays although
// the addition already clamps.
TEST(SaturatingMoves, TheValueIsClampedWhereItIsComputed) {
    const CRewriteChecker checker(
        {}, [](const lir_text::CKernel& kernel) { return FoldMoveModifiers(kernel.GetGraph()); });
    checker.Check({
        {"the only reader", R"(
            r20 = FADD r1, r2
            r21 = FMOV_sat r20
            r22 = FMUL r21, r21)",
            R"(
            r20 = FADD_sat r1, r2
            r22 = FMUL r20, r20)"},
        {"several moves", R"(
            r20 = FADD r1, r2
            r21 = FMOV_sat r20
            r22 = FMOV_sat r20
            r23 = FMUL r21, r22)",
            R"(
            r20 = FADD_sat r1, r2
            r23 = FMUL r20, r20)"},
        {"another reader", R"(
            r20 = FADD r1, r2
            r21 = FMOV_sat r20
            r22 = FMUL r21, r20)"},
        {"a phi has its values from the move", R"(
            r20 = FADD r1, r2
            r21 = FMOV_sat r20
            r22 = phi r21, r3)",
            R"(
            r20 = FADD_sat r1, r2
            r21 = FMOV_sat r20
            r22 = phi r21, r3)"},
        {"a plain move", "r20 = FADD r1, r2 \n r21 = FMOV r20 \n r22 = FMUL r21, r3"},
        {"a sign", "r20 = FADD r1, r2 \n r21 = FMOV_sat -r20 \n r22 = FMUL r21, r3"},
        {"in some channels", R"(
            r20 = FADD r1, r2
            (f30) r21 = FMOV_sat r20 | r3
            r22 = FMUL r21, r3)"},
        {"integers", "r20 = IADD r1, r2 \n r21 = FMOV_sat r20 \n r22 = FMUL r21, r3"},
        {"saturated integers", "r20 = IADD_sat r1, r2 \n r21 = FMOV_sat r20 \n r22 = FMUL r21, r3"},
        {"a move", "r20 = FMOV r1 \n r21 = FMOV_sat r20 \n r22 = FMUL r21, r3"},
    });
}

// A join gives back the old double only if both halves come from one split, unchanged and in their
// order. The halves are followed through copies and groups: in the second case r22-r24 holds r20,
// r1, r21, so r25 is r20 and r27 is r21, and r28-r29 equals r2-r3. The last four cases each break
// one of these conditions and must stay.
TEST(DoublePrecisionFolding, ReadsDoublesThatWereOnlyTakenApart) {
    const CRewriteChecker checker({}, [](const lir_text::CKernel& kernel) {
        return FoldDoublePrecisionSplitJoins(kernel.GetGraph());
    });
    checker.Check({
        {"copied", R"(
            r20, r21 = SPLIT_DP r2-r3
            r22 = COPYREG r20
            r23-r24 = JOIN_DP r22, r21
            r25-r26 = DADD r23-r24, r4-r5)",
            "r25-r26 = DADD r2-r3, r4-r5"},
        {"joined and split with others", R"(
            r20, r21 = SPLIT_DP r2-r3
            r22-r24 = JOINREG r20, r1, r21
            r25, r26, r27 = CHANNELSPLITREG r22-r24
            r28-r29 = JOIN_DP r25, r27
            r30-r31 = DMUL r4-r5, r28-r29)",
            "r30-r31 = DMUL r4-r5, r2-r3"},
        {"exchanged halves", R"(
            r20, r21 = SPLIT_DP r2-r3
            r23-r24 = JOIN_DP r21, r20
            r25-r26 = DADD r23-r24, r4-r5)"},
        {"the same half twice", R"(
            r20, r21 = SPLIT_DP r2-r3
            r23-r24 = JOIN_DP r20, r20
            r25-r26 = DADD r23-r24, r4-r5)"},
        {"halves of two doubles", R"(
            r20, r21 = SPLIT_DP r2-r3
            r22, r23 = SPLIT_DP r4-r5
            r24-r25 = JOIN_DP r20, r23
            r26-r27 = DADD r24-r25, r4-r5)"},
        {"a changed half", R"(
            r20, r21 = SPLIT_DP r2-r3
            r22 = XOR r21, 0x80000000
            r23-r24 = JOIN_DP r20, r22
            r25-r26 = DADD r23-r24, r4-r5)"},
    });
}

// The pass refers to the parameter of this function, which is enough because the checker does not
// outlive the call.
void CheckReplicates(
    const lir_text::SSetup& setup, bool sparesThreeSources, const std::vector<SRewrite>& rewrites) {
    const CRewriteChecker checker(setup, [&](const lir_text::CKernel& kernel) {
        return FoldReplicates(kernel.GetGraph(), sparesThreeSources);
    });
    checker.Check(rewrites);
}

// A reader can name the element itself instead of the register it was spread over, and its own
// sign or swizzle stays on the operand: -r22 becomes -r1[3]. This works only for a source that is
// a whole value. The old value behind the bar, a member of a group and one half of an operand put
// together from two registers keep r20.
TEST(ReplicateFolding, ReadsElementsWhereTheyStand) {
    CheckReplicates({.simdWidth = 16}, false,
        {
            {"an element, through a copy", R"(
            r20 = REPLICATECOMPONENT r1[3]
            r22 = COPYREG r20
            r24 = FADD -r22, r2)",
                "r24 = FADD -r1[3], r2"},
            {"of three sources", R"(
            r20 = REPLICATECOMPONENT r1[3]
            r24 = FMAD r20, r2, r20)",
                "r24 = FMAD r1[3], r2, r1[3]"},
            {"an old value", R"(
            r20 = REPLICATECOMPONENT r1[3]
            (f30) r24 = FADD r2, r4 | r20)"},
            {"a group", R"(
            r20 = REPLICATECOMPONENT r1[3]
            r22-r25 = JOINREG r20-r21, r2-r3)"},
            {"one half", R"(
            r20 = REPLICATECOMPONENT r1[3]
            r24 = FADD {r20 r3}, r2)"},
        });
    // The same code for two generations, as sparing sources depends on the generation.
    constexpr std::string_view kThreeSources = R"(
        r20 = REPLICATECOMPONENT r1[3]
        r24 = FMAD r20, r2, r20)";
    // Nothing is folded, so the replicated register stays for both operands.
    CheckReplicates({.generation = kGeneration7}, true, {{"spared", kThreeSources}});
    // Only the last source takes the element. The first still reads r20, so the REPLICATECOMPONENT
    // has a reader and stays in the expected text.
    CheckReplicates(
        {.generation = kGeneration6}, true, {{"the first source spared", kThreeSources, R"(
        r20 = REPLICATECOMPONENT r1[3]
        r24 = FMAD r20, r2, r1[3])"}});
    // Here a whole vector is replicated and operands carry swizzles. With two sources any swizzle
    // goes along. With three, .yyyy can be folded because it picks a single component, while the
    // plain r20 needs all four and keeps the register alive.
    CheckReplicates({.isChannelParallel = true}, false,
        {
            {"a vector", R"(
            r20 = REPLICATEVECTOR r1[4]
            r21 = FADD r20.yxzw, r2)",
                "r21 = FADD r1[4].yxzw, r2"},
            {"of three sources a component", R"(
            r20 = REPLICATEVECTOR r1[4]
            r21 = FMAD r20.yyyy, r2, r20)",
                R"(
            r20 = REPLICATEVECTOR r1[4]
            r21 = FMAD r1[4].yyyy, r2, r20)"},
            {"functions read registers", "r20 = REPLICATEVECTOR r1[4] \n r21 = FRCP r20"},
        });
}

// The channel width reaches the pass from the same setup that the kernel is read with, so the two
// cannot disagree.
void CheckCopies(
    const lir_text::SSetup& setup, ECopyWidening widening, const std::vector<SRewrite>& rewrites) {
    const CRewriteChecker checker(setup, [&](const lir_text::CKernel& kernel) {
        return WidenCopies(kernel.GetFunctions().GetFunctions(), widening,
            kernel.GetRegisterCount(), setup.simdWidth);
    });
    checker.Check(rewrites);
}

// Two copies become one if their targets are read as a group, their sources are neighbours, they
// stand next to each other and they write the same channels. r20 from r4 and r21 from r5 become
// r20-r21 from r4-r5, while r4 and r6 are no neighbours.
TEST(CopyWidening, CopiesWhatIsReadTogetherInOnePiece) {
    // In the first case DMOV asks for r22-r23 in one piece. Once that copy is wide it reads
    // r20-r21 as a group, so the copies before it are widened as well. A phi passes the wish on to
    // its values but stays in two parts itself. The last case has a copy at the very end of the
    // code, with no instruction to look at behind it.
    CheckCopies({}, ECopyWidening::All,
        {
            {"a group and what it was copied from", R"(
            r20 = COPYREG_nomask r4
            r21 = COPYREG_nomask r5
            r22 = COPYREG r20
            r23 = COPYREG r21
            r24-r25 = DMOV r22-r23)",
                R"(
            r20-r21 = COPYREG_nomask r4-r5
            r22-r23 = COPYREG r20-r21
            r24-r25 = DMOV r22-r23)"},
            {"through a phi", R"(
            r20 = COPYREG r4
            r21 = COPYREG r5
            r22 = phi r20, r6
            r23 = phi r21, r7
            r24-r25 = DMOV r22-r23)",
                R"(
            r20-r21 = COPYREG r4-r5
            r22 = phi r20, r6
            r23 = phi r21, r7
            r24-r25 = DMOV r22-r23)"},
            {"read one by one", "r20 = COPYREG r4 \n r21 = COPYREG r5 \n r22 = FADD r20, r21"},
            {"from somewhere else", R"(
            r20 = COPYREG r4
            r21 = COPYREG r6
            r24-r25 = DMOV r20-r21)"},
            {"something in between", R"(
            r20 = COPYREG r4
            r22 = FADD r5, r6
            r21 = COPYREG r5
            r24-r25 = DMOV r20-r21)"},
            {"for other channels", R"(
            r20 = COPYREG r4
            r21 = COPYREG_nomask r5
            r24-r25 = DMOV r20-r21)"},
            {"nothing behind", "r24-r25 = DMOV r20-r21 \n r20 = COPYREG r4"},
        });
    // A value of sixteen channels takes two registers. In the first case the copies move its lower
    // and upper eight channels, r20 and r21, and together make one plain copy of all sixteen. In
    // the second both move the upper eight channels, of two different values, so the wide copy
    // must keep _w8_q1.
    CheckCopies({.simdWidth = 16}, ECopyWidening::All,
        {
            {"halves", R"(
            r20 = COPYREG_w8 r4
            r21 = COPYREG_w8_q1 r5
            r22 = FRCP r20)",
                R"(
            r20 = COPYREG r4
            r22 = FRCP r20)"},
            {"the upper half of two values", R"(
            r20 = COPYREG_w8_q1 r4
            r21 = COPYREG_w8_q1 r5
            r22-r23 = DMOV_w8_q1 r20-r21)",
                R"(
            r20-r21 = COPYREG_w8_q1 r4-r5
            r22-r23 = DMOV_w8_q1 r20-r21)"},
        });
}

// The checker looks only at the graph that GetGraph() gives without a number. Here the subroutine
// matters as well, so the copies are counted in both graphs.
TEST(CopyWidening, FirstTakesWhatSubroutinesHandBack) {
    constexpr std::string_view kText = R"(
        r20 = COPYREG r4
        r21 = COPYREG r5
        call 1
        r22-r23 = DMOV r20-r21
        end
        function 1:
        r24 = COPYREG r6
        r25 = COPYREG r7
        if f30
            r26 = COPYREG r6
            r27 = COPYREG r7
        endif
        r28-r29 = DADD r24-r25, r26-r27
        r30 = COPYREG r6
        r31 = COPYREG r7
        r32-r33 = DMOV r30-r31
        ret)";
    const lir_text::CKernel kernel(kText);
    ASSERT_EQ(WidenCopies(kernel.GetFunctions().GetFunctions(), ECopyWidening::SubroutineResults,
                  kernel.GetRegisterCount(), 8),
        kSuccess);
    // A widened copy counts as one, so each pair that was joined lowers the number by one.
    const auto countCopies = [](const CVorn4LIRControlFlowGraph& graph) {
        uint32_t count = 0;
        for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            for (const CVorn4LIRInstruction* instruction : block->GetInstructions())
                count += instruction->IsCopy();
        }
        return count;
    };
    // Both copies before the call remain, although DMOV reads r20-r21 in one piece.
    EXPECT_EQ(countCopies(kernel.GetGraph()), 2u);
    // The subroutine starts with six copies in three pairs, so exactly one pair has been joined.
    // The number does not tell which.
    EXPECT_EQ(countCopies(kernel.GetGraph(1)), 5u);
}

} // namespace
} // namespace Dovr3D
