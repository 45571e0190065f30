/*
 * Checks what liveness finds out per channel and what is done with it. CPassOrder runs the passes
 * on a kernel made from text, and the tests then compare the printed kernel or read the live sets
 * of its blocks. The first tests let masks shrink to the channels that are read, the next ones
 * enter SSA form and look at the sources of phis, and the last one asks what is alive in sibling
 * parts, which needs dominance first.
 */
#include "dovr3d/compiler/passes/liveness/component_liveness.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

std::vector<uint32_t> List(const CVorn4LIRBasicBlock::CLiveSet& set) {
    std::vector<uint32_t> registers;
    for (const uint32_t reg : set)
        registers.push_back(reg);
    return registers;
}

// What is left of a vector kernel when only what is needed stays.
std::string Narrow(std::string_view text) {
    // Channel-parallel kernels hold vectors, so their operands have masks and swizzles that can be
    // narrowed.
    const lir_text::CKernel kernel(text, {.isChannelParallel = true});
    EXPECT_EQ(CPassOrder(kernel).Refresh({.narrowsMasks = true}), kSuccess);
    return kernel.Print();
}

// Needs are followed upwards. Of r24, x and w are read: x is written, w comes from r20.w, and y
// and z go. FDP3 takes xyz of r21, which in turn takes yzw and xyz of r20, so r20 stays whole.
// Nothing reads r23, so it disappears.
TEST(ComponentLiveness, NarrowsMasksToWhatIsRead) {
    EXPECT_EQ(Narrow(R"(
        r20 = IADD r1, r2
        r21 = IADD r20.yzwx, r20
        r22 = FDP3 r20, r21
        r23 = IADD r20, r21
        r24.xy = IADD r21, r2 | r20.zw
        USEREG r24.x
        USEREG r24.w
        USEREG r22.x
    )"),
        R"(r20 = IADD r1, r2
r21.xyz = IADD r20.yzwx, r20
r22.x = FDP3 r20, r21
r24.x = IADD r21, r2 | r20.w
USEREG r24.xxxx
USEREG r24.wwww
USEREG r22.xxxx
)");
}

// The write itself is dead, but what it passes on is not.
TEST(ComponentLiveness, TurnsEmptyWritesIntoCopies) {
    // Of r22 only w is read, which the write to x merely passes on, so it becomes a copy of r21
    // and the compare for f30 goes. That copy has no mask and reads r21 whole, which keeps r21.xy
    // and r20.zw. Of f32 only y is tested, by the write to r23.y, so f31 shrinks to y.
    EXPECT_EQ(Narrow(R"(
        r20 = IADD r1, r2
        r21.xy = IADD r1, r2 | r20.zw
        f30 = UCMP_lt r1, r2
        (f30) r22.x = IADD r1, r2 | r21
        f31 = UCMP_lt r1, r2
        f32.x = UCMP_lt r1, r3 | f31.yzw
        USEREG r22.w
        (f32) r23.y = IADD r1, r2 | r21
        USEREG r23.y
    )"),
        R"(r20.zw = IADD r1, r2
r21.xy = IADD r1, r2 | r20.zw
r22 = COPYREG r21
f31.y = UCMP_lt r1, r2
f32 = COPYFLAG f31
USEREG r22.wwww
(f32) r23.y = IADD r1, r2 | r21
USEREG r23.yyyy
)");
}

// A sample that was asked for twice: the first split has left the parts where they were.
TEST(ComponentLiveness, KeepsAnAnswerWholeForASecondSplit) {
    // Written exactly as the kernel prints it, because the result is compared with this text
    // itself.
    constexpr std::string_view kText = R"(r30-r37, r40-r44 = SAMPLE r20, r22, r0
r30, r32, r34, r36 = CHANNELSPLITREG r30-r37
r30, r32, r34, r36 = CHANNELSPLITREG r30-r37
USEREG r30
USEREG r34
USEREG r36
)";
    const lir_text::CKernel kernel(kText, {.simdWidth = 16});
    // Permits the splits to leave out parts that nobody reads. Here r32 is such a part, yet the
    // second split still reads r30-r37, so the first one must not give it up.
    for (CVorn4LIRInstruction* instruction : kernel.GetBlock(0).GetInstructions()) {
        if (instruction->IsSplit())
            static_cast<CVorn4CommonSplitInstruction*>(instruction)->SetDropsUnusedParts(true);
    }
    EXPECT_EQ(CPassOrder(kernel).Refresh({.narrowsMasks = true}), kSuccess);
    EXPECT_EQ(kernel.Print(), kText);
}

