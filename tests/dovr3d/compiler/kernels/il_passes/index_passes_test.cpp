/*
 * Checks the passes that deal with indexed registers and constant buffers: they replace known
 * indices, break up or place arrays, write out appends and move buffer reads into constant slots.
 * Most cases compare the printed text before and after a pass. Where the outcome also lies in the
 * shader's data, the test keeps the CPassTrial and looks there too.
 */
#include "dovr3d/compiler/kernels/il_passes/indices/append_expansion.h"
#include "dovr3d/compiler/kernels/il_passes/indices/array_register_budget.h"
#include "dovr3d/compiler/kernels/il_passes/indices/array_scalarisation.h"
#include "dovr3d/compiler/kernels/il_passes/indices/constant_indices.h"
#include "dovr3d/compiler/kernels/il_passes/indices/direct_constant_placement.h"
#include "pass_test.h"

namespace Dovr3D {
namespace {

uint32_t Propagate(CShader& shader) {
    // The flag is dropped, since the tests judge a change by the printed text.
    bool isChanged = false;
    return PropagateConstantIndices(shader, isChanged);
}

TEST(ConstantIndices, FollowIntegersThroughArithmetic) {
    // Each number is r0.x before the 1 in the index is added. In the second case the swap gives
    // (7, 1) and r0.y + r0.y is 2, so cb0[3] is read. For udiv, r0 is the second destination and
    // takes the remainder of 14 by 4, which is 2.
    const std::pair<const char*, uint32_t> kCases[] = {{"mov r0.x, 3", 3},
        {"mov r0.xy, (1, 7, 0, 0) | mov r0.xy, r0.yx | iadd r0.x, r0.y, r0.y", 2},
        {"mov r1, -6 | not r0.x, r1", 5}, {"mov r1, -6 | ineg r0.x, r1", 6},
        {"imul r1, r0, 3, 4", 12}, {"udiv r1, r0, 14, 4", 2}, {"idiv r0, r1, -14, -4", 3},
        {"isetp_eq r1, 2, 2 | icmp_ne r0, r1, 0, 8, 9", 8},
        {"mov r0.x, 4 | if_nz v0.x | mov r0.y, 1 | endif", 4}};
    for (const auto& [text, value] : kCases) {
        // The index is one more than the register, so offset and register must both be folded in.
        const std::string before = std::string(text) + " | mov r5, cb0[r0.x + 1]";
        const std::string after =
            std::string(text) + " | mov r5, cb0[" + std::to_string(value + 1) + "]";
        ExpectRewrites(Propagate, {{before.c_str(), after.c_str()}});
    }
}

TEST(ConstantIndices, ForgetWhatMayHaveChanged) {
    // After any of these, r0.x no longer counts as a known index: it may have been written on one
    // path, its new value is not followed, or, as with -1, it cannot serve as an index.
    for (const char* between :
        {"if_nz v0.x | mov r0.x, 1 | endif", "if_nz v0.x | mov r0.x, 1 | else | endif",
            "loop | break | endloop", "(p0.x) mov r0.x, 1", "idiv r0, r1, 4, 0", "mov_sat r0.x, 1",
            "imul r0, r1, 3, 4", "mov r0, v0", "mov r0.x, -1"}) {
        const std::string text = std::string("mov r0.x, 3 | ") + between + " | mov r5, cb0[r0.x]";
        ExpectRewrites(Propagate, {{text.c_str()}});
    }
    // The called function overwrites r0, so what was known before the call does not hold after it.
    ExpectRewrites(Propagate,
        {{"mov r0.x, 3 | call l1 | mov r5, cb0[r0.x] | ret | label l1 | mov r0, v0 | ret"}});
}

TEST(ConstantIndices, NameWhatIsDeclared) {
    // Index 3 lies within r1[4] and is filled in, while 3 + 1 = 4 does not and stays. Likewise cb2
    // is declared and cb5 is not. The cube t1 does not match the 2d sample, so only its sampler is
    // named.
    ExpectRewrites(
        Propagate, {{"dcl r1[4] | mov r0.x, 3 | mov r1[r0.x], r1[r0.x + 1] | if_z r0.x | endif",
                        "mov r0.x, 3 | mov r1[3], r1[r0.x + 1] | if_z 3 | endif"},
                       {"dcl cb2 | mov r0.xy, (2, 5, 0, 0) | add r1, cb0[1]{r0.x}, cb0[1]{r0.y}",
                           "mov r0.xy, (2, 5, 0, 0) | add r1, cb2[1], cb0[1]{r0.y}"},
                       {"dcl t1, cube | mov r0.xy, (1, 2, 0, 0) | sample_l(2d) r1, v0, t0[r0.x], "
                        "s0[r0.x] | sample_l(2d) r1, v0, t0[r0.y], s0[r0.y]",
                           "mov r0.xy, (1, 2, 0, 0) | sample_l(2d) r1, v0, t0[r0.x], s1 | "
                           "sample_l(2d) r1, v0, t2, s2"}});
}

TEST(ArrayScalarisation, KeepsOnlyTheArraysThatAnIndexRegisterReachesInto) {
    CPassTrial trial("dcl r0[4] | dcl r1[8] | mov r1[2], r1[5] | mov r0[r1[2].x], r0[1] | call l1 "
                     "| ret | label l1 | mov r3, r1[5] | ret");
    ASSERT_EQ(trial.Run(ScalarizeIndexedTemporaries), kSuccess);
    // The elements r1[5] and r1[2] become r10 and r11. Both functions must use r10 for r1[5],
    // since the array is shared between them. r0 stays an array because r1[2].x indexes it.
    EXPECT_EQ(trial.Print(),
        il_text::Normalize(Lines(
            "mov r11, r10 | mov r0[r11.x], r0[1] | call l1 | ret | label l1 | mov r3, r10 | ret")));
    EXPECT_TRUE(trial->GetData().indexedTemporaries.IsDeclared(0));
    EXPECT_FALSE(trial->GetData().indexedTemporaries.IsDeclared(1));
    EXPECT_EQ(CPassTrial("dcl r0[4] | mov r1, r0[4096]").Run(ScalarizeIndexedTemporaries),
        kInvalidRequest);
}

TEST(ArrayRegisterBudget, GoesToTheFirstArraysThatFit) {
    CPassTrial trial("dcl r0[33] | dcl r1[20] | dcl r2[16] | dcl r4[12] | dcl r5[1] | mov r0, v0");
    ASSERT_EQ(trial.Run(PromoteIndexedTemporaryArrays), kSuccess);
    // The 33 registers of r0 are too many. r1 takes 20, r2 would make 36, r4 makes exactly 32, and
    // r5 would make 33. A smaller array can thus still get in behind one that was passed over.
    for (uint32_t array = 0; array < 6; ++array)
        EXPECT_EQ(trial->GetData().indexedTemporaries.GetRecord(array).isInRegisters,
            array == 1 || array == 4);
}

TEST(AppendExpansion, ReservesRoomAndStoresTheRecordWhereItFits) {
    // fetch_add reserves 16 bytes before the test against c4.x, and the stores move r10.x on by 4,
    // 4 and 8, which is the same 16. r0.x ends as 0 when the record was stored and as -1 when it
    // did not fit.
    ExpectRewrites(ExpandAppendInstructions,
        {{"dcl u0, buffer, raw | append r0.x, u0, 1:r7, 6:v0",
            "fetch_add r10.x, u0.x, 0, 16 | iadd r11.x, r10.x, 16 | iifc_lt r11.x, c4.x"
            " | store_raw u0.x, r10.x, 7 | iadd r10.x, r10.x, 4 | store_raw u0.x, r10.x, 6 | iadd "
            "r10.x, r10.x, 4"
            " | store_raw u0.xy, r10.x, v0 | iadd r10.x, r10.x, 8 | mov r0.x, 0 | else | mov r0.x, "
            "-1 | endif"}});
    // The limit needs a constant behind the declared ones, c4 above; with c31 declared the pass
    // refuses.
    EXPECT_EQ(CPassTrial("dcl c31 | dcl u0, buffer, raw | append r0.x, u0, 1:r7")
                  .Run(ExpandAppendInstructions),
        kInvalidRequest);
}

CPass Place(uint32_t slotLimit) {
    return [=](CShader& shader) { return CollectDirectConstantBufferAccesses(shader, slotLimit); };
}

TEST(DirectConstantPlacement, PacksComponentsAndAppliesOperationsBeforehand) {
    // The reciprocal of cb0[7].w is worked out before the shader runs, so rcp becomes a move and
    // div a multiplication, and both share c5.x.
    CPassTrial trial("rcp r0.x, cb0[7].w | mov r1, cb0[3].yx | div r2, v0, cb0[7].w | add r3, "
                     "-cb0[9].zw, cb0[r0.x]");
    ASSERT_EQ(trial.Run(Place(8)), kSuccess);
    // The second pair fills the first one's slot exactly; the single component comes last.
    EXPECT_EQ(trial.Print(),
        il_text::Normalize(Lines(
            "mov r0.x, c5.x | mov r1, c4.wz | mul r2, v0, c5.x | add r3, -c4.xy, cb0[r0.x]")));
    // Slot 5, component 0 comes from buffer 0, element 7, component 3, which is w.
    EXPECT_EQ(trial->GetData().constantBufferMap.GetEntry(5, 0).value,
        (SConstantComponent{0, 7, 3, EShaderOpcode::Reciprocal}));
    // cb0[r0.x] has an index known only at run time, so the buffer is still read.
    EXPECT_TRUE(trial->GetData().readsConstantBuffers);
}

TEST(DirectConstantPlacement, PrefersWhatALoopReads) {
    const char* text =
        "dcl c4 | mov r0, cb0[0] | loop | add r0, r0, cb0[8] | breakp_nz r0.x | endloop";
    // Even with a limit of 0, the read inside the loop gets a slot. It is c5, as c4 is declared.
    ExpectRewrites(
        Place(0), {{text, "mov r0, cb0[0] | loop | add r0, r0, c5 | breakp_nz r0.x | endloop"}});
    CPassTrial trial(text);
    ASSERT_EQ(trial.Run(Place(32)), kSuccess);
    // With room for 32 slots the read outside the loop moves too, and no buffer access is left.
    EXPECT_FALSE(trial->GetData().readsConstantBuffers);
}

} // namespace
} // namespace Dovr3D
