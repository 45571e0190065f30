/*
 * Checks which instructions HoistLoopInvariantCode takes out of loops, how far out they go and
 * what stays behind in their place. Most cases are pairs of kernel texts that Check hands to a
 * CRewriteChecker together with the steps to run: first Analyse, whose results the pass needs,
 * then the pass itself. Kernels that need a function or a loop flag are built by hand and go
 * through ExpectUnchanged, which makes the same two steps after entering SSA form. A case with a
 * single text expects the kernel to stay as it is.
 */
#include "dovr3d/compiler/passes/motion/loop_hoisting.h"

#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/passes/motion/analysed_kernel.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

void Check(const std::vector<SRewrite>& rewrites, uint32_t budget = 100) {
    const CRewriteChecker checker({}, [&](const lir_text::CKernel& kernel) {
        // Taken before the analysis, so an analysis that altered the kernel would fail the
        // comparison below as well.
        const std::string before = kernel.Print();
        bool changed = false;
        uint32_t result = Analyse(kernel);
        if (Succeeded(result))
            result =
                HoistLoopInvariantCode(kernel.GetGraph(), budget, kernel.GetSymbols(), changed);
        // Holds in both directions: the pass may neither change the kernel silently nor claim a
        // change that the text doesn't show.
        EXPECT_EQ(changed, kernel.Print() != before);
        // The pass must not leave pointers to its loops behind on the blocks.
        for (const CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks())
            EXPECT_EQ(block->innermostLoop, nullptr);
        return result;
    });
    checker.Check(rewrites);
}

// In the chain r21 can leave because r20, its source, leaves ahead of it. A condition inside the
// loop doesn't hold a sum back. The product of a copy has to read r20 directly once it is out,
// since r21 is written only inside the loop.
TEST(LoopHoisting, TakesOutWhatEachPassWouldRepeat) {
    Check({
        {"a chain", R"(
            loop
                r20 = FADD r1, r2
                r21 = FMUL r20, 2.0
                USEREG r21
                break f4
            endloop)",
            R"(
            r20 = FADD r1, r2
            r21 = FMUL r20, 2.0
            loop
                USEREG r21
                break f4
            endloop)"},
        {"of a conditional part", R"(
            while f4
                if f5
                    r20 = FADD r1, r2
                    USEREG r20
                endif
            endloop)",
            R"(
            r20 = FADD r1, r2
            while f4
                if f5
                    USEREG r20
                endif
            endloop)"},
        {"through copies, which stay", R"(
            r20 = FADD r1, r2
            loop
                r21 = COPYREG r20
                r22 = FMUL r21, r3
                USEREG r21
                USEREG r22
                break f4
            endloop)",
            R"(
            r20 = FADD r1, r2
            r22 = FMUL r20, r3
            loop
                r21 = COPYREG r20
                USEREG r21
                USEREG r22
                break f4
            endloop)"},
        {"counts, constants, flags, and what only some channels do", R"(
            r20 = MOV_I 0
            loop
                r21 = phi r20, r22
                r22 = IADD r21, 1
                r23 = MOV_I 7
                f24 = FCMP_lt r1, r2
                (f5) r25 = FADD r1, r2 | r3
                USEREG r22
                USEREG r23
                USEREG r25
                break f24
            endloop)"},
    });
}

// An instruction goes out of loop after loop until one of them holds it. The sum of r1 and r2
// leaves both loops; the one that reads r21 stops in the outer loop, which computes r21 anew each
// time. The load leaves the inner loop but not the outer one, whose store could change what it
// reads. A change of the rounding mode or a SYNC keeps even a plain sum inside.
TEST(LoopHoisting, LeavesAsManyLoopsAsItCan) {
    Check({
        {"both", R"(
            loop
                loop
                    r20 = FADD r1, r2
                    USEREG r20
                    break f4
                endloop
                break f5
            endloop)",
            R"(
            r20 = FADD r1, r2
            loop
                loop
                    USEREG r20
                    break f4
                endloop
                break f5
            endloop)"},
        {"one that computes a source", R"(
            loop
                r20 = phi r1, r21
                r21 = FADD r20, r2
                loop
                    r22 = FADD r21, r2
                    USEREG r22
                    break f4
                endloop
                break f5
            endloop)",
            R"(
            loop
                r20 = phi r1, r21
                r21 = FADD r20, r2
                r22 = FADD r21, r2
                loop
                    USEREG r22
                    break f4
                endloop
                break f5
            endloop)"},
        {"one that writes the memory", R"(
            loop
                loop
                    r20, r24 = LD_RAW_UAV r1
                    USEREG r20-r23
                    break f4
                endloop
                r26 = STORE_RAW_UAV r1, r2
                break f5
            endloop)",
            R"(
            loop
                r20, r24 = LD_RAW_UAV r1
                loop
                    USEREG r20-r23
                    break f4
                endloop
                r26 = STORE_RAW_UAV r1, r2
                break f5
            endloop)"},
        {"one in which a conversion is rounded", R"(
            loop
                r20 = FADD r1, r2
                USEREG r20
                SET_RTZ
                r21 = F32TO16 r3
                SET_RTNE
                USEREG r21
                break f4
            endloop)"},
        {"one in which threads wait for each other", R"(
            loop
                r20 = FADD r1, r2
                USEREG r20
                r21 = SYNC r0
                break f4
            endloop)"},
    });
}

