// The passes that choose which state of a partly written vector an instruction reads.
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/reader_redirection.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"
#include "dovr3d/compiler/passes/simplify/tied_source_bypass.h"

namespace Dovr3D {
namespace {

constexpr lir_text::SSetup kVectors = {.isChannelParallel = true};

// A partial write passes the other components on from its old value. A reader that needs none of
// the written ones can therefore read the older register, and the write may then go if nobody else
// needs it.
TEST(TiedSourceBypass, ReadersPassWritesOfOtherComponents) {
    const CRewriteChecker checker(kVectors, [](const lir_text::CKernel& kernel) {
        bool changed = false;
        return BypassTiedSources(kernel.GetGraph(), changed);
    });
    // In the chain, w was written by none of the three and leads back to r1. Reading x and y
    // passes the write of z but stops at r21, which wrote y. A source moves as a whole, so .xyyy
    // stays at r20 although its y comes from r1. Dot products count as reading all components,
    // even FDP2.
    checker.Check({
        {"a component that was kept", R"(
            r20.x = FADD r2, r3 | r1.yzw
            r21.x = FMOV r20.yyyy | r4.yzw)",
            "r21.x = FMOV r1.yyyy | r4.yzw"},
        {"past a chain", R"(
            r20.x = FADD r2, r3 | r1.yzw
            r21.y = FADD r2, r3 | r20.xzw
            r22.z = FADD r2, r3 | r21.xyw
            r23 = FMOV r22.wwww
            r24 = FMOV r22.xyyy)",
            R"(
            r20.x = FADD r2, r3 | r1.yzw
            r21.y = FADD r2, r3 | r20.xzw
            r23 = FMOV r1.wwww
            r24 = FMOV r21.xyyy)"},
        {"an old value", R"(
            r20.x = FADD r2, r3 | r1.yzw
            r21.x = FMUL r2, r3 | r20.yzw)",
            "r21.x = FMUL r2, r3 | r1.yzw"},
        {"an old value that was changed", R"(
            r20.w = FADD r2, r3 | r1.xyz
            r21.x = FMUL r2, r3 | r20.yzw)"},
        {"the written component", R"(
            r20.x = FADD r2, r3 | r1.yzw
            r21 = FMOV r20.xyyy)"},
        {"written in some channels", R"(
            (f30) r20.x = FADD r2, r3 | r1
            r21 = FMOV r20.yyyy)"},
        {"dot products read all components", R"(
            r20.x = FADD r2, r3 | r1.yzw
            r21.y = FDP2 r20, r2 | r4.xzw)"},
    });
}

// This goes the other way: once a partial write has run, readers of the old vector take kept
// components from the new one. In the first case nothing after the write reads r20 any more, so
// the old and new vector need not exist side by side.
TEST(ReaderRedirection, LaterReadersReadTheResult) {
    const CRewriteChecker checker(kVectors, [](const lir_text::CKernel& kernel) {
        // The kernel is new for the pass, so the dominators and the block of each instruction are
        // filled in first, as the redirection works across blocks.
        EXPECT_EQ(ComputeDominators(kernel.GetGraph()), kSuccess);
        for (CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions())
                instruction->passState.block = block;
        }
        CRegisterSet written;
        return RedirectReadersAfterPartialWrite(kernel.GetGraph(), written);
    });
    // Each source is decided by itself: x was overwritten and stays with r20, while y moves to
    // r21. If a reader wants a component the write did not keep, the old value is widened, here
    // from yz to yzw. Readers move only where the write has surely run before them, so the else
    // branch and the code after endif keep r20. FMOV_nomask also runs in channels where the write
    // was masked out and r21 holds nothing useful.
    checker.Check({
        {"a component that was kept", R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22 = FADD r20.yyyy, r20.zzzz
            r23 = FMOV r21)",
            R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22 = FADD r21.yyyy, r21.zzzz
            r23 = FMOV r21)"},
        {"one that was written", R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22 = FADD r20.xxxx, r20.yyyy
            r23 = FMOV r21)",
            R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22 = FADD r20.xxxx, r21.yyyy
            r23 = FMOV r21)"},
        {"a component that nobody needed", R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yz
            r22 = FMOV r20.wwww
            r23 = FMOV r21.xyzz)",
            R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22 = FMOV r21.wwww
            r23 = FMOV r21.xyzz)"},
        {"an earlier reader", R"(
            r20 = FMOV r1
            r22 = FADD r20.yyyy, r3
            r21.x = FADD r2, r3 | r20.yzw
            r23 = FMOV r21)"},
        {"old values", R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22.z = FMUL r2, r3 | r20.xyw
            r23.x = FMUL r2, r3 | r20.yzw
            r24 = FMOV r21)",
            R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22.z = FMUL r2, r3 | r20.xyw
            r23.x = FMUL r2, r3 | r21.yzw
            r24 = FMOV r21)"},
        {"a part of the way", R"(
            r20 = FMOV r1
            if f30.x
                r21.x = FADD r2, r3 | r20.yzw
                r22 = FMOV r20.yyyy
            else
                r23 = FMOV r20.yyyy
            endif
            r24 = FMOV r20.yyyy)",
            R"(
            r20 = FMOV r1
            if f30.x
                r21.x = FADD r2, r3 | r20.yzw
                r22 = FMOV r21.yyyy
            else
                r23 = FMOV r20.yyyy
            endif
            r24 = FMOV r20.yyyy)"},
        {"a reader that also runs where nothing was written", R"(
            r20 = FMOV r1
            r21.x = FADD r2, r3 | r20.yzw
            r22 = FMOV_nomask r20.yyyy
            r23 = FMOV r21)"},
    });
}

} // namespace
} // namespace Dovr3D
