/*
 * Checks which repeated computations value numbering replaces and which it has to leave, by
 * comparing kernels as text. Each test sends a kernel through Number, which brings it into SSA
 * form, computes dominators and the block order, numbers the values and, if wanted, removes dead
 * code. The result is compared with a normalised kernel written by hand, or with the untouched
 * input where nothing may change. USEREG keeps a value in use, so a computation that disappears
 * has lost its readers to an earlier equal one.
 */
#include "dovr3d/compiler/passes/simplify/value_numbering.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

// Works on the graph in place; dominators and reverse order have to be there before the values are
// numbered. A failed step is reported but doesn't end the run, so the text may then come from a
// half-finished kernel.
std::string Number(std::string_view text, bool removesDeadCode = true) {
    lir_text::CKernel kernel(text);
    kernel.EnterSSAForm();
    EXPECT_EQ(ComputeDominators(kernel.GetGraph()), kSuccess);
    EXPECT_EQ(ComputeReverseOrder(kernel.GetGraph()), kSuccess);
    EXPECT_EQ(NumberValues(kernel.GetGraph()), kSuccess);
    // A repetition turns into a copy first. Its readers take the earlier value instead, so nobody
    // reads the copy any more and this step drops it. Without the step the copies stay visible.
    if (removesDeadCode)
        EliminateDeadCode(kernel.GetGraph());
    return kernel.Print();
}

// One replacement makes the next possible: r21 repeats r20 and becomes a copy, so the second
// compare reads r20 as well and equals f30, and the multiplication ends up with f30 and r20 in
// place of f31 and r21.
TEST(ValueNumbering, PutsACopyInThePlaceOfARepetition) {
    constexpr std::string_view kText = R"(
        r20 = FADD r10, r11
        r21 = FADD r10, r11
        f30 = FCMP_gt r20, r12
        f31 = FCMP_gt r21, r12
        (f31) r24 = FMUL r21, r12 | r20
        USEREG r24
    )";
    EXPECT_EQ(Number(kText, false), lir_text::CKernel(kText).Normalize(R"(
        r20 = FADD r10, r11
        r21 = COPYREG r20
        f30 = FCMP_gt r20, r12
        f31 = COPYFLAG f30
        (f30) r24 = FMUL r20, r12 | r20
        USEREG r24
    )"));
}

TEST(ValueNumbering, SeesWhatIsTheSame) {
    struct SCase {
        const char* reason;
        std::string_view before;
        std::string_view after;
    };
    // In the first case r21 leads over r20 to r10, so both additions become FADD r10, r10 and the
    // multiplication reads r22 twice. The store in the third case goes to a UAV and doesn't count
    // against the SRV load. In the last, results are matched by position, so r35, the second of
    // four, becomes r31.
    const SCase cases[] = {
        {"a chain of copies leads to its start",
            R"(
                r20 = COPYREG r10
                r21 = COPYREG r20
                r22 = FADD r21, r10
                r23 = FADD r10, r20
                r24 = FMUL r22, r23
                USEREG r24
            )",
            R"(
                r22 = FADD r10, r10
                r24 = FMUL r22, r22
                USEREG r24
            )"},
        {"what a dominating block has computed",
            R"(
                r20 = FADD r10, r11
                f30 = FCMP_gt r20, r12
                if f30
                    r21 = FADD r10, r11
                    USEREG r21
                endif
            )",
            R"(
                r20 = FADD r10, r11
                f30 = FCMP_gt r20, r12
                if f30
                    USEREG r20
                endif
            )"},
        {"memory that nobody writes",
            R"(
                r20-r23, r30 = LD_RAW_SRV res1, r10
                r31 = STORE_RAW_UAV res1, r10, r11
                r24-r27, r32 = LD_RAW_SRV res1, r10
                USEREG r20-r23
                USEREG r24-r27
            )",
            R"(
                r20-r23, r30 = LD_RAW_SRV res1, r10
                r31 = STORE_RAW_UAV res1, r10, r11
                USEREG r20-r23
                USEREG r20-r23
            )"},
        {"all registers of a value",
            R"(
                r20-r23 = JOINREG r10, r11, r12, r13
                r30, r31, r32, r33 = CHANNELSPLITREG r20-r23
                r34, r35, r36, r37 = CHANNELSPLITREG r20-r23
                r40 = FADD r31, r35
                USEREG r40
            )",
            R"(
                r20-r23 = JOINREG r10, r11, r12, r13
                r30, r31, r32, r33 = CHANNELSPLITREG r20-r23
                r40 = FADD r31, r31
                USEREG r40
            )"},
    };
    for (const SCase& test : cases)
        EXPECT_EQ(Number(test.before), lir_text::CKernel("").Normalize(test.after)) << test.reason;
}

