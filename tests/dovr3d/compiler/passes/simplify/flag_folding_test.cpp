/*
 * Checks how CombineInstructions shortens the way from a comparison to whatever acts on it. A
 * comparison can write a flag and a result register, and code often tests that result again to get
 * a second flag, a branch or a discard. The cases expect the later instruction to take the
 * comparison itself or its first flag, and the comparison to go once nothing reads it. Each case
 * holds a name, the code before and the code after; without the last, the code must stay as it is.
 */
#include "dovr3d/compiler/passes/simplify/peephole.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

// Runs the one pass on each case under the given setup. The options are left at their defaults,
// and the pass's report of a change is dropped, since the cases judge the resulting code.
void Check(const lir_text::SSetup& setup, const std::vector<SRewrite>& rewrites) {
    const CRewriteChecker checker(setup, [&](const lir_text::CKernel& kernel) {
        bool changed = false;
        return CombineInstructions(kernel.GetGraph(), kernel.GetSymbols(), {}, changed);
    });
    checker.Check(rewrites);
}

// For rewrites that hold in both generations. The setup names no channel layout, so the default
// one applies.
void CheckAll(const std::vector<SRewrite>& rewrites) {
    for (const uint32_t generation : {kGeneration6, kGeneration7})
        Check({.generation = generation}, rewrites);
}

// A branch that tests a result against 0 for being unequal is taken exactly where the comparison
// held, so it can make that comparison itself. It takes over the operator, the operands with their
// modifiers, and also the type: the integer test of an FCMP result becomes a float branch.
TEST(FlagFolding, BranchesCompareByThemselves) {
    // In "IF_UCMP_I_lt r1, 7, 7" the first 7 is the constant that came through r20 and the second
    // is the label. Testing for equality with 0 would need the opposite operator and is left
    // alone. So is a test against 1, which does not tell set from clear, and a result that comes
    // from AND instead of a comparison.
    Check({.generation = kGeneration6}, {
                                            {"registers", R"(
            f30, r31 = ICMP_gt r1, -r2
            IF_ICMP_I_ne r31, 0, 7
            label 7)",
                                                R"(
            IF_ICMP_gt r1, -r2, 7
            label 7)"},
                                            {"a constant, through copies", R"(
            r20 = MOV_I 7
            f30, r31 = UCMP_lt r1, r20
            r32 = COPYREG r31
            IF_UCMP_I_ne r32, 0, 7
            label 7)",
                                                R"(
            IF_UCMP_I_lt r1, 7, 7
            label 7)"},
                                            {"an immediate", R"(
            f30, r31 = FCMP_ge |r1|, 0.5
            IF_ICMP_I_ne r31, 0, 7
            label 7)",
                                                R"(
            IF_FCMP_I_ge |r1|, 0.5, 7
            label 7)"},
                                            {"the opposite test", R"(
            f30, r31 = ICMP_gt r1, r2
            IF_ICMP_I_eq r31, 0, 7
            label 7)"},
                                            {"a test for one", R"(
            f30, r31 = ICMP_gt r1, r2
            IF_ICMP_I_ne r31, 1, 7
            label 7)"},
                                            {"a comparison that branches can't make", R"(
            f30, r31 = FCMPN_gt r1, r2
            IF_ICMP_I_ne r31, 0, 7
            label 7)"},
                                            {"other values", R"(
            r31 = AND r1, r2
            IF_ICMP_I_ne r31, 0, 7
            label 7)"},
                                        });
    // With vectors the tested component decides which operands the branch reads. Testing r31.y
    // takes the second letter of r1.zwxx, which is w, and y of r2, each spread over all four
    // places. An unswizzled test keeps the operands as they are. The swizzle xyxy is neither case
    // and stays, and so does r31.z where the comparison wrote just x and y, because z still holds
    // the old value from r3.
    Check({.generation = kGeneration6, .isChannelParallel = true},
        {
            {"one component", R"(
            f30.xy, r31.xy = FCMP_lt r1.zwxx, r2 | f29.zw, r3.zw
            IF_ICMP_I_ne r31.y, 0, 7
            label 7)",
                R"(
            IF_FCMP_lt r1.wwww, r2.yyyy, 7
            label 7)"},
            {"each component", R"(
            f30, r31 = FCMP_lt r1.zwxx, r2
            IF_ICMP_I_ne r31, 0, 7
            label 7)",
                R"(
            IF_FCMP_lt r1.zwxx, r2, 7
            label 7)"},
            {"some components", R"(
            f30, r31 = FCMP_lt r1, r2
            IF_ICMP_I_ne r31.xyxy, 0, 7
            label 7)"},
            {"a component that was not compared", R"(
            f30.xy, r31.xy = FCMP_lt r1, r2 | f29.zw, r3.zw
            IF_ICMP_I_ne r31.z, 0, 7
            label 7)"},
        });
}

