/*
 * Checks the unrolling of loops whose passes can be counted beforehand, and the removal of
 * brackets around loops that run once. Most cases compare whole texts; the limits are checked by
 * counting copies of the body instead. Texts without a counterpart hold loops that must stay as
 * they are.
 */
#include "dovr3d/compiler/kernels/il_passes/loops/loop_unrolling.h"
#include "dovr3d/compiler/kernels/il_passes/loops/single_pass_loops.h"
#include "pass_test.h"

namespace Dovr3D {
namespace {

CPass Unroll(uint32_t limit = 256, uint32_t budget = 32768, uint32_t factor = 1) {
    // The settings are captured by value, so the pass can outlive this call.
    return [=](CShader& shader) { return UnrollLoops(shader, {limit, budget, factor}); };
}

size_t CountLines(const std::string& text, std::string_view beginning) {
    size_t count = 0;
    for (size_t place = 0; (place = text.find(beginning, place)) != text.npos; ++place)
        count += !place || text[place - 1] == '\n';
    return count;
}

TEST(LoopUnrolling, WritesOutRepeatsWithTheirIndices) {
    // The first counter takes 4 and 6, so cb0[5] and cb0[7] are read, and the last iadd leaves it
    // at 8, as the loop would. With 5 to 5 no pass runs, but the counter still gets its start. The
    // loops that stay have an exit, a continue or a call inside, or write their own counter.
    ExpectRewrites(
        Unroll(), {{"rep r0.y, 4, 8, 2 | mov r1, cb0[r0.y + 1] | endrep",
                       "mov r0.y, 4 | mov r1, cb0[5] | iadd r0.y, r0.y, 2 | mov r1, cb0[7] | iadd "
                       "r0.y, r0.y, 2"},
                      {"rep r0.x, 5, 5, 1 | mov r1, v0 | endrep", "mov r0.x, 5"},
                      {"rep r0.x, 3, 4, 1 | mov r2.x, r0.x | iadd r2.y, r0.x, 2 | add r1, "
                       "cb0[r2.x], cb0[r2.y] | endrep",
                          "mov r0.x, 3 | mov r2.x, r0.x | iadd r2.y, r0.x, 2 | add r1, cb0[3], "
                          "cb0[5] | iadd r0.x, r0.x, 1"},
                      {"rep r0.x, 0, c0.x, 1 | mov r1, v0 | break | endrep"},
                      {"rep r0.x, 0, 3, 1 | iadd r0.x, r0.x, 1 | endrep"},
                      {"rep r0.x, 0, 3, 1 | breakp_nz r1.x | endrep"},
                      {"rep r0.x, 0, 3, 1 | switch r1.x | case 0 | continue | endswitch | endrep"},
                      {"rep r0.x, 0, 3, 1 | call l1 | endrep | ret | label l1 | ret"}});
}

TEST(LoopUnrolling, KnowsTheOpenLoopByItsTest) {
    // The counter is 4, 6 and then 8, where the test holds: two bodies are written out but three
    // tests, since r1.x may be read later. The last two loops stay because a move stands between
    // start and loop, or because the step depends on a branch.
    ExpectRewrites(Unroll(), {{"mov r0.x, 4 | loop | isetp_ge r1.x, r0.x, 7 | breakp_nz r1.x | mov "
                               "r2, cb0[r0.x] | iadd r0.x, r0.x, 2"
                               " | mov r3, cb0[r0.x] | endloop",
                                  "mov r0.x, 4 | isetp_ge r1.x, r0.x, 7 | mov r2, cb0[4] | iadd "
                                  "r0.x, r0.x, 2 | mov r3, cb0[6]"
                                  " | isetp_ge r1.x, r0.x, 7 | mov r2, cb0[6] | iadd r0.x, r0.x, 2 "
                                  "| mov r3, cb0[8] | isetp_ge r1.x, r0.x, 7"},
                                 {"mov r0.x, 0.0 | loop | setp_lt r1.x, 0.0, r0.x | breakp_nz r1.x "
                                  "| add r0.x, r0.x, 1.0 | endloop",
                                     "mov r0.x, 0.0 | setp_lt r1.x, 0.0, r0.x | add r0.x, r0.x, "
                                     "1.0 | setp_lt r1.x, 0.0, r0.x"},
                                 {"mov r0.x, 0 | loop | isetp_lt r1.x, r0.x, 3 | breakp_nz r1.x | "
                                  "iadd r0.x, r0.x, 1 | endloop"},
                                 {"mov r0.x, 0 | mov r5, v0 | loop | isetp_ge r1.x, r0.x, 3 | "
                                  "breakp_nz r1.x | iadd r0.x, r0.x, 1 | endloop"},
                                 {"mov r0.x, 0 | loop | isetp_ge r1.x, r0.x, 3 | breakp_nz r1.x | "
                                  "if_nz v0.x | iadd r0.x, r0.x, 1 | endif | endloop"}});
}

TEST(LoopUnrolling, StaysWithinItsLimits) {
    const auto countCopies = [](const std::string& text, const CPass& pass) {
        CPassTrial trial(text);
        EXPECT_EQ(trial.Run(pass), kSuccess);
        return CountLines(trial.Print(), "max");
    };
    // The body holds one max, so the number of lines beginning with it is the number of copies.
    const std::string body = ", 1 | max r1, r1, v0 | endrep";
    EXPECT_EQ(countCopies("rep r0.x, 0, 129" + body, Unroll()), 129u);
    EXPECT_EQ(countCopies("rep r0.x, 0, 130" + body, Unroll()), 1u);
    // A body that indexes constants with its counter may be written out more often than the 129
    // times allowed above.
    EXPECT_EQ(countCopies("rep r0.x, 0, 257, 1 | max r1, r1, cb0[r0.x] | endrep", Unroll()), 257u);
    EXPECT_EQ(countCopies("rep r0.x, 0, 100" + body, Unroll(256, 200 * 12)), 1u);
    // The bound in c0.x is unknown here, so the loop is not written out in full; a factor of 3
    // leaves four copies.
    EXPECT_EQ(countCopies("rep r0.x, 0, c0.x" + body, Unroll(256, 32768, 3)), 4u);
    // An open loop is looked at again once the one in it has gone.
    EXPECT_EQ(countCopies(
                  "mov r2.x, 0 | loop | isetp_ge r3.x, r2.x, 3 | breakp_nz r3.x | rep r0.x, 0, 2" +
                      body + " | iadd r2.x, r2.x, 1 | endloop",
                  Unroll()),
        6u);
}

TEST(LoopsThatRunOnce, LoseTheirBrackets) {
    // Both passes must treat these loops alike. What follows an unconditional break goes with the
    // brackets, even a whole inner loop. A loop stays when a conditional jump can leave or repeat
    // it, or when the break belongs to a switch inside it.
    for (const CPass& pass : {Unroll(), CPass(RemoveSinglePassLoops)}) {
        ExpectRewrites(pass,
            {{"loop | mov r0, v0 | break | mov r1, v0 | loop | break | endloop | endloop | mov r2, "
              "v0",
                 "mov r0, v0 | mov r2, v0"},
                {"loop | loop | mov r0, v0 | break | endloop | break | endloop", "mov r0, v0"},
                {"loop | breakc_lt v0.x, v1.x | break | endloop"},
                {"loop | continuec_nz v0.x | break | endloop"},
                {"loop | if_nz v0.x | break | endif | endloop"},
                {"loop | switch v0.x | default | break | endswitch | endloop"}});
    }
}

} // namespace
} // namespace Dovr3D
