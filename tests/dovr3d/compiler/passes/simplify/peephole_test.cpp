/*
 * Hands short listings of instructions to CombineInstructions and has the outcome compared with
 * the listing expected. A case without that last listing is one that the pass must leave as it is.
 * Check wraps the pass for the checker, and the tests pass it tables of cases with a setup that
 * picks generation, width and scalar or vector code. Beside the rewrites stand near misses, in
 * which a modifier, a predicate or another reader rules the rewrite out.
 */
#include "dovr3d/compiler/passes/simplify/peephole.h"

#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

// Tables with the same outcome on both generations run once for each; where outcomes differ, a
// test names the generation itself.
constexpr uint32_t kGenerations[] = {kGeneration6, kGeneration7};

// The options fuse products with sums unless a test passes its own.
void Check(const lir_text::SSetup& setup, const std::vector<SRewrite>& rewrites,
    const SPeepholeOptions& options = {.fusesMultiplyAdd = true}) {
    const CRewriteChecker checker(setup, [&](const lir_text::CKernel& kernel) {
        bool changed = false;
        // The changed flag is needed for the call and then dropped; the checker receives the
        // return value alone.
        return CombineInstructions(kernel.GetGraph(), kernel.GetSymbols(), options, changed);
    });
    checker.Check(rewrites);
}

TEST(Peephole, MakesPowersOfTheirSteps) {
    // Since x^y = exp2(y * log2 x), three steps become one FPOW. It is expected with plain
    // registers, so a constant or modified exponent first goes through a move. The near misses
    // would change the value: with r1 = 8 and r2 = 1 the logarithm is 3, but a clamped product is
    // 1 and gives 2 instead of 8, and a negated one gives 1/8.
    const std::vector<SRewrite> rewrites = {
        {"the logarithm first", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, r2
            r22 = FEXP2 r21)",
            "r22 = FPOW r1, r2"},
        {"the logarithm second, through copies", R"(
            r20 = FLOG2 r1
            r21 = COPYREG r20
            r22 = FMUL r2, r21
            r23 = COPYREG r22
            r24 = FEXP2_sat r23)",
            "r24 = FPOW_sat r1, r2"},
        {"a constant exponent", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, 2.5
            r22 = FEXP2 r21)",
            R"(
            r23 = MOV_I 2.5
            r22 = FPOW r1, r23)"},
        {"an exponent with modifiers", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, -|r2|
            r22 = FEXP2 r21)",
            R"(
            r23 = FMOV -|r2|
            r22 = FPOW r1, r23)"},
        {"the magnitude of a base is taken by nobody else", R"(
            r20 = FLOG2 |r1|
            r21 = FMUL r20, r2
            r22 = FEXP2 r21)"},
        {"clamped on the way", R"(
            r20 = FLOG2 r1
            r21 = FMUL_sat r20, r2
            r22 = FEXP2 r21)"},
        {"negated on the way", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, r2
            r22 = FEXP2 -r21)"},
        {"computed in some channels only", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, r2
            (f30) r22 = FEXP2 r21 | r3)"},
        {"no logarithm", R"(
            r20 = FSQRT r1
            r21 = FMUL r20, r2
            r22 = FEXP2 r21)"},
    };
    for (const uint32_t generation : kGenerations)
        Check({.generation = generation}, rewrites);

    constexpr std::string_view kPower = R"(
        r20 = FLOG2 r1
        r21 = FMUL r20, r2
        r22 = FEXP2 r21)";
    // With expandsPowers the three steps stay, although the tables above join them.
    Check({}, {{"an adapter that wants the steps", kPower}}, {.expandsPowers = true});
}