// Masking a comparison's result with a nonzero constant and testing it against 0 gives the
// comparison's flag back, or its opposite. The readers then use that flag, and the mask and the
// second comparison go.
TEST(FlagFolding, BitsOfAResultSayWhatItsFlagSays) {
    // Negations add up: in the second case the test for 0 gives the opposite of f30 and the branch
    // negates it again, so f30 is read plainly. Three cases must stay. The bit pattern 1 is so
    // small a float that it counts as 0, whereas the pattern of 1.0 does not. A mask of 0 leaves
    // nothing that depends on the flag. And if_all joins the channels instead of deciding for each
    // one.
    CheckAll({
        {"a branch", R"(
            f30, r31 = FCMP_gt r1, r2
            r32 = AND r31, 1
            f33 = ICMP_ne r32, 0
            if f33
                r34 = FMOV r1
            endif)",
            R"(
            f30, r31 = FCMP_gt r1, r2
            if f30
                r34 = FMOV r1
            endif)"},
        {"the opposite, through copies", R"(
            f30, r31 = FCMP_gt r1, r2
            r32 = AND r31, 1
            r33 = COPYREG r32
            f34 = UCMP_eq r33, 0
            f35 = COPYFLAG f34
            if !f35
                r36 = FMOV r1
            endif)",
            R"(
            f30, r31 = FCMP_gt r1, r2
            if f30
                r36 = FMOV r1
            endif)"},
        {"a select", R"(
            f30, r31 = ICMP_gt r1, r2
            r32 = AND r31, 1.0
            f33 = FCMP_eq r32, 0
            r34 = FSEL f33, r1, r2)",
            R"(
            f30, r31 = ICMP_gt r1, r2
            r34 = FSEL !f30, r1, r2)"},
        {"a bit that is 0 as a float", R"(
            f30, r31 = ICMP_gt r1, r2
            r32 = AND r31, 1
            f33 = FCMP_ne r32, 0
            r34 = FSEL f33, r1, r2)"},
        {"no bits", R"(
            f30, r31 = ICMP_gt r1, r2
            r32 = AND r31, 0
            f33 = ICMP_ne r32, 0
            r34 = FSEL f33, r1, r2)"},
        {"all channels together", R"(
            f30, r31 = FCMP_gt r1, r2
            r32 = AND r31, 1
            f33 = ICMP_ne r32, 0
            if_all f33
                r34 = FMOV r1
            endif)"},
    });
}