// The value is free to have another register behind the loop.
TEST(LoopHoisting, LeavesCopiesOfWhatIsNeededBehindTheLoop) {
    // The hoisted instruction gets a new register, such as r21 for r20, and a copy in its old
    // place writes the old one, so readers behind the loop need no change. With two results there
    // is a copy for each, while r22, read only inside, needs none. The block of constants is
    // copied without the mask, because a reader behind the loop picks element 2 whichever channels
    // are running.
    Check({
        {"one", R"(
            loop
                r20 = FADD r1, r2
                USEREG r3
            endloop f4
            USEREG r20)",
            R"(
            r21 = FADD r1, r2
            loop
                r20 = COPYREG r21
                USEREG r3
            endloop f4
            USEREG r20)"},
        {"a block of constants, of which single elements are read", R"(
            loop
                r20, r21 = LOADBLOCKCONSTANT_I cb2, r0, 3
                USEREG r3
            endloop f4
            r22 = REPLICATECOMPONENT r20[2]
            USEREG r22)",
            R"(
            r23, r21 = LOADBLOCKCONSTANT_I cb2, r0, 3
            loop
                r20 = COPYREG_nomask r23
                USEREG r3
            endloop f4
            r22 = REPLICATECOMPONENT r20[2]
            USEREG r22)"},
        {"two results", R"(
            loop
                r20, r21 = UADDC r1, r2
                r22 = FADD r1, r2
                USEREG r22
            endloop f4
            USEREG r20
            USEREG r21)",
            R"(
            r23, r24 = UADDC r1, r2
            r22 = FADD r1, r2
            loop
                r20 = COPYREG r23
                r21 = COPYREG r24
                USEREG r22
            endloop f4
            USEREG r20
            USEREG r21)"},
    });
}

// What only isolates a phi holds its value no longer than up to the copy behind it.
TEST(LoopHoisting, ReadsCopiesOfPhis) {
    // The first loop computes r22 as a copy of the phi r21; the placeholder behind it takes the
    // second loop, from which r25 is hoisted.
    constexpr std::string_view kCode = R"(
        r20 = COPYREG r1
        loop
            r21 = phi r20, r24
            r22 = COPYREG r21
            r23 = FADD r22, r2
            r24 = COPYREG r23
        endloop f4
        %s)";
    // Puts `rest` in the place of the placeholder. The code is copied into a string first, as a
    // view cannot be changed.
    const auto make = [&](std::string_view rest) {
        std::string text(kCode);
        return text.replace(text.find("%s"), 2, rest);
    };
    const std::string before = make(R"(
        loop
            r25 = FMUL r22, r3
            USEREG r25
            break f5
        endloop)");
    // The hoisted product goes on reading r22. Reading through the copy, as for other copies,
    // would give it r21, whose value isn't held this far.
    const std::string after = make(R"(
        r25 = FMUL r22, r3
        loop
            USEREG r25
            break f5
        endloop)");
    Check({{"behind the phi's loop", before, after}});
}

TEST(LoopHoisting, KeepsToTheBudget) {
    // A sum takes one register through the loop, and frees two that nothing else needs.
    constexpr std::string_view kFrees = R"(
        loop
            r20 = FADD r1, r2
            USEREG r20
            break f4
        endloop)";
    // Hoisting holds r20 through the loop but ends r1 and r2 in front of it, which makes one
    // register less in all. So it is allowed even with the budget used up.
    constexpr std::string_view kFreesAfter = R"(
        r20 = FADD r1, r2
        loop
            USEREG r20
            break f4
        endloop)";
    // Here r1 and r2 are read again inside the loop, so they stay alive and r20 comes on top of
    // them.
    constexpr std::string_view kTakes = R"(
        loop
            r20 = FADD r1, r2
            USEREG r20
            USEREG r1
            USEREG r2
            break f4
        endloop)";
    constexpr std::string_view kTakesAfter = R"(
        r20 = FADD r1, r2
        loop
            USEREG r20
            USEREG r1
            USEREG r2
            break f4
        endloop)";
    // With three registers alive, the second sum would need a fourth: too many for a budget of 3,
    // just enough for the budget of 4 below.
    Check({{"three are alive already", kFrees, kFreesAfter}, {"and one more", kTakes}}, 3);
    Check({{"room for it", kTakes, kTakesAfter}}, 4);
}

// Serves kernels that don't come through the checker, so it enters SSA form itself. The budget of
// 100 is ample, so that it cannot be what holds the instructions back.
void ExpectUnchanged(lir_text::CKernel& kernel) {
    kernel.EnterSSAForm();
    ASSERT_EQ(Analyse(kernel), kSuccess);
    const std::string before = kernel.Print();
    bool changed = false;
    EXPECT_EQ(
        HoistLoopInvariantCode(kernel.GetGraph(), 100, kernel.GetSymbols(), changed), kSuccess);
    EXPECT_FALSE(changed);
    EXPECT_EQ(kernel.Print(), before);
}

// The loop itself has no store, only a call, and the store is in the function. The load has to
// stay, since the call may change what it reads.
TEST(LoopHoisting, DoesNotKnowWhatFunctionsWrite) {
    lir_text::CKernel kernel(R"(
        loop
            r20, r24 = LD_RAW_UAV r1
            USEREG r20
            call 1
            break f4
        endloop
        end
        function 1:
            r26 = STORE_RAW_UAV r1, r2
    )");
    ExpectUnchanged(kernel);
}

TEST(LoopHoisting, LeavesLoopsOfTheCompilerAlone) {
    lir_text::CKernel kernel(R"(
        loop
            r20 = FADD r1, r2
            USEREG r20
            break f4
        endloop)");
    // The cast is unchecked and relies on block 0 ending with the loop instruction. The flag alone
    // keeps the sum in place: the budget test hoists it from the same loop.
    static_cast<CVorn6CommonFlowControlInstruction*>(kernel.GetBlock(0).GetLastInstruction())
        ->SetLoopFlag(1);
    ExpectUnchanged(kernel);
}

} // namespace
} // namespace Dovr3D