// Before the end of the loop has been seen, only r20.z seems to be needed: the flag must stay.
TEST(ComponentLiveness, WaitsForLoopsBeforeItDropsAFlag) {
    // Going upwards from r20.z, the write to xy looks dead. The way back from the endloop then
    // shows that the next pass reads r20.x at the top and r20.xy in the addition, so the write
    // keeps its mask and f30 its reader.
    EXPECT_EQ(Narrow(R"(
        f30 = UCMP_lt r1, r2
        r20 = IADD r1, r2
        loop
            USEREG r20.x
            (f30) r20.xy = IADD r1, r20 | r20
            USEREG r20.z
        endloop f31
    )"),
        R"(f30 = UCMP_lt r1, r2
r20 = IADD r1, r2
loop
  USEREG r20.xxxx
  (f30) r20.xy = IADD r1, r20 | r20
  USEREG r20.zzzz
endloop f31
)");
}

// The order is fixed: prepare, enter SSA form, then refresh. A failed ASSERT leaves only this
// function, so callers wrap it in ASSERT_NO_FATAL_FAILURE to stop as well.
void RefreshInSSA(const lir_text::CKernel& kernel) {
    const CPassOrder passes(kernel);
    ASSERT_EQ(passes.Prepare(), kSuccess);
    ASSERT_EQ(passes.EnterSSA(), kSuccess);
    ASSERT_EQ(passes.Refresh(), kSuccess);
}

// Each source of a phi is alive on its own way alone, unless the block reads it besides.
TEST(ComponentLiveness, KeepsTheSourcesOfPhisApart) {
    const lir_text::CKernel kernel(R"(
        f30 = UCMP_lt r1, r2
        r20 = IADD r1, 1
        r21 = COPYREG r20
        if f30
            r20 = IADD r2, 1
            r22 = IADD r2, 2
        else
            r22 = IADD r3, 2
        endif
        r23 = IADD r20, r21
        USEREG r23
        USEREG r22
    )");
    ASSERT_NO_FATAL_FAILURE(RefreshInSSA(kernel));
    EXPECT_EQ(kernel.Print(), R"(f31 = UCMP_lt r1, r2
r32 = IADD r1, 1
if f31
  r33 = IADD r2, 1
  r34 = IADD r2, 2
else
  (r20) r35 = phi r32, r33
  r36 = IADD r3, 2
  (r20) r37 = phi r35, r33
  (r22) r38 = phi r36, r34
endif
r39 = IADD r37, r32
USEREG r39
USEREG r38
)");
    // r33 and r34 leave block 1 for the phis, r3 is read in the else part, and r32 is read behind
    // the endif in place of the copy r21. At the end of block 2, r33 and r34 are gone: the phis
    // behind the endif take them from block 1, and r35 and r36 from here.
    EXPECT_THAT(List(kernel.GetBlock(1).live.out), ElementsAre(3, 32, 33, 34));
    EXPECT_THAT(List(kernel.GetBlock(2).live.out), ElementsAre(32, 35, 36));
}

TEST(ComponentLiveness, KeepsTheFlagsOfPhisApart) {
    const lir_text::CKernel kernel(R"(
        f30 = UCMP_lt r1, r2
        f31 = UCMP_lt r1, r3
        if f30
            f31 = UCMP_lt r2, r3
        else
            r20 = IADD r1, 1
            USEREG r20
        endif
        if f31
            USEREG r1
        endif
    )");
    ASSERT_NO_FATAL_FAILURE(RefreshInSSA(kernel));
    EXPECT_EQ(kernel.Print(), R"(f32 = UCMP_lt r1, r2
f33 = UCMP_lt r1, r3
if f32
  f34 = UCMP_lt r2, r3
else
  (r31) f35 = phi f33, f34
  r36 = IADD r1, 1
  USEREG r36
  (r31) f37 = phi f35, f34
endif
if f37
  USEREG r1
endif
)");
    // f32 is used up by the if that ends block 0, so f33 alone goes on, to the phi in the else
    // part. That block in turn hands on f35 and not f34, which reaches the last phi straight from
    // block 1.
    EXPECT_THAT(List(kernel.GetBlock(0).live.flagsOut), ElementsAre(33));
    EXPECT_THAT(List(kernel.GetBlock(1).live.flagsOut), ElementsAre(34));
    EXPECT_THAT(List(kernel.GetBlock(2).live.flagsOut), ElementsAre(35));
}

TEST(ComponentLiveness, CollectsWhatIsAliveInTheOtherParts) {
    const lir_text::CKernel kernel(R"(
        if f30
            r20 = IADD r1, 1
        else
            r20 = IADD r2, 1
        endif
        USEREG r20
    )",
        {.flags = {.analyses = SKernelCompileFlags::kDominatorSiblings}});
    const CPassOrder passes(kernel);
    // Collecting siblings relies on dominance, so this comes before the refresh.
    ASSERT_EQ(passes.ComputeDominance(), kSuccess);
    ASSERT_EQ(passes.Refresh({.collectsSiblings = true}), kSuccess);
    // The then part is told of r2, which the else part reads, and the other way round of r1. Both
    // write r20 for the use behind the endif, so it is in both sets.
    EXPECT_THAT(List(kernel.GetBlock(1).live.siblings), ElementsAre(2, 20));
    EXPECT_THAT(List(kernel.GetBlock(2).live.siblings), ElementsAre(1, 20));
}

} // namespace
} // namespace Dovr3D
