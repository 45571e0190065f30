// Which values are found to be the same in all channels, and what becomes of them.
#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/simplify/rewrites.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"
#include "dovr3d/compiler/passes/uniformity/uniform_scalarisation.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

// Dominance has to be computed first, since the analysis builds on it. If that fails, the analysis
// is left out and the failure is returned.
uint32_t FindUniformValues(const lir_text::CKernel& kernel) {
    const uint32_t result = CPassOrder(kernel).ComputeDominance();
    return Succeeded(result) ? AnalyzeUniformValues(kernel.GetGraph(), kernel.GetSymbols())
                             : result;
}

// The registers of the values that are uniform in the whole function.
std::vector<uint32_t> GetUniformValues(std::string_view text) {
    // The kernel is not const because entering SSA form changes it. This must come before the
    // analysis, as the writers are looked up by register in the mapping table below.
    lir_text::CKernel kernel(text);
    kernel.EnterSSAForm();
    EXPECT_EQ(FindUniformValues(kernel), kSuccess);
    std::vector<uint32_t> uniform;
    for (uint32_t reg = lir_text::kFirstVirtualRegister; reg < kernel.GetRegisterCount(); ++reg) {
        const CVorn4LIRInstruction* const writer = kernel.GetSSAMappingTable().GetInstruction(reg);
        // Region 0 stands for the whole function, so a value that is uniform only within some part
        // is not listed. Numbers without a writer, such as gaps in the text, are passed over. The
        // list comes out in ascending order, which ElementsAre depends on.
        if (writer && writer->passState.uniformRegion == 0)
            uniform.push_back(reg);
    }
    return uniform;
}

// One element of a register is the same for all channels, so r1[2] keeps r21 uniform while the
// whole r1 spoils r22, and through it r23. r24 differs from channel to channel, yet r25 reads only
// its element 3 and is uniform again.
TEST(UniformAnalysis, FollowsWhatDiffers) {
    EXPECT_THAT(GetUniformValues(R"(
        r20 = MOV_I 3
        r21 = FADD r20, r1[2]
        r22 = FADD r21, r1
        r23 = FADD r22, r20
        r24 = IRAMP_I
        r25 = FMUL r24[3], 2.0)"),
        ElementsAre(20, 21, 25));
}

// Each program runs with two conditions: the first compares whole registers and may differ between
// channels, the second compares single elements and cannot.
TEST(UniformAnalysis, KnowsWhereChannelsGoDifferentWays) {
    constexpr std::string_view kBranches[] = {"f30 = FCMP_lt r1, r2", "f30 = FCMP_lt r1[0], r2[1]"};
    const auto makeText = [&](std::string_view condition, std::string_view rest) {
        return std::string(condition) + "\n" + std::string(rest);
    };
    constexpr std::string_view kIf = R"(
        r20 = MOV_I 3
        if f30
            r21 = MOV_I 4
        endif
        r22 = MOV_I 5
        r23 = IADD r22, 1)";
    // r21 is a constant, but with the first condition only some channels write it, so it is not
    // uniform in the whole function. Behind endif all channels are together again and r22 and r23
    // count. With the second condition r21 is listed too, and so is the flag f30.
    EXPECT_THAT(GetUniformValues(makeText(kBranches[0], kIf)), ElementsAre(20, 22, 23));
    EXPECT_THAT(GetUniformValues(makeText(kBranches[1], kIf)), ElementsAre(20, 21, 22, 23, 30));

    // Once a channel has left the loop, the counter goes on without it.
    constexpr std::string_view kLoop = R"(
        r20 = MOV_I 0
        loop
            r21 = phi r20, r22
            r22 = IADD r21, 1
            break f30
            r23 = MOV_I 7
        endloop
        r24 = IADD r22, 1
        r25 = MOV_I 2)";
    // With a break that differs, only r25 behind the loop remains. r24 is behind it too, but reads
    // the counter, which has stopped at different values. r20 feeds the phi of the counter and is
    // not listed either.
    EXPECT_THAT(GetUniformValues(makeText(kBranches[0], kLoop)), ElementsAre(25));
    EXPECT_THAT(
        GetUniformValues(makeText(kBranches[1], kLoop)), ElementsAre(20, 21, 22, 23, 24, 25, 30));
}

// A phi does not tell which way a channel came.
TEST(UniformAnalysis, KnowsWhatMeetsBehindABranch) {
    // Returns the mark that the analysis leaves on the phi r23 at the loop head. f30 differs
    // between channels in both uses, so only the condition of endloop, f31, decides the outcome.
    const auto getMarked = [](std::string_view condition) {
        lir_text::CKernel kernel(std::string(condition) + R"(
            r20 = MOV_I 3
            r21 = MOV_I 4
            r22 = MOV_I 5
            loop
                r23 = phi r20, r24
                r24 = IADD r23, 1
                continue f30
                USEREG r22
            endloop f31)");
        kernel.EnterSSAForm();
        EXPECT_EQ(FindUniformValues(kernel), kSuccess);
        return kernel.GetSSAMappingTable().GetInstruction(23)->passState.uniformMark;
    };
    // Channels that continue and those that pass USEREG meet again at the end of the loop. If f31
    // is the same for all, they go round together and the phi keeps its mark. If f31 differs, some
    // leave earlier than others and the mark must be gone.
    EXPECT_EQ(getMarked("f30 = FCMP_lt r1, r2 \n f31 = FCMP_lt r1[0], 1.0"), 1u);
    EXPECT_EQ(getMarked("f30 = FCMP_lt r1, r2 \n f31 = FCMP_lt r1, 1.0"), 0u);
}