TEST(Peephole, ReadsReplicatedExponentsWhereFunctionsCan) {
    // r1[3] is one element that all channels read. Generation 7 works out its negation once, and
    // FPOW then reads element 0 of r26. Registers go up in twos because a 16-wide value fills two.
    constexpr std::string_view kPower = R"(
        r20 = FLOG2 r2
        r22 = FMUL r20, -r1[3]
        r24 = FEXP2 r22)";
    // The move runs once for all channels, those that are switched off too.
    Check({.generation = kGeneration7, .simdWidth = 16}, {{"one element", kPower, R"(
        r26 = FMOV_w8_nomask -r1[3]
        r24 = FPOW r2, r26[0])"}});
    // Here the move fills r26 for the channels, and FPOW reads it like an ordinary register.
    Check({.generation = kGeneration6, .simdWidth = 16}, {{"one element", kPower, R"(
        r26 = FMOV -r1[3]
        r24 = FPOW r2, r26)"}});
}

TEST(Peephole, SwapsRootsAndReciprocals) {
    // The reciprocal of a root is FRSQ, and that of FRSQ is the root. A clamp on the outer FRCP
    // passes to the new instruction, but one on the inner root blocks the rewrite: for r1 = 4 the
    // root 2 becomes 1 and so does its reciprocal, whereas FRSQ gives 0.5.
    const std::vector<SRewrite> rewrites = {
        {"of a root", "r20 = FSQRT r1 \n r21 = FRCP r20", "r21 = FRSQ r1"},
        {"of a reciprocal root", "r20 = FRSQ r1 \n r21 = FRCP_sat r20", "r21 = FSQRT_sat r1"},
        {"of a magnitude", "r20 = FSQRT |r1| \n r21 = FRCP r20"},
        {"of a clamped root", "r20 = FSQRT_sat r1 \n r21 = FRCP r20"},
        {"of a negated root", "r20 = FSQRT r1 \n r21 = FRCP -r20"},
        {"in some channels", "r20 = FSQRT r1 \n (f30) r21 = FRCP r20 | r2"},
    };
    for (const uint32_t generation : kGenerations)
        Check({.generation = generation}, rewrites);
}

TEST(Peephole, JoinsProductsAndSums) {
    // Signs move from the product to its factors: -(-r1 * r2) is r1 * r2, and |r1 * r2| is |r1| *
    // |r2|. A clamped product stays, since 2 * 3 counts as 1 there and not as 6. A product with
    // another reader has to be computed anyway, so fusing it saves nothing; if the sum has a
    // second product without other readers, that one is fused and the first becomes the added
    // term.
    const std::vector<SRewrite> rewrites = {
        {"plain", "r20 = FMUL r1, r2 \n r21 = FADD r20, r3", "r21 = FMAD r1, r2, r3"},
        {"the second term", "r20 = FMUL r1, -r2 \n r21 = FADD_sat -r3, r20",
            "r21 = FMAD_sat r1, -r2, -r3"},
        {"subtracted", "r20 = FMUL -r1, r2 \n r21 = FADD r3, -r20", "r21 = FMAD r1, r2, r3"},
        {"the magnitude", "r20 = FMUL -r1, r2 \n r21 = FADD |r20|, r3",
            "r21 = FMAD |r1|, |r2|, r3"},
        {"less the magnitude", "r20 = FMUL r1, -r2 \n r21 = FADD -|r20|, r3",
            "r21 = FMAD -|r1|, |r2|, r3"},
        {"less precise", "r20 = FMUL_pp r1, r2 \n r21 = FADD r20, r3", "r21 = FMAD_pp r1, r2, r3"},
        {"clamped product", "r20 = FMUL_sat r1, r2 \n r21 = FADD r20, r3"},
        {"constant factor", "r20 = FMUL r1, 2.0 \n r21 = FADD r20, r3"},
        {"constant term", "r20 = FMUL r1, r2 \n r21 = FADD r20, 2.0"},
        {"both terms", "r20 = FMUL r1, r2 \n r21 = FADD r20, r20"},
        {"product that others need", R"(
            r20 = FMUL r1, r2
            r21 = FADD r20, r3
            r22 = FMAX r20, r3)"},
        {"another product is free", R"(
            r20 = FMUL r1, r2
            r21 = FMUL r3, r4
            r22 = FADD r20, r21
            r23 = FMAX r20, r3)",
            R"(
            r20 = FMUL r1, r2
            r22 = FMAD r3, r4, r20
            r23 = FMAX r20, r3)"},
        {"predicated", "r20 = FMUL r1, r2 \n (f30) r21 = FADD r20, r3 | r4"},
    };
    for (const uint32_t generation : kGenerations)
        Check({.generation = generation}, rewrites);
    // A double takes a pair of registers here, and the sign on the second pair has to survive.
    Check({}, {{"doubles", R"(
            r20-r21 = DMUL r2-r3, -r4-r5
            r22-r23 = DADD r20-r21, r6-r7)",
                  "r22-r23 = DMAD r2-r3, -r4-r5, r6-r7"}});
    // The halves of the sum come from different products.
    Check({.simdWidth = 16}, {{"halves", R"(
            r20 = FMUL r2, r4
            r22 = FMUL r6, r8
            r24 = FADD {r20 r23}, r10)"}});
    // The explicit {} replaces the default options of Check, so fusesMultiplyAdd is not set to
    // true.
    Check({}, {{"fusion off", "r20 = FMUL r1, r2 \n r21 = FADD r20, r3"}}, {});
}

// ---- Vectors

TEST(Peephole, SeesVectorsThroughMovesAndPartialWrites) {
    // Swizzles are followed backwards. In the first case r22.x reads r21.z, which is r20.w * r2.z,
    // and r20.w is the logarithm of r1.x; hence r1.xwzy begins with x and r2.zzww with z. Partial
    // writes are followed by component: r23.x reads r22.x, then r21.y, which the write of r21.z
    // kept from r20, so the product is r1.y * r2.y.
    Check({.generation = kGeneration7, .isChannelParallel = true},
        {
            {"swizzles of every step", R"(
            r20 = FLOG2 r1.yzwx
            r21 = FMUL r20.yxwz, r2.wwzz
            r22 = FEXP2 r21.zwxy)",
                "r22 = FPOW r1.xwzy, r2.zzww"},
            {"some components", R"(
            r20.x = FLOG2 r1.w
            r21.x = FMUL r20, r2.z
            r22.y = FEXP2 r21.x | r3.xzw)",
                "r22.y = FPOW r1.w, r2.z | r3.xzw"},
            {"modifiers and a swizzle", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, -r2.yxwz
            r22 = FEXP2 r21)",
                R"(
            r23 = FMOV -r2.yxwz
            r22 = FPOW r1, r23)"},
            {"steps that others need", R"(
            r20 = FLOG2 r1
            r21 = FMUL r20, r2
            r22.x = FEXP2 r21 | r3.yzw)"},
            {"a root", "r20 = FSQRT r1.yyyy \n r21 = FRCP r20.zwxy", "r21 = FRSQ r1.yyyy"},
            {"a product with swizzles that are no exchanges", R"(
            r20 = FMUL r1.yzwx, r2
            r21 = FADD r20.yxzw, r3)",
                "r21 = FMAD r1.zywx, r2.yxzw, r3"},
            {"one of two doubles", R"(
            r20.xy = DMUL r1.zwxy, r2
            r21.xy = DADD r20, r3)",
                "r21.xy = DMAD r1.zwzw, r2.xyxy, r3"},
            {"a product through a move and past other components", R"(
            r20.xy = FMUL r1, r2 | r3.zw
            r21.z = FADD r4, r5 | r20.xyw
            r22 = FMOV r21.yxxx
            r23.xy = FADD r22, r6 | r7.zw)",
                "r23.xy = FMAD r1.yx, r2.yx, r6 | r7.zw"},
            {"a power through a move", R"(
                r20 = FLOG2 r1
                r21 = FMUL r20, r2
                r22 = FMOV r21.yzwx
                r23 = FEXP2 r22)",
                "r23 = FPOW r1.yzwx, r2.yzwx"},
            {"a clamped move", R"(
                r20 = FLOG2 r1
                r21 = FMUL r20, r2
                r22 = FMOV_sat r21
                r23 = FEXP2 r22)"},
            {"components of two products", R"(
            r20.xy = FMUL r1, r2 | r3.zw
            r21.zw = FMUL r4, r5 | r20.xy
            r22 = FADD r21, r6)",
                {}},
            {"a product read where it was not written", R"(
            r20.x = FMUL r1, r2 | r3.yzw
            r21 = FADD r20.yyyy, r4)"},
        });
    // There, functions read components in their order.
    Check({.generation = kGeneration6, .isChannelParallel = true},
        {
            {"moves for swizzles", R"(
            r20 = FLOG2 r1.yxzw
            r21 = FMUL r20, r2.wwww
            r22 = FEXP2 r21)",
                R"(
            r23 = FMOV r1.yxzw
            r24 = FMOV r2.wwww
            r22 = FPOW r23, r24)"},
            {"a root", "r20.x = FSQRT r1.y \n r21.x = FRCP r20 | r2.yzw", R"(
            r22.x = FMOV r1.y
            r21.x = FRSQ r22 | r2.yzw)"},
        });
}

