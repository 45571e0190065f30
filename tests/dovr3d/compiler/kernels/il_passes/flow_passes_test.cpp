/*
 * Checks the cut of a shader into functions and the passes that reshape its branches, switches and
 * returns. CPassTrial parses and cuts the text, a pass rewrites it, and the print is compared with
 * the expected text. A case with one text alone must succeed and stay unchanged.
 */
#include "dovr3d/compiler/kernels/il_passes/flow/early_returns.h"
#include "dovr3d/compiler/kernels/il_passes/flow/if_conversion.h"
#include "dovr3d/compiler/kernels/il_passes/flow/single_case_switches.h"
#include "dovr3d/compiler/kernels/il_passes/flow/switch_lowering.h"
#include "pass_test.h"

namespace Dovr3D {
namespace {

TEST(FunctionSplit, EndsAFunctionAtItsLastReturn) {
    // Without a pass the print shows the cut alone. The move behind the first ret goes, while the
    // ret inside the switch does not end l1, which gets a closing ret.
    EXPECT_EQ(CPassTrial("call l1 | ret | mov r0, v0 | label l1 | switch r0.x | case 1 | ret | "
                         "endswitch | mov r1, v1")
                  .Print(),
        il_text::Normalize(Lines("call l1 | ret | label l1 | switch r0.x | case 1 | ret | "
                                 "endswitch | mov r1, v1 | ret")));
}

TEST(FunctionSplit, RefusesBlocksThatAreNotNestedAndCallsOfNothing) {
    // Run has no pass here, so it returns the failure that the constructor kept.
    for (const char* text : {"if_nz r0.x", "endif", "else", "loop | if_nz r0.x | endloop | endif",
             "break", "switch r0.x | case 1 | continue | endswitch", "case 1", "loop | endrep",
             "loop | label l1 | endloop", "call l7"})
        EXPECT_EQ(CPassTrial(text).Run(), kInvalidRequest) << text;
}

TEST(IfConversion, PredicatesShortBlocksOnTemporaries) {
    // With r0.y = 5, p0.x is false and only the first move runs. The last case keeps its branch:
    // p0.x is still read behind it and must not be overwritten.
    ExpectRewrites([](CShader& shader) { return PredicateShortBranches(shader, 4); },
        {{"if_nz r0.y | mov r1, v0 | else | mov r1, v1 | endif",
             "isetp_eq p0.x, r0.y, 0 | (!p0.x) mov r1, v0 | (p0.x) mov r1, v1"},
            {"if_z r0.x | endif | mov r0, v0", "mov r0, v0"},
            {"if_nz r0.x | mov r1, v0 | mov r2, v0 | else | mov r1, v1 | endif"},
            {"if_nz v0.x | mov r1, v0 | endif"}, {"if_nz r0.x | max r1, v0, v1 | endif"},
            {"setp_lt p0.x, v0, v1 | if_nz r0.x | mov r1, v0 | endif | if_nz p0.xxxx | endif"}});
}

TEST(SingleCaseSwitches, BecomeAnIfOrTheirBody) {
    // The break of the switch itself ends the body, so the move behind it goes, while the inner
    // loop keeps its break.
    ExpectRewrites(LowerSingleCaseSwitches,
        {{"switch r0.x | case 3 | loop | break | endloop | break | mov r1, v0 | endswitch",
             "uifc_eq r0.x, 3 | loop | break | endloop | endif"},
            {"switch r0.x | mov r2, v0 | default | switch r1.y | case 1 | mov r1, v0 | endswitch | "
             "break | endswitch",
                "uifc_eq r1.y, 1 | mov r1, v0 | endif"},
            {"switch r0.x | endswitch | mov r0, v0", "mov r0, v0"},
            {"switch r0.x | case 3 | break | default | break | endswitch"},
            {"switch r0.x | case 3 | if_nz r1.x | break | endif | endswitch"},
            {"switch r0.x | case 3 | breakc_lt r1.x, r2.x | endswitch"}});
    EXPECT_EQ(CPassTrial("switch r0.x | case r1.x | endswitch").Run(LowerSingleCaseSwitches),
        kInvalidRequest);
}

TEST(SwitchLowering, TestsTheCasesBehindTheDefaultBeforehand) {
    // r10.y is -1 when the default applies and 0 when r0.y is 2, whose case stands behind it. For
    // 7 the move runs and r10.x stays set, so control falls on into case 2.
    ExpectRewrites(LowerSwitches,
        {{"switch r0.y | case 1 | default | mov r1, v0 | case 2 | break | endswitch",
            "mov r10.xyz, (0, -1, 0, 0) | ucmp_eq r10.y, r0.y, 2, 0, r10.y | do"
            " | ucmp_eq r10.x, r0.y, 1, -1, r10.x | or r10.x, r10.x, r10.y | if_nz r10.x | mov r1, "
            "v0 | endif"
            " | ucmp_eq r10.x, r0.y, 2, -1, r10.x | if_nz r10.x | break | endif | enddo_z 0"}});
}

TEST(EarlyReturns, BecomeBreaksOutOfOneBlock) {
    // A break leaves the innermost loop alone, so a return inside one also sets r10.x to -1, and
    // breakp_nz behind endloop then leaves the do block. r10.x starts at 0, or a normal loop end
    // could pass for a return.
    ExpectRewrites(StructureReturns,
        {{"mov r0, v0 | ret"},
            {"call l1 | ret | label l1 | ret | mov r0, v0 | ret", "call l1 | ret | label l1 | ret"},
            {"if_nz r0.x | ret | endif | retc_z r1.x | ret",
                "do_flag | if_nz r0.x | break | endif | breakp_z r1.x | enddo_z 0 | ret"},
            {"call l1 | ret | label l1 | loop | retc_nz p0.xxxx | endloop | ret",
                "call l1 | ret | label l1 | mov r10.x, 0 | do | loop | if_nz p0.xxxx | mov r10.x, "
                "-1 | break | endif"
                " | endloop | breakp_nz r10.x | enddo_z 0 | ret"}});
}

} // namespace
} // namespace Dovr3D
