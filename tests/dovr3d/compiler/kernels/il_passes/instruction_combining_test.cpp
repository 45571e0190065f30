/*
 * Checks a pass that joins neighbouring instructions into fewer or simpler ones. Each group pairs
 * texts that must be joined with near misses that must stay, usually because a value would be read
 * after it was overwritten or a result would be lost. A change to the pass should keep both kinds
 * passing.
 */
#include "dovr3d/compiler/kernels/il_passes/instruction_combining.h"

#include "pass_test.h"

namespace Dovr3D {
namespace {

TEST(InstructionCombining, FusesAProductWithItsSum) {
    // A minus on the product moves to its first factor, as -(a * b) is (-a) * b. The sum may read
    // r0.zw, which the product does not write, but not r0.x a second time, because mad never
    // stores the product.
    ExpectRewrites(CombineILInstructions,
        {{"mul r0.xy, v0, v1 | add r0.xy, r0.xyyy, c0", "mad r0.xy, v0, v1, c0"},
            {"mul r0.x, v0, v1 | add_sat r0.x, c0, -r0.x", "mad_sat r0.x, -v0, v1, c0"},
            {"mul r0, -v0, 2.0 | add r0, -|r0|, 1.0", "mad r0, -|v0|, 2.0, 1.0"},
            {"mul r0.xy, v0, v1 | add r0.xy, r0.xyyy, r0.zwww", "mad r0.xy, v0, v1, r0.zwww"},
            {"mul r0.xy, v0, v1 | add r0.xy, r0.xyyy, r0.zxzz"},
            {"mul r0.x, v0, v1 | add r0.x, r0.x, cb0[r0.x]"},
            {"mul r0.xy, v0, v1 | add r1.xy, r0.xyyy, c0"},
            {"mul r0.xy, v0, v1 | add r0.x, r0.x, c0"},
            {"mul r0.xy, v0, v1 | add r0.xy, r0.yx, c0"}, {"mul_sat r0, v0, v1 | add r0, r0, c0"},
            {"mul r0, v0, v1 | (p0.x) add r0, r0, c0"}});
}

TEST(InstructionCombining, TurnsABranchBetweenTwoMovesIntoASelect) {
    // The branch tests r0.x alone, so the select compares v0.y with v1.x for all components. if_z
    // swaps the two values. In the third case the comparison overwrites its own operand r0.x and
    // cannot be repeated later.
    ExpectRewrites(CombineILInstructions,
        {{"cmp_lt r0.x, v0.yzwx, v1, 1.0, 0.0 | if_nz r0.x | mov r1, c0 | else | mov r1, c1 | "
          "endif",
             "cmp_lt r0.x, v0.yzwx, v1, 1.0, 0.0 | cmp_lt r1, v0.y, v1.x, c0, c1"},
            {"cmp_lt r0.x, v0, 2.0, 1.0, 0.0 | if_z r0.x | mov r1.y, c0 | else | mov r1.y, c1 | "
             "endif",
                "cmp_lt r0.x, v0, 2.0, 1.0, 0.0 | cmp_lt r1.y, v0.x, 2.0, c1, c0"},
            {"cmp_lt r0.x, r0, v1, 1.0, 0.0 | if_nz r0.x | mov r1, c0 | else | mov r1, c1 | endif"},
            {"cmp_lt r0.x, v0, v1, 1.0, 0.0 | if_nz r0.x | mov r1, c0 | else | mov r2, c1 | "
             "endif"}});
}

TEST(InstructionCombining, DecidesASelectWhoseComponentsAgree) {
    // Only written components count: (1, 1, 0, 0) agrees under .xy, while (1, 0, 0, 0) does not. A
    // select that would move r0.y to itself disappears.
    ExpectRewrites(
        CombineILInstructions, {{"movc_nz r0, 1, v0, v1 | mov r1, r0", "mov r0, v0 | mov r1, r0"},
                                   {"movc_z r0.xy, (1, 1, 0, 0), v0, -v1", "mov r0.xy, -v1"},
                                   {"movc_nz r0.y, 0, v0, r0.y | mov r1, r0", "mov r1, r0"},
                                   {"movc_nz r0.xy, (1, 0, 0, 0), v0, v1"}});
}

TEST(InstructionCombining, MergesLoadsOfNeighbouringWords) {
    // The offsets must follow each other by 4 bytes within the same record. In the last case the
    // first load overwrites r0.x, which the second needs as its address.
    ExpectRewrites(CombineILInstructions,
        {{"dcl t0, buffer, structured, 16 | ld_structured r0.x, v0.x, 0, t0.x | ld_structured "
          "r0.y, v0.x, 4, t0.x"
          " | ld_structured r0.z, v0.x, 8, t0.x | ld_structured r0.w, v0.x, 12, t0.x",
             "ld_structured r0, v0.x, 0, t0.xyzw"},
            {"dcl t0, buffer, structured, 16 | ld_structured r0.x, 1, 0, t0.x | ld_structured "
             "r0.y, 1, 8, t0.x"},
            {"dcl t0, buffer, structured, 16 | ld_structured r0.x, 1, 0, t0.x | ld_structured "
             "r0.y, 2, 4, t0.x"},
            {"dcl t0, buffer, structured, 16 | ld_structured r0.x, r0.x, 0, t0.x | ld_structured "
             "r0.y, r0.x, 4, t0.x"}});
}

TEST(InstructionCombining, MergesRunsOfPowersAndLogarithms) {
    // A merged instruction reads its sources before it writes, so the second logarithm may
    // overwrite the r0.y that the first one reads. The third reads the new r0.x and must stay
    // apart.
    ExpectRewrites(CombineILInstructions,
        {{"exp2 r0.x, r1.y | exp2 r0.y, r1.x", "exp2 r0.xy, r1.yxyy"},
            {"log2 r0.x, r0.y | log2 r0.y, r0.z | log2 r0.z, r0.x",
                "log2 r0.xy, r0.yzyy | log2 r0.z, r0.x"},
            {"log2 r0.x, r1.y | log2 r0.y, -r1.x"}, {"log2 r0.x, r1.y | (p0.x) log2 r0.y, r1.x"},
            {"log2 r0.x, r1.y | log2 r0.x, r1.x"}});
}

} // namespace
} // namespace Dovr3D
