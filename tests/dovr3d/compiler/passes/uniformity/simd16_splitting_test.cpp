/*
 * Checks the pass that cuts 16-channel arithmetic into two instructions of eight channels where
 * its sources are joined from halves or its result is split again. Each case gives a program and
 * the program expected from it; a case with a single text must come out unchanged. Check runs the
 * pass on both generations at 16 channels and cleans up behind it before the texts are compared.
 */
#include "dovr3d/compiler/passes/uniformity/simd16_splitting.h"

#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

// Shared by both tests, so cases that change and cases that stay go through exactly the same
// steps.
void Check(const std::vector<SRewrite>& rewrites) {
    for (const uint32_t generation : {kGeneration6, kGeneration7}) {
        const CRewriteChecker checker(
            {.generation = generation, .simdWidth = 16}, [](const lir_text::CKernel& kernel) {
                // The result is kept from before the cleanup, since it is the splitting whose
                // success the checker has to see.
                const uint32_t result =
                    SplitWideALUInstructions(kernel.GetGraph(), kernel.GetSymbols());
                // Joins that have lost their last reader are absent from the expected texts, so
                // dead instructions have to go before the comparison.
                RemoveDeadInstructions(kernel.GetGraph());
                return result;
            });
        checker.Check(rewrites);
    }
}

// The _w8 instruction computes the lower eight channels and the _w8_q1 one the upper eight. Signs,
// absolute values and _sat are carried over to both. A source that is no join gets a split of its
// own (r26, r27), while a constant or a single element such as r1[3] is the same for both halves.
// In the last case two splits are saved for one new join, which FMUL needs because it reads the
// whole value.
TEST(Simd16Splitting, ReplacesArithmeticBetweenJoinsAndSplits) {
    Check({
        {"both sources joined", R"(
            r20-r21 = JOINREG r1, r2
            r22-r23 = JOINREG r3, r4
            r24 = FADD_sat -r20, |r22|
            r26, r27 = SIMDSPLITREG r24-r25
            r28 = FMOV_w8 r26
            r29 = FMOV_w8_q1 r27)",
            R"(
            r24 = FADD_w8_sat -r1, |r3|
            r25 = FADD_w8_q1_sat -r2, |r4|
            r28 = FMOV_w8 r24
            r29 = FMOV_w8_q1 r25)"},
        {"a join that others need", R"(
            r20-r21 = JOINREG r1, r2
            r22 = FADD r20, 2.0
            r24, r25 = SIMDSPLITREG r22-r23
            USEREG r20
            USEREG_w8 r24
            USEREG_w8 r25)",
            R"(
            r20-r21 = JOINREG r1, r2
            r22 = FADD_w8 r1, 2.0
            r23 = FADD_w8_q1 r2, 2.0
            USEREG r20
            USEREG_w8 r22
            USEREG_w8 r23)"},
        {"a source that is computed as a whole, and one element", R"(
            r20 = FMUL r2, r4
            r22 = FADD r20, r1[3]
            r24, r25 = SIMDSPLITREG r22-r23
            USEREG_w8 r24
            USEREG_w8 r25)",
            R"(
            r20 = FMUL r2, r4
            r26, r27 = SIMDSPLITREG r20-r21
            r22 = FADD_w8 r26, r1[3]
            r23 = FADD_w8_q1 r27, r1[3]
            USEREG_w8 r22
            USEREG_w8 r23)"},
        {"a reader that needs the whole", R"(
            r20-r21 = JOINREG r1, r2
            r22 = FADD r20, 2.0
            r24, r25 = SIMDSPLITREG r22-r23
            r26, r27 = SIMDSPLITREG r22-r23
            r28 = FMUL r22, r4
            USEREG_w8 r24
            USEREG_w8 r27)",
            R"(
            r22 = FADD_w8 r1, 2.0
            r23 = FADD_w8_q1 r2, 2.0
            r30-r31 = JOINREG r22, r23
            r28 = FMUL r30, r4
            USEREG_w8 r30
            USEREG_w8 r31)"},
    });
}

// The first case has one split against one reader of the whole, so a join would merely replace the
// split; two splits against one reader were worth it above. In the second f5 picks the channels
// that are written and r4 supplies the rest, and in the third f5 is itself a source, one that
// belongs to all 16 channels.
TEST(Simd16Splitting, LeavesWhatItsReadersNeedAsAWhole) {
    Check({
        {"as many of these", R"(
            r20-r21 = JOINREG r1, r2
            r22 = FADD r20, 2.0
            r24, r25 = SIMDSPLITREG r22-r23
            r28 = FMUL r22, r4
            USEREG_w8 r24
            USEREG_w8 r25)"},
        {"in some channels", R"(
            r20-r21 = JOINREG r1, r2
            (f5) r22 = FADD r20, 2.0 | r4
            r24, r25 = SIMDSPLITREG r22-r23
            USEREG_w8 r24
            USEREG_w8 r25)"},
        {"chosen by a flag", R"(
            r20-r21 = JOINREG r1, r2
            r22 = FSEL f5, r20, 2.0
            r24, r25 = SIMDSPLITREG r22-r23
            USEREG_w8 r24
            USEREG_w8 r25)"},
    });
}

} // namespace
} // namespace Dovr3D