TEST(ValueNumbering, LeavesAloneWhatOnlyLooksTheSame) {
    // Some of these repetitions are exact and still have to stay. Behind the phi, r23 equals r20,
    // but r20 goes into that phi. If r20 replaced r22 in the two moves, both conditional ones
    // would start from the same register. Among the registers read together, the 16 wide read of
    // r22 takes r23 along, so reading r20 instead would bring in r21.
    const std::pair<const char*, std::string_view> cases[] = {
        {"neither block dominates the other", R"(
            if f1
                r20 = FADD r10, r11
                USEREG r20
            else
                r21 = FADD r10, r11
                USEREG r21
            endif
        )"},
        {"sources in another order, other constants, modifiers and widths", R"(
            r20 = FADD r10, r11
            r21 = FADD r11, r10
            r22 = FADD r10, 1.0
            r23 = FADD r10, 2.0
            r24 = FADD r10, -r11
            r25 = FADD_sat r10, r11
            f26 = FCMP_gt r10[0], 1.0
            f27 = FCMP_w16_gt r10[0], 1.0
            USEREG r20
            USEREG r21
            USEREG r22
            USEREG r23
            USEREG r24
            USEREG r25
            (f26) r28 = FMOV r20 | r21
            (f27) r29 = FMOV r20 | r21
            USEREG r28
            USEREG r29
        )"},
        {"flags are few and serve their own block alone", R"(
            f30 = FCMP_gt r10, r11
            if f30
                f31 = FCMP_gt r10, r11
                if f31
                endif
            endif
        )"},
        {"a value that meets others", R"(
            r20 = FADD r10, r11
            if f1
                r21 = FADD r10, r12
            endif
            r22 = phi r20, r21
            r23 = FADD r10, r11
            r24 = FMUL r22, r23
            USEREG r24
        )"},
        {"two moves that share a register", R"(
            r20 = MOV_I 1.0
            (f1) r21 = MOV_I 2.0 | r20
            r22 = MOV_I 1.0
            (f2) r23 = MOV_I 3.0 | r22
            USEREG r21
            USEREG r23
        )"},
        {"other channels may run", R"(
            r20 = GET_ACTIVE_CHANNEL
            if f1
                r21 = GET_ACTIVE_CHANNEL
                USEREG r21
            endif
            USEREG r20
        )"},
        {"rounded in another way", R"(
            r20 = F32TO16 r10
            SET_RTZ
            r21 = F32TO16 r10
            SET_RTNE
            USEREG r20
            USEREG r21
        )"},
        {"what a function left behind, until it is called again", R"(
            r20 = COPYREG_fixed r10
            r21 = IADD r20, 1
            USEREG r21
        )"},
        {"registers that are read together", R"(
            r20 = IADD r10, 1
            r22 = COPYREG r20
            r23 = IADD r10, 2
            r24 = FADD_w16 r22, r12
            USEREG_w16 r24
        )"},
        {"memory that is written between two reads", R"(
            r20-r23, r30 = LD_RAW_UAV res1, r10
            r31 = STORE_RAW_UAV res1, r10, r11
            r24-r27, r32 = LD_RAW_UAV res1, r10
            USEREG r20-r23
            USEREG r24-r27
        )"},
        {"memory that others may write meanwhile", R"(
            r20-r23, r30 = LD_RAW_TGSM r10
            r24-r27, r32 = LD_RAW_TGSM r10
            USEREG r20-r23
            USEREG r24-r27
        )"},
        {"scratch memory may have changed", R"(
            r20, r21 = READDUALSCRATCHREG_I r0, 3
            r23 = WRITEDUALSCRATCHREG_I r0, r10, 3
            r24, r25 = READDUALSCRATCHREG_I r0, 3
            USEREG r20
            USEREG r24
        )"},
    };
    // The expected text is the input printed without any pass, so dead code removal mustn't drop
    // anything either. For this, each instruction above has a result that is read or an effect of
    // its own.
    for (const auto& [reason, text] : cases)
        EXPECT_EQ(Number(text), lir_text::CKernel(text).Print()) << reason;
}

// The rounding mode holds in all that follows until it is set back.
TEST(ValueNumbering, GoesOnBehindAChangeOfTheRoundingMode) {
    // The first conversion runs before a mode is set and the last after SET_RTNE; the two count as
    // the same, so r22 becomes r20. Only r21 runs under SET_RTZ.
    EXPECT_EQ(Number(R"(
        r20 = F32TO16 r10
        SET_RTZ
        r21 = F32TO16 r11
        SET_RTNE
        r22 = F32TO16 r10
        r23 = FADD r21, r22
        USEREG r23
    )"),
        lir_text::CKernel("").Normalize(R"(
        r20 = F32TO16 r10
        SET_RTZ
        r21 = F32TO16 r11
        SET_RTNE
        r23 = FADD r21, r20
        USEREG r23
    )"));
}

} // namespace
} // namespace Dovr3D
