/*
 * Checks both directions in which PropagateMoves removes a move: readers of the copy read the
 * source instead, or the instruction before the move writes straight to the move's target. Signs,
 * clamping, masks and swizzles on the move have to be carried over, and where the other
 * instruction can't express them the code must stay. A case without a second text stands for code
 * that does not change.
 */
#include "dovr3d/compiler/passes/simplify/move_propagation.h"

#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

// The pass is told separately whether the code works on vectors, so the flag comes from the same
// setup the kernel is parsed with.
void Check(const lir_text::SSetup& setup, const std::vector<SRewrite>& rewrites) {
    const CRewriteChecker checker(setup, [&](const lir_text::CKernel& kernel) {
        bool changed = false;
        return PropagateMoves(
            kernel.GetGraph(), kernel.GetSymbols(), setup.isChannelParallel, changed);
    });
    checker.Check(rewrites);
}

// A sign or magnitude on the move is combined with the reader's own. Two signs cancel, and a
// magnitude in the reader makes a sign below it irrelevant.
TEST(MovePropagation, ReadersReadWhatWasMoved) {
    // Float negation flips the top bit, so 0x3F800000 becomes 0xBF800000, whereas integer negation
    // gives 0xC0800000; that is why the sign can't move into IADD. The old value after the bar has
    // no place for a sign. A clamped move or one under a predicate is more than a copy and stays.
    const std::vector<SRewrite> rewrites = {
        {"a sign", "r20 = FMOV -r1 \n r21 = FADD r20, r2", "r21 = FADD -r1, r2"},
        {"a magnitude", "r20 = FMOV |r1| \n r21 = FADD -r20, r2", "r21 = FADD -|r1|, r2"},
        {"a sign that does not matter", "r20 = FMOV -r1 \n r21 = FADD -|r20|, r2",
            "r21 = FADD -|r1|, r2"},
        {"two signs", "r20 = FMOV -r1 \n r21 = FMOV -r20 \n r22 = FADD r21, r2",
            "r22 = FADD r1, r2"},
        {"an element", "r20 = FMOV r1[3] \n r21 = FADD r20[3], r2", "r21 = FADD r1[3], r2"},
        {"functions know no signs", "r20 = FMOV -r1 \n r21 = FRCP r20"},
        {"integers have other signs", "r20 = FMOV -r1 \n r21 = IADD r20, r2"},
        {"integers that were only moved", "r20 = FMOV r1 \n r21 = IADD r20, r2",
            "r21 = IADD r1, r2"},
        {"an old value", "r20 = FMOV r1 \n (f30) r21 = FADD r2, r3 | r20",
            "(f30) r21 = FADD r2, r3 | r1"},
        {"an old value with another sign", "r20 = FMOV -r1 \n (f30) r21 = FADD r2, r3 | r20"},
        {"clamped", "r20 = FMOV_sat r1 \n r21 = FADD r20, r2"},
        {"moved in some channels", "(f30) r20 = FMOV r1 | r3 \n r21 = FADD r20, r2"},
    };
    for (const uint32_t generation : {kGeneration6, kGeneration7})
        Check({.generation = generation}, rewrites);
    // A sign on the joined source would negate the double as a whole, while this move flips the
    // top bit of one half.
    Check({}, {{"the sign of half a double", R"(
        r20 = FMOV -r1
        r21 = FMOV r2
        r22-r23 = DADD {r20 r21}, r4-r5)"}});
}

TEST(MovePropagation, ValuesAreComputedWhereTheyAreMovedTo) {
    // Clamping moves into the FMUL, but not into an integer addition, a function or a predicated
    // instruction, whose old value r3 would escape it. If r20 has another reader, the value must
    // stay there too.
    Check({}, {
                  {"the only reader", "r20 = FMUL r1, r2 \n r21 = FMOV r20", "r21 = FMUL r1, r2"},
                  {"clamped", "r20 = FMUL r1, r2 \n r21 = FMOV_sat r20", "r21 = FMUL_sat r1, r2"},
                  {"integers are clamped otherwise", "r20 = IADD r1, r2 \n r21 = FMOV_sat r20"},
                  {"functions don't clamp", "r20 = FRCP r1 \n r21 = FMOV_sat r20"},
                  {"nor does the old value", "(f30) r20 = FMUL r1, r2 | r3 \n r21 = FMOV_sat r20"},
                  {"another reader", "r20 = FRCP r1 \n r21 = FMOV_sat r20 \n r22 = FRCP r20"},
                  {"moved with a sign", "r20 = FMUL r1, r2 \n r21 = FMOV -r20"},
                  {"one of two results", "r20, r21 = UMUL r1, r2 \n r22 = FMOV r20"},
              });
    // At width 16 a value fills two registers, so r20 includes r21. In the second case a reader of
    // width 8 needs r21 by itself, and removing r20 would leave it undefined.
    Check({.simdWidth = 16},
        {
            {"halves", "r20 = FMUL r2, r4 \n r22 = FMOV r20", "r22 = FMUL r2, r4"},
            {"a half that is needed", R"(
            r20 = FMUL r2, r4
            r22 = FMOV r20
            r24 = FRCP_w8 r21)"},
        });
}

// Each letter of the reader picks a letter of the move. Reading .yyxx from r1.zyxw gives y, y, z,
// z, hence r1.yyzz. The cycle yzwx, taken twice, gives zwxy and would expose a swizzle applied
// backwards, which an exchange like zyxw can't.
TEST(MovePropagation, VectorsAreReadThroughTheSwizzle) {
    // After a partial move a reader can skip it if its components come from one side: y leads to
    // r1.w, z to the old r3.z, but all four need both. Old values stay in their places, so y and x
    // exchanged can't be read there.
    const std::vector<SRewrite> rewrites = {
        {"a swizzle", "r20 = FMOV r1.zyxw \n r21 = FADD r20.yyxx, r2", "r21 = FADD r1.yyzz, r2"},
        {"a swizzle that is no exchange", "r20 = FMOV -r1.yzwx \n r21 = FADD r20.yzwx, r2",
            "r21 = FADD -r1.zwxy, r2"},
        {"moved components", R"(
            r20.xy = FMOV r1.zw | r3.zw
            r21.z = FADD r20.y, r2 | r4.xyw)",
            "r21.z = FADD r1.w, r2 | r4.xyw"},
        {"other components", R"(
            r20.xy = FMOV r1.zw | r3.zw
            r21.x = FADD r20.z, r2 | r4.yzw)",
            "r21.x = FADD r3.z, r2 | r4.yzw"},
        {"both", R"(
            r20.xy = FMOV r1.zw | r3.zw
            r21 = FADD r20, r2)"},
        {"an old value", R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw)",
            "r21.x = FADD r2, r3 | r1.yzw"},
        {"an old value in another order", R"(
            r20 = FMOV r1.yxzw
            r21.z = FADD r2, r3 | r20.xy)"},
        {"an old value from before the move", R"(
            r20.x = FMOV r1.y | r4.yzw
            r21.x = FADD r2, r3 | r20.yzw)",
            "r21.x = FADD r2, r3 | r4.yzw"},
        {"dot products read all components", R"(
            r20 = FMOV r1.yxzw
            r21.x = FDP4 r20, r2 | r3.yzw)"},
    };
    for (const uint32_t generation : {kGeneration6, kGeneration7})
        Check({.generation = generation, .isChannelParallel = true}, rewrites);

    constexpr std::string_view kFunction = "r20 = FMOV r1.yxzw \n r21 = FRCP r20";
    // In kGeneration6 a function reads the component it writes. With r1.yyyy and a write to y that
    // is r1.y anyway, so the swizzle can be dropped.
    Check({.generation = kGeneration6, .isChannelParallel = true},
        {{"functions read components in their order", kFunction},
            {"which some already have", "r20 = FMOV r1.yyyy \n r21.y = FRCP r20 | r2.xzw",
                "r21.y = FRCP r1 | r2.xzw"}});
    Check({.generation = kGeneration7, .isChannelParallel = true},
        {{"functions read any component", kFunction, "r21 = FRCP r1.yxzw"}});
}