TEST(Peephole, MergesPartialWritesOfOneVector) {
    // Two writes become one if the second keeps what the first wrote and both do the same to the
    // same vectors. Swizzles are put together by component: xy from r1.zw and zw from r1.xy make
    // r1.zwxy. r21.y may read r20.y, which the first write kept from r1, but not r20.x, which it
    // computed. A dot product mixes four components for whatever it writes, so its swizzles can't
    // be divided like that.
    const std::vector<SRewrite> rewrites = {
        {"all four components", R"(
            r20.xy = FADD r1.zw, r2 | r3.zw
            r21.zw = FADD r1.xyxy, r2.yyxx | r20.xy)",
            "r21 = FADD r1.zwxy, r2.xyxx"},
        {"three components", R"(
            r20.x = FMUL r1, r2 | r3.yzw
            r21.z = FMUL r1, r2 | r20.xyw)",
            "r21.xz = FMUL r1, r2 | r3.yw"},
        {"a vector that the first write changes", R"(
            r20.x = FADD r1, r2 | r1.yzw
            r21.y = FADD r20, r2 | r20.xzw)",
            "r21.xy = FADD r1, r2 | r1.zw"},
        {"a vector changed in between", R"(
            r20.z = FMUL r1, r1 | r1.xyw
            r21.x = FADD r20, r2 | r3.yzw
            r22.z = FADD r1, r2 | r21.xyw)"},
        {"what the first write computed", R"(
            r20.x = FADD r1, r2 | r1.yzw
            r21.y = FADD r20.x, r2 | r20.xzw)"},
        {"different operations", R"(
            r20.xy = FADD r1, r2 | r3.zw
            r21.zw = FMUL r1, r2 | r20.xy)"},
        {"one is clamped", R"(
            r20.xy = FADD_sat r1, r2 | r3.zw
            r21.zw = FADD r1, r2 | r20.xy)"},
        {"one negates", R"(
            r20.xy = FADD r1, r2 | r3.zw
            r21.zw = FADD r1, -r2 | r20.xy)"},
        {"the second runs in some channels", R"(
            r20.xy = FADD r1, r2 | r3.zw
            (f30) r21.zw = FADD r1, r2 | r20)"},
        {"selects that choose differently", R"(
            r20.xy = FSEL f30, r1, r2 | r3.zw
            r21.zw = FSEL !f30, r1, r2 | r20.xy)"},
        {"constants", R"(
            r20.xy = FADD r1, 1.0 | r3.zw
            r21.zw = FADD r1, 1.0 | r20.xy)"},
        {"common components", R"(
            r20.xy = FADD r1, r2 | r3.zw
            r21.yz = FADD r1, r2 | r20.xw)"},
        {"two readers", R"(
            r20.xy = FADD r1, r2 | r3.zw
            r21.zw = FADD r1, r2 | r20.xy
            r22 = FMAX r20, r21)"},
        {"dot products", R"(
            r20.x = FDP4 r1, r2 | r3.yzw
            r21.y = FDP4 r1, r2 | r20.xzw)"},
    };
    for (const uint32_t generation : kGenerations)
        Check({.generation = generation, .isChannelParallel = true}, rewrites, {});

    // Joined, the two need r1.yx, so the function would read components out of order: generation 6
    // keeps both lines, generation 7 gets one.
    constexpr std::string_view kReciprocals = R"(
        r20.x = FRCP r1.y | r3.yzw
        r21.y = FRCP r1.x | r20.xzw)";
    Check({.generation = kGeneration6, .isChannelParallel = true}, {{"swizzles", kReciprocals}});
    Check({.generation = kGeneration7, .isChannelParallel = true},
        {{"swizzles", kReciprocals, "r21.xy = FRCP r1.yx | r3.zw"}});
}

} // namespace
} // namespace Dovr3D
