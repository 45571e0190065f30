/*
 * Checks where SinkInstructions may move an instruction, by giving it small kernels and comparing
 * the text that comes out. Each test hands its cases to Check, which analyses a kernel, runs the
 * pass and lets CRewriteChecker judge the result. A case with two texts shows the kernel before
 * and after; one with a single text is a kernel in which nothing may move. The tests go from moves
 * that pay off to the reasons against a move: loops, memory and rounding modes, and values that
 * other channels need.
 */
#include "dovr3d/compiler/passes/motion/sinking.h"

#include "dovr3d/compiler/passes/motion/analysed_kernel.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

// Runs each case through the analysis and the pass. Besides the text it tests the changed flag,
// which has to be true exactly when the printed kernel differs.
void Check(const std::vector<SRewrite>& rewrites) {
    const CRewriteChecker checker({}, [](const lir_text::CKernel& kernel) {
        uint32_t result = Analyse(kernel);
        // Printed after Analyse, so that only what SinkInstructions does counts as a change. If
        // the analysis fails, the pass is skipped, changed stays false and the failure goes back
        // to the checker.
        const std::string before = kernel.Print();
        bool changed = false;
        if (Succeeded(result))
            result = SinkInstructions(kernel.GetGraph(), changed);
        EXPECT_EQ(changed, kernel.Print() != before);
        return result;
    });
    checker.Check(rewrites);
}

// An instruction goes to the deepest part that holds all its readers, and lands ahead of what is
// there. In the chain r21 has its only reader under f4, and once it has moved, so has the only
// reader of r20. Where both arms under f5 read r20, the place they share is the part under f4. A
// reader behind the endif, or one in each arm of the outer conditional, keeps it where it is, as
// does an else that holds nothing but another conditional.
TEST(Sinking, MovesIntoThePartThatNeedsIt) {
    Check({
        {"a chain", R"(
            r20 = FADD r1, r2
            r21 = FMUL r20, 2.0
            if f4
                USEREG r21
            endif)",
            R"(
            if f4
                r20 = FADD r1, r2
                r21 = FMUL r20, 2.0
                USEREG r21
            endif)"},
        {"the deepest part that all readers share", R"(
            r20 = FADD r1, r2
            if f4
                USEREG r1
                if f5
                    USEREG r20
                else
                    USEREG r20
                endif
            endif)",
            R"(
            if f4
                r20 = FADD r1, r2
                USEREG r1
                if f5
                    USEREG r20
                else
                    USEREG r20
                endif
            endif)"},
        {"an else", R"(
            r20 = FADD r1, r2
            if f4
                USEREG r1
            else
                USEREG r20
            endif)",
            R"(
            if f4
                USEREG r1
            else
                r20 = FADD r1, r2
                USEREG r20
            endif)"},
        {"needed further down as well", R"(
            r20 = FADD r1, r2
            if f4
                USEREG r20
            endif
            USEREG r20)"},
        {"needed in both parts", R"(
            r20 = FADD r1, r2
            if f4
                USEREG r20
            else
                USEREG r20
            endif)"},
        {"an else that hands it on", R"(
            r20 = FADD r1, r2
            if f4
                USEREG r1
            else
                if f5
                    USEREG r20
                else
                    USEREG r20
                endif
            endif)"},
    });
}

// Sinking must not put an instruction where it runs once per iteration if it ran once before. With
// the loop inside the part, r20 moves under f4 but stops ahead of the loop, although its reader is
// deeper, under f5. With the part inside the loop there is no such place, so r20 stays. The last
// case shows that coming out of one loop does not allow entering the next.
TEST(Sinking, NeverRepeatsWhatRanOnce) {
    Check({
        {"a loop in the part", R"(
            r20 = FADD r1, r2
            if f4
                loop
                    if f5
                        USEREG r20
                    endif
                    break f6
                endloop
            endif)",
            R"(
            if f4
                r20 = FADD r1, r2
                loop
                    if f5
                        USEREG r20
                    endif
                    break f6
                endloop
            endif)"},
        {"a part in a loop", R"(
            r20 = FADD r1, r2
            loop
                if f4
                    USEREG r20
                endif
                break f6
            endloop)"},
        {"from one loop into the next", R"(
            loop
                r20 = FADD r1, r2
            endloop f6
            loop
                if f4
                    USEREG r20
                endif
            endloop f6)"},
    });
}

// A later place must give the same value. The store under f4 may overwrite what the load reads,
// even though it stands in a different conditional from the reader; with the store gone, the same
// load moves. SYNC holds back a load of shared memory in the same way. F32TO16 has to round under
// SET_RTZ, and below SET_RTNE it would round differently.
TEST(Sinking, CrossesNothingThatChangesTheResult) {
    Check({
        {"a load past a store elsewhere", R"(
            r20, r24 = LD_RAW_UAV r1
            if f4
                r26 = STORE_RAW_UAV r1, r2
            endif
            if f5
                USEREG r20-r23
            endif)"},
        {"a load past none", R"(
            r20, r24 = LD_RAW_UAV r1
            if f4
                USEREG r1
            endif
            if f5
                USEREG r20-r23
            endif)",
            R"(
            if f4
                USEREG r1
            endif
            if f5
                r20, r24 = LD_RAW_UAV r1
                USEREG r20-r23
            endif)"},
        {"a load past a barrier", R"(
            r20, r24 = LD_RAW_TGSM r1
            r25 = SYNC r0
            if f5
                USEREG r20-r23
            endif)"},
        {"a conversion past the end of its rounding mode", R"(
            SET_RTZ
            r20 = F32TO16 r1
            SET_RTNE
            if f5
                USEREG r20
            endif)"},
    });
}

// Inside a conditional some channels are switched off, so a value that others read across channels
// must be computed outside. This holds for a gradient, for its source, and for SAMPLE and its
// coordinates, because SAMPLE derives its level from neighbouring channels. SAMPLE_L is told its
// level, so it may move and takes r20 along. In the last case all channels read element 0 of r21,
// and channel 0 may be one that skips the part.
TEST(Sinking, KeepsWhatNeighboursNeed) {
    Check({
        {"a gradient", R"(
            r20 = GRADIENT_X r1
            if f4
                USEREG r20
            endif)"},
        {"the source of one", R"(
            r20 = FADD r1, r2
            if f4
                r21 = GRADIENT_X r20
                USEREG r21
            endif)"},
        {"a sample that chooses its level, and its coordinates", R"(
            r20 = FADD r1, r2
            r21, r30 = SAMPLE r20, r2, r0
            if f4
                r25, r34 = SAMPLE r1, r20, r0
                USEREG r21-r24
                USEREG r25-r28
            endif)"},
        {"a sample of a given level", R"(
            r20 = FADD r1, r2
            r21, r30 = SAMPLE_L r20, r2, 0, r0
            if f4
                USEREG r21-r24
            endif)",
            R"(
            if f4
                r20 = FADD r1, r2
                r21, r30 = SAMPLE_L r20, r2, 0, r0
                USEREG r21-r24
            endif)"},
        {"the one element that all channels read", R"(
            r20 = FADD r1, r2
            r21 = COPYREG r20
            if f4
                r22 = FMUL r3, r21[0]
                USEREG r22
            endif)"},
    });
}

} // namespace
} // namespace Dovr3D