TEST(MovePropagation, ScalarsAreComputedWhereTheyAreSpreadTo) {
    // When x, y and z all hold the sum, one FADD writes them together and w comes from r3. With a
    // clamped move x would need the plain sum and y and z the clamped one, so both instructions
    // stay. A select spreads its flag along with its sources.
    Check({.generation = kGeneration7, .isChannelParallel = true},
        {
            {"a function", R"(
            r20.x = FRCP r1.y
            r21 = FMOV_sat r20.xxxx)"},
            {"a function", R"(
            r20.x = FRCP r1.y
            r21.yz = FMOV r20.xxxx | r2.xw)",
                "r21.yz = FRCP r1.yyyy | r2.xw"},
            {"clamped", R"(
            r20.x = FADD r1.y, 1.0
            r21 = FMOV_sat r20.xxxx)",
                "r21 = FADD_sat r1.yyyy, 1.0"},
            {"saturated integers", R"(
            r20.x = IADD_sat r1.y, r2.z
            r21 = FMOV_sat r20.xxxx)"},
            {"a select", R"(
            r20.x = FSEL !f30, r1.y, r2.w
            r21 = FMOV r20.xxxx)",
                "r21 = FSEL !f30.xxxx, r1.yyyy, r2.wwww"},
            {"spread over the rest of its vector", R"(
            r20.x = FADD r1.y, r2.z | r3.yzw
            r21.yz = FMOV r20.x | r20.xw)",
                "r21.xyz = FADD r1.y, r2.z | r3.w"},
            {"where it is needed as it was", R"(
            r20.x = FADD r1.y, r2.z | r3.yzw
            r21.yz = FMOV_sat r20.x | r20.xw)"},
            {"another reader", R"(
            r20.x = FRCP r1.y
            r21 = FMOV r20.xxxx
            r22.x = FSQRT r20)"},
            {"constants", R"(
            r20.x = MOV_I 1.0
            r21 = FMOV r20.xxxx)"},
            {"a dot product", R"(
            r20.x = FDP4 r1, r2
            r21 = FMOV r20.xxxx)"},
            {"two components", R"(
            r20.xy = FADD r1.y, r2.z
            r21 = FMOV r20.xyxy)"},
        });
    // The reciprocal of r1.y ends up in y, where the function reads y by itself. In the second
    // case it has read r1.x, and computing it in y would read r1.y instead.
    Check({.generation = kGeneration6, .isChannelParallel = true},
        {
            {"to the component it comes from", R"(
            r20 = FMOV r1.yyyy
            r21.x = FRCP r20
            r22.y = FMOV r21.x | r2.xzw)",
                "r22.y = FRCP r1 | r2.xzw"},
            {"elsewhere", R"(
            r20.x = FRCP r1
            r21.y = FMOV r20.x | r2.xzw)"},
        });
}

} // namespace
} // namespace Dovr3D
