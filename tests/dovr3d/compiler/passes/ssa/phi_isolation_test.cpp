// Copies around phis, in front of and behind the instructions that steer channels.
#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/graph/test_graph.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"

namespace Dovr3D {
namespace {

class CIsolated {
public:
    explicit CIsolated(std::string_view text, const lir_text::SSetup& setup = {})
        : kernel(text, setup) {
        const CPassOrder passes(kernel, setup.simdWidth);
        EXPECT_EQ(passes.Prepare(), kSuccess);
        EXPECT_EQ(passes.EnterSSA(), kSuccess);
        EXPECT_EQ(passes.Isolate(), kSuccess);
    }

    const lir_text::CKernel kernel;
};

// Channels that continue skip what stands in front of the labels in the last block, so the copies
// for the loop's phis go to the blocks before it.
TEST(PhiIsolation, ReachesChannelsThatContinueTheLoop) {
    EXPECT_EQ(CIsolated(R"(
        r20 = IADD r1, 1
        loop
            r21 = IADD r20, 3
            f30 = UCMP_lt r20, r2
            r20 = COPYREG r21
            continue f30
            r20 = IADD r21, r21
            break f30
        endloop
        USEREG r20
    )")
                  .kernel.Print(),
        R"(r31 = IADD r1, 1
r38 = COPYREG r31
loop
  (r20) r37 = phi r38, r39
  r32 = COPYREG r37
  r33 = IADD r32, 3
  f34 = UCMP_lt r32, r2
  r41 = COPYREG r33
  r43 = COPYREG r33
  continue f34
  r35 = IADD r33, r33
  r40 = COPYREG r35
  r42 = COPYREG r35
  break f34
  r39 = phi r42, r43
  (r20) r36 = phi r40, r41
endloop
USEREG r35
)");
}

// The channels of both parts meet behind the endif. What they need there, and what the outer
// conditional brings together next, is copied in a block in between.
TEST(PhiIsolation, CopiesBehindTheEndOfAConditional) {
    const CIsolated isolated(R"(
        r20 = IADD r1, 1
        f30 = UCMP_lt r1, r2
        if f30
            if f30
                r20 = IADD r2, 1
            endif
        endif
        USEREG r20
    )");
    EXPECT_EQ(isolated.kernel.PrintBlocks(), R"(0 -> 1 4
    r31 = IADD r1, 1
    f32 = UCMP_lt r1, r2
    r41 = COPYREG r31
    if f32
1 (if 1) -> 2 3
    r38 = COPYREG r31
    if f32
2 (if 2) -> 3
    r33 = IADD r2, 1
    r37 = COPYREG r33
3 (if 2) -> 6
    (r20) r36 = phi r37, r38
    endif
6 (if 2) -> 4
    r34 = COPYREG r36
    r40 = COPYREG r34
4 (if 1) -> 5
    (r20) r39 = phi r40, r41
    endif
5
    r35 = COPYREG r39
    USEREG r35
)");
    // What waits behind both conditionals counts for the new block, too.
    ASSERT_EQ(CPassOrder(isolated.kernel).Refresh({.collectsSiblings = true}), kSuccess);
    EXPECT_TRUE(isolated.kernel.GetBlock(4).live.siblings.IsSet(41));
}

TEST(PhiIsolation, LeavesTheFlagOfDiscardsAlone) {
    EXPECT_EQ(CIsolated(R"(
        f30 = UCMP_lt r1, r2
        f31 = UCMP_lt r2, r3
        if f31
            f30 = DISCARD_UCMP_lt f30, r1, r2
        endif
        (f30) r20 = IADD r1, r2 | r2
        USEREG r20
    )")
                  .kernel.Print(),
        R"(r32 = init
f33 = UCMP_lt r1, r2
f34 = UCMP_lt r2, r3
if f34
  f36, r35 = DISCARD_UCMP_lt r33, r1, r2
  (r30) f37 = phi f36, f33
endif
(f37) r38 = IADD r1, r2 | r2
USEREG r38
)");
}

TEST(PhiIsolation, CopiesTheChannelsThatARegisterHolds) {
    EXPECT_EQ(CIsolated(R"(
        r20 = IADD r1, 1
        f30 = UCMP_lt r1, r2
        if f30
            r20 = IADD r1, 2
            f30 = UCMP_lt r1, r3
        endif
        (f30) r20 = IADD r1, 5 | r20
        USEREG r20
    )",
                  {.simdWidth = 16})
                  .kernel.Print(),
        R"(r31 = IADD r1, 1
f33 = UCMP_lt r1, r2
r48 = COPYREG_w8 r31
r49 = COPYREG_w8_q1 r32
f50 = COPYFLAG f33
if f33
  r34 = IADD r1, 2
  f36 = UCMP_lt r1, r3
  r45 = COPYREG_w8 r34
  r46 = COPYREG_w8_q1 r35
  f47 = COPYFLAG f36
  (r20) r42 = phi r45, r48
  (r21) r43 = phi_q1 r46, r49
  (r30) f44 = phi f47, f50
endif
r37 = COPYREG_w8 r42
r38 = COPYREG_w8_q1 r43
f39 = COPYFLAG f44
(f39) r40 = IADD r1, 5 | r37
USEREG r40
)");
}

// Where channels continue, the copies are made anew for each way round the loop. What a phi or the
// payload holds then still has its upper half in its second register.
TEST(PhiIsolation, KnowsTheHalvesOfWhatGoesRoundALoop) {
    const CIsolated isolated(R"(
        r20 = COPYREG r4
        loop
            loop
                continue f41
                r20 = COPYREG r6
            endloop f41
            continue f42
            f42 = UCMP_lt r20, 3
        endloop f42
        USEREG r20
    )",
        {.simdWidth = 16});
    const std::string text = isolated.kernel.Print();
    const auto count = [&](std::string_view part) {
        uint32_t found = 0;
        for (size_t place = 0; (place = text.find(part, place)) != std::string::npos; ++place)
            ++found;
        return found;
    };
    EXPECT_GT(count("= COPYREG_w8 "), 8u) << text;
    EXPECT_EQ(count("= COPYREG_w8 "), count("= COPYREG_w8_q1 ")) << text;
}

} // namespace
} // namespace Dovr3D
