/*
 * Checks when a sum or product is left in the accumulator for the additions that read it, instead
 * of in a register of its own. Each case goes through the analysis and then the pass, and is
 * compared with the rewritten text. Cases with a single text name what keeps the value in its
 * register.
 */
#include "dovr3d/compiler/passes/messages/accumulator_forwarding.h"

#include "dovr3d/compiler/passes/motion/analysed_kernel.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

// Where the accumulator stands in for a register, the text has a gap.
void Check(const std::vector<SRewrite>& rewrites, uint32_t width = 8) {
    const CRewriteChecker checker({.simdWidth = width}, [](const lir_text::CKernel& kernel) {
        const uint32_t result = Analyse(kernel);
        return Succeeded(result) ? ForwardThroughAccumulator(kernel.GetGraph()) : result;
    });
    checker.Check(rewrites);
}

TEST(AccumulatorForwarding, KeepsSumsAndProductsForTheAdditionsBehind) {
    // The accumulator becomes the first source, so -r3 + r20 turns into _ + -r3, with the sign
    // staying on r3. It holds one value at a time: of two products that overlap, only the later
    // goes there, and an integer product in between rules it out. Every reader must be an addition
    // in the same block that takes the whole value once; a single FMUL among the readers is enough
    // to keep the register.
    Check({
        {"one, in either place", R"(
            r20 = FMUL r1, r2
            r21 = FADD -r3, r20
            USEREG r21)",
            R"(
            _ = FMUL r1, r2
            r21 = FADD _, -r3
            USEREG r21)"},
        {"several", R"(
            r20 = FMUL r1, r2
            r21 = FADD r3, r20
            r22 = FADD r20, 1.0
            USEREG r21
            USEREG r22)",
            R"(
            _ = FMUL r1, r2
            r21 = FADD _, r3
            r22 = FADD _, 1.0
            USEREG r21
            USEREG r22)"},
        {"one after the other", R"(
            r20 = FMUL r1, r2
            r21 = FADD r20, r3
            r22 = FADD r21, r4
            USEREG r22)",
            R"(
            _ = FMUL r1, r2
            _ = FADD _, r3
            r22 = FADD _, r4
            USEREG r22)"},
        {"two at the same time", R"(
            r20 = FMUL r1, r2
            r21 = FMUL r1, r3
            r22 = FADD r20, r4
            r23 = FADD r21, r5
            USEREG r22
            USEREG r23)",
            R"(
            r20 = FMUL r1, r2
            _ = FMUL r1, r3
            r22 = FADD r20, r4
            r23 = FADD _, r5
            USEREG r22
            USEREG r23)"},
        {"with a product of integers in between", R"(
            r20 = FMUL r1, r2
            r21, r22, r30 = IMUL r3, r4
            r23 = FADD r20, r4
            USEREG r21
            USEREG r22
            USEREG r23)"},
        {"another reader", R"(
            r20 = FMUL r1, r2
            r21 = FADD r20, r4
            r22 = FMUL r20, r3
            USEREG r21
            USEREG r22)"},
        {"both sources", R"(
            r20 = FMUL r1, r2
            r21 = FADD r20, r20
            USEREG r21)"},
        {"needed elsewhere", R"(
            r20 = FMUL r1, r2
            r21 = FADD r20, r4
            USEREG r21
            if f4
                USEREG r20
            endif)"},
        {"one element", R"(
            r20 = FMUL r1, r2
            r21 = FADD r20[3], r4
            USEREG r21)"},
    });
    // The product has sixteen channels but the addition reads only eight of them, so the value
    // stays in r20.
    Check({{"one half", R"(
        r20 = FMUL r2, r4
        r22 = FADD_w8 r20, r6
        USEREG_w8 r22)"}},
        16);
}

} // namespace
} // namespace Dovr3D