// Here the second comparison yields a flag equal to an earlier one, so predicates and selects can
// read the earlier flag and keep their own negation. The earlier flag may also be the selector of
// two constants, if the test tells those constants apart in the right direction.
TEST(FlagFolding, ReadersTakeTheFirstOfEqualFlags) {
    // With the constants exchanged, f30 picks 0 and otherwise 5, so testing for 0 is true just
    // where f30 is. The constants must differ in the way the test sees them: 2.0 clamps to 1.0,
    // the other constant, and 0x80000000 is minus zero, which equals 0.0 as a float. A select by
    // !f30 stays as well, and so does a second comparison whose result register is read, since the
    // flag alone can't replace it.
    CheckAll({
        {"a result tested for being set", R"(
            f30, r31 = FCMP_gt r1, r2
            f32 = FCMP_ne r31, 0
            (f32) r33 = FMOV r1 | r2
            r34 = FSEL !f32, r1, r2)",
            R"(
            f30, r31 = FCMP_gt r1, r2
            (f30) r33 = FMOV r1 | r2
            r34 = FSEL !f30, r1, r2)"},
        {"a select of constants", R"(
            f30 = FCMP_gt r1, r2
            r31 = MOV_I 1.0
            r32 = FSEL f30, r31, 0.0
            f33 = FCMP_ne r32, 0.0
            r34 = ISEL f33, r1, r2)",
            R"(
            f30 = FCMP_gt r1, r2
            r34 = ISEL f30, r1, r2)"},
        {"the constants exchanged", R"(
            f30 = FCMP_gt r1, r2
            r31 = MOV_I 0
            r32 = ISEL f30, r31, 5
            f33 = ICMP_eq r32, 0
            r34 = ISEL f33, r1, r2)",
            R"(
            f30 = FCMP_gt r1, r2
            r34 = ISEL f30, r1, r2)"},
        {"constants that are equal once they are clamped", R"(
            f30 = FCMP_gt r1, r2
            r31 = MOV_I_sat 2.0
            r32 = FSEL f30, r31, 1.0
            f33 = FCMP_ne r32, 1.0
            r34 = ISEL f33, r1, r2)"},
        {"constants that are equal as floats", R"(
            f30 = FCMP_gt r1, r2
            r31 = MOV_I 0x80000000
            r32 = FSEL f30, r31, 0.0
            f33 = FCMP_ne r32, 0.0
            r34 = ISEL f33, r1, r2)"},
        {"a select by the opposite flag", R"(
            f30 = FCMP_gt r1, r2
            r31 = MOV_I 1.0
            r32 = FSEL !f30, r31, 0.0
            f33 = FCMP_ne r32, 0.0
            r34 = ISEL f33, r1, r2)"},
        {"a result that is needed, too", R"(
            f30, r31 = ICMP_gt r1, r2
            f32, r33 = ICMP_ne r31, 0
            r34 = ISEL f32, r33, r2)"},
        {"another test", R"(
            f30, r31 = ICMP_gt r1, r2
            f32 = ICMP_lt r31, 0
            r34 = ISEL f32, r1, r2)"},
    });
}

// A discard takes over a comparison with a constant, and unlike the branches above it also accepts
// the test for 0, by using the opposite operator. Both such cases use integers, where not less
// means greater or equal; with a NaN among floats it would not.
TEST(FlagFolding, DiscardsCompareByThemselves) {
    // A constant on the left has to change sides, which mirrors the operator: 5 < r1 becomes r1 >
    // 5. When the opposite is wanted too, 5 <= r1 turns into r1 >= 5 and then r1 < 5. A clamped
    // constant goes in as its clamped value, so 5.0 becomes 1.0. Two registers, a negated constant
    // and a discard of another type than the comparison stay as they are.
    CheckAll({
        {"the comparison", R"(
            f30, r31 = FCMP_lt -|r1|, 0.5
            f32, r33 = DISCARD_FCMP_ne r31, 0, r0)",
            "f32, r33 = DISCARD_FCMP_lt -|r1|, 0.5, r0"},
        {"its opposite", R"(
            f30, r31 = ICMP_lt r1, 5
            f32, r33 = DISCARD_ICMP_eq r31, 0, r0)",
            "f32, r33 = DISCARD_ICMP_ge r1, 5, r0"},
        {"the constant on the left", R"(
            r20 = MOV_I 5
            f30, r31 = ICMP_lt r20, r1
            f32, r33 = DISCARD_ICMP_ne r31, 0, r0)",
            "f32, r33 = DISCARD_ICMP_gt r1, 5, r0"},
        {"its opposite", R"(
            r20 = MOV_I 5
            f30, r31 = ICMP_le r20, r1
            f32, r33 = DISCARD_ICMP_eq r31, 0, r0)",
            "f32, r33 = DISCARD_ICMP_lt r1, 5, r0"},
        {"a clamped constant", R"(
            r20 = MOV_I_sat 5.0
            f30, r31 = FCMP_lt r1, r20
            f32, r33 = DISCARD_FCMP_ne r31, 0, r0)",
            "f32, r33 = DISCARD_FCMP_lt r1, 1.0, r0"},
        {"no constant", R"(
            f30, r31 = ICMP_lt r1, r2
            f32, r33 = DISCARD_ICMP_ne r31, 0, r0)"},
        {"a constant with a modifier", R"(
            r20 = MOV_I 5
            f30, r31 = ICMP_lt r1, -r20
            f32, r33 = DISCARD_ICMP_ne r31, 0, r0)"},
        {"other types", R"(
            f30, r31 = FCMP_lt r1, 0.5
            f32, r33 = DISCARD_ICMP_ne r31, 0, r0)"},
    });
}

} // namespace
} // namespace Dovr3D