// Each register takes over what the next one had in the pass before.
TEST(UniformAnalysis, EndsHoweverLongAValueTravels) {
    // The text reads r100 = phi r20, r101 and so on up to r139 = phi r20, r1. Only r1 differs
    // between channels, so this news starts at r139 and has to travel back through 40 phis before
    // it reaches r100.
    constexpr uint32_t kLength = 40;
    std::string text = "r20 = MOV_I 3\nloop\n";
    for (uint32_t i = 0; i < kLength; ++i) {
        // The last turn, i = 39, takes r1 in place of a following phi.
        text += "r" + std::to_string(100 + i) + " = phi r20, r" +
                std::to_string(i + 1 < kLength ? 101 + i : 1) + "\n";
    }
    text += "endloop f4\nr21 = MOV_I 1";
    // Ending too early would leave some of the phis in this list. r21 belongs there, as it stands
    // behind the loop.
    EXPECT_THAT(GetUniformValues(text), ElementsAre(21));
}

// ---- Computing them once

void Check(uint32_t width, const std::vector<SRewrite>& rewrites) {
    // Scalarisation reads what the analysis has left on the instructions, so it runs only if the
    // analysis succeeded.
    const CRewriteChecker checker({.simdWidth = width}, [](const lir_text::CKernel& kernel) {
        const uint32_t result = FindUniformValues(kernel);
        return Succeeded(result) ? ScalarizeUniformValues(kernel.GetGraph()) : result;
    });
    checker.Check(rewrites);
}

// Eight channels instead of 16 are enough, as readers take element 0. They are written with
// _nomask, because element 0 must hold the value even when its channel is switched off. r24 stays
// wide as r2 differs, and r22 stays wide for SAMPLE, which needs a value in every channel. In the
// last case the halves of r20 hold 3 and 4, so r20[0] would give the upper channels 3 instead of
// 4.
TEST(UniformScalarisation, ComputesOneElementForAll) {
    Check(16, {
                  {"a chain", R"(
                r20 = MOV_I 3
                r22 = IADD r20, 4
                r24 = IADD r22, r2)",
                      R"(
                r20 = MOV_I_w8_nomask 3
                r22 = IADD_w8_nomask r20[0], 4
                r24 = IADD r22[0], r2)"},
                  {"for a message, which needs them all", R"(
                r20 = MOV_I 3
                r22 = IADD r20, 4
                r24, r40 = SAMPLE r22, r2, r0)",
                      R"(
                r20 = MOV_I_w8_nomask 3
                r22 = IADD r20[0], 4
                r24, r40 = SAMPLE r22, r2, r0)"},
                  {"for a marker", R"(
                r20 = MOV_I 3
                USEREG r20)"},
                  {"one half alone", R"(
                r20 = MOV_I 3
                r22 = IADD_w8_q1 r21, r3)"},
                  {"from different ones", R"(
                r20 = MOV_I_w8 3
                r21 = MOV_I_w8_q1 4
                r22 = IADD r20, r2)"},
              });
    // Eight channels are already the narrow width, so the instruction gets _nomask but no _w8.
    Check(8, {{"eight channels", R"(
                r20 = MOV_I 3
                r21 = IADD r20, r1)",
                 R"(
                r20 = MOV_I_nomask 3
                r21 = IADD r20[0], r1)"}});
}

// At 16 channels a counter fills two registers and has a phi for each half. Once r24 is computed
// in eight channels, r25 has no writer any more, so the upper phi r23 must go with it.
TEST(UniformScalarisation, DropsTheUpperHalvesOfCounters) {
    const SRewrite counter = {"a counter", R"(
        r20 = MOV_I 0
        loop
            (r5) r22 = phi r20, r24
            (r6) r23 = phi r21, r25
            r24 = IADD r22, 1
            f26 = ICMP_lt r24, 9
            r28 = IADD r24, r2
            USEREG r28
        endloop f26)",
        R"(
        r20 = MOV_I_w8_nomask 0
        loop
            (r5) r22 = phi r20, r24
            r24 = IADD_w8_nomask r22[0], 1
            f26 = ICMP_lt r24[0], 9
            r28 = IADD r24[0], r2
            USEREG r28
        endloop f26)"};
    // Here the upper phi starts from r31, the upper half of r30. The lower channels count from 0
    // and the upper ones from 1, so element 0 cannot speak for all and nothing may change.
    const SRewrite mixed = {"halves of different counters", R"(
        r20 = MOV_I 0
        r30 = MOV_I 1
        loop
            (r5) r22 = phi r20, r24
            (r6) r23 = phi r31, r25
            r24 = IADD r22, 1
            f26 = ICMP_lt r24, 9
            USEREG r1
        endloop f26)"};
    Check(16, {counter, mixed});
}

} // namespace
} // namespace Dovr3D
