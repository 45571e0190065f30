// Random code computes the same before and after each pass, and after all of them.
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <memory>
#include <sstream>

#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/copy_widening.h"
#include "dovr3d/compiler/passes/simplify/double_precision_folding.h"
#include "dovr3d/compiler/passes/simplify/move_propagation.h"
#include "dovr3d/compiler/passes/simplify/peephole.h"
#include "dovr3d/compiler/passes/simplify/random_code.h"
#include "dovr3d/compiler/passes/simplify/reader_redirection.h"
#include "dovr3d/compiler/passes/simplify/replicate_folding.h"
#include "dovr3d/compiler/passes/simplify/saturating_moves.h"
#include "dovr3d/compiler/passes/simplify/ssa_run.h"
#include "dovr3d/compiler/passes/simplify/tied_source_bypass.h"
#include "simulator/system/host.h"

namespace Dovr3D {
namespace {

using CKernel = lir_text::CKernel;

// One step of the table below. The name goes into failure messages, and the common signature lets
// passes with different parameters run in one loop.
struct SPass {
    const char* name;
    // Returns a status code, with kSuccess for a pass that went through. The kernel is const, yet
    // the graph it hands out is rewritten in place.
    uint32_t (*run)(const CKernel& kernel, const lir_text::SSetup& setup);
};

// Comes with its own preparation: each instruction is told its block and the dominators are
// computed, on the graph as the passes before it left it. If the dominators can't be computed,
// their status is returned and no reader is redirected.
uint32_t RedirectReaders(const CKernel& kernel, const lir_text::SSetup&) {
    for (CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
        for (CVorn4LIRInstruction* instruction : block->GetInstructions())
            instruction->passState.block = block;
    }
    CRegisterSet written;
    const uint32_t result = ComputeDominators(kernel.GetGraph());
    return Succeeded(result) ? RedirectReadersAfterPartialWrite(kernel.GetGraph(), written)
                             : result;
}

// In the order of the compile driver.
constexpr SPass kPasses[] = {
    {"BypassTiedSources",
        [](const CKernel& kernel, const lir_text::SSetup&) {
            bool changed;
            return BypassTiedSources(kernel.GetGraph(), changed);
        }},
    {"PropagateMoves",
        [](const CKernel& kernel, const lir_text::SSetup& setup) {
            bool changed;
            return PropagateMoves(
                kernel.GetGraph(), kernel.GetSymbols(), setup.isChannelParallel, changed);
        }},
    {"FoldDoublePrecisionSplitJoins",
        [](const CKernel& kernel, const lir_text::SSetup&) {
            return FoldDoublePrecisionSplitJoins(kernel.GetGraph());
        }},
    {"CombineInstructions",
        [](const CKernel& kernel, const lir_text::SSetup&) {
            bool changed;
            return CombineInstructions(
                kernel.GetGraph(), kernel.GetSymbols(), {.fusesMultiplyAdd = true}, changed);
        }},
    {"WidenCopies",
        [](const CKernel& kernel, const lir_text::SSetup& setup) {
            return WidenCopies(kernel.GetFunctions().GetFunctions(), ECopyWidening::All,
                kernel.GetRegisterCount(), setup.simdWidth);
        }},
    {"FoldMoveModifiers",
        [](const CKernel& kernel, const lir_text::SSetup&) {
            return FoldMoveModifiers(kernel.GetGraph());
        }},
    {"FoldReplicates",
        [](const CKernel& kernel, const lir_text::SSetup&) {
            return FoldReplicates(kernel.GetGraph(), false);
        }},
    {"RedirectReadersAfterPartialWrite", RedirectReaders},
};

using CShown = std::vector<std::vector<uint32_t>>;

// Each run parses the lines anew, because passes change the graph in place and a used kernel can't
// be the starting point of another run. The phis are moved before the SSA form is entered.
std::unique_ptr<CKernel> MakeKernel(const CLines& lines, const lir_text::SSetup& setup) {
    auto kernel = std::make_unique<CKernel>(Join(lines), setup);
    MovePhisToTheirBlocks(*kernel);
    kernel->EnterSSAForm();
    return kernel;
}

// With an empty list of passes this gives the reference values, otherwise the values of the
// rewritten code.
CShown RunCode(const CLines& lines, const lir_text::SSetup& setup, std::span<const SPass> passes,
    std::string* changed = nullptr) {
    const auto kernel = MakeKernel(lines, setup);
    for (const SPass& pass : passes) {
        // A bad status becomes an exception, so callers treat a failing pass like code that can't
        // be run.
        if (pass.run(*kernel, setup) != kSuccess)
            throw std::runtime_error(std::string(pass.name) + " fails");
    }
    // Printed before the run, so that Explain can show the rewritten code even if running it
    // throws. When a pass fails, the string is left as it was.
    if (changed)
        *changed = kernel->Print();
    return RunInSSAForm(*kernel, setup);
}

// A power is not the exponential of a logarithm to the last bit.
bool AreClose(uint32_t a, uint32_t b) {
    const float x = std::bit_cast<float>(a), y = std::bit_cast<float>(b);
    constexpr float kTolerance = 1e-5f;
    // Equal bits are accepted first, because the difference of two infinities is NaN and would
    // fail the last test. NaNs match whatever their bits. The tolerance is relative: values near
    // 1000 may be 0.01 apart.
    return a == b || (std::isnan(x) && std::isnan(y)) ||
           std::fabs(x - y) <= kTolerance * std::max(std::fabs(x), std::fabs(y));
}

bool AreEqual(const CLines& lines, const CShown& before, const CShown& after) {
    // Counts the USEREG lines, which are matched by position with the shown values. If a run has
    // shown fewer, at() throws.
    size_t next = 0;
    for (const std::string& line : lines) {
        if (!line.starts_with("USEREG"))
            continue;
        const bool isRounded = line.find("rounded") != std::string::npos;
        const size_t comment = line.rfind(' ');
        // A line with a comment ends in the letters of the components that count, so "; xz" gives
        // " xz". Without a comment all four count.
        const std::string letters =
            line.find(';') == std::string::npos ? "xyzw" : line.substr(comment);
        const auto& first = before.at(next);
        const auto& second = after.at(next++);
        for (size_t i = 0; i < first.size(); ++i) {
            // The letters repeat every four values: with "xz", value 5 is a y and may differ,
            // while value 6 is a z and is compared.
            if (letters.find("xyzw"[i % 4]) != std::string::npos &&
                !(isRounded ? AreClose(first[i], second[i]) : first[i] == second[i]))
                return false;
        }
    }
    return true;
}

// Whether the passes change what the code computes. Code that can't run at all proves nothing.
bool Differs(const CLines& lines, const lir_text::SSetup& setup, std::span<const SPass> passes) {
    CShown before;
    try {
        before = RunCode(lines, setup, {});
    } catch (const std::exception&) {
        return false;
    }
    try {
        return !AreEqual(lines, before, RunCode(lines, setup, passes));
    } catch (const std::exception&) {
        // The unchanged code has run by now, so an exception is blamed on the passes.
        return true;
    }
}

std::string Explain(
    const CLines& lines, const lir_text::SSetup& setup, std::span<const SPass> passes) {
    // Differs is false for code that can't run unchanged, so shortening can't end in lines that
    // are merely broken.
    const CLines shortest =
        Shrink(lines, [&](const CLines& fewer) { return Differs(fewer, setup, passes); });
    std::ostringstream text;
    text << "generation " << setup.generation << ", width " << setup.simdWidth
         << (setup.isChannelParallel ? ", vectors\n" : "\n") << Join(shortest);
    std::string changed;
    try {
        RunCode(shortest, setup, passes, &changed);
        text << "becomes\n" << changed;
    } catch (const std::exception& problem) {
        text << "becomes\n" << changed << "fails: " << problem.what();
    }
    return text.str();
}

TEST(SimplifyingPasses, KeepWhatTheCodeComputes) {
    constexpr uint32_t kSeeds = 2000;
    for (uint32_t seed = 0; seed < kSeeds; ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        const bool isVector = seed % 2;
        // The setups repeat every eight seeds. Seed 22, for example, is scalar code for
        // kGeneration6 at width 16, and vector code has width 8 throughout.
        const lir_text::SSetup setup = {.generation = seed / 2 % 2 ? kGeneration6 : kGeneration7,
            .simdWidth = !isVector && seed / 4 % 2 ? 16u : 8u,
            .isChannelParallel = isVector};
        const CLines lines = WriteRandomCode(seed, setup);
        const CShown before = RunCode(lines, setup, {});
        const std::span<const SPass> all = kPasses;
        // One pass alone comes first, to name the culprit, then all in order. The single pass
        // changes every eight seeds, so each meets every setup: seeds 8 to 15 try PropagateMoves.
        for (const auto passes : {all.subspan(seed / 8 % std::size(kPasses), 1), all}) {
            bool isEqual = false;
            // An exception leaves isEqual false, so it is reported with the shortened code just
            // like a wrong value.
            try {
                isEqual = AreEqual(lines, before, RunCode(lines, setup, passes));
            } catch (const std::exception&) {
            }
            ASSERT_TRUE(isEqual) << (passes.size() > 1 ? "all passes" : passes[0].name) << ", "
                                 << Explain(lines, setup, passes);
        }
    }
}

// Wherever memory runs out, the code can still be run.
TEST(SimplifyingPasses, ReportALackOfMemory) {
    for (const bool isVector : {false, true}) {
        const lir_text::SSetup setup = {.isChannelParallel = isVector};
        const CLines lines = WriteRandomCode(7, setup);
        const CShown before = RunCode(lines, setup, {});
        for (const SPass& pass : kPasses) {
            SCOPED_TRACE(pass.name);
            // Starts as a failure just to enter the loop. Each round makes a later allocation
            // fail, until the pass gets through with none failing.
            uint32_t result = kOutOfMemory;
            for (uint32_t allocation = 1; !Succeeded(result); ++allocation) {
                // A failed pass may have stopped halfway, so each round takes a new kernel. It is
                // made before the failure is armed, which keeps its own allocations out of the
                // count.
                const auto kernel = MakeKernel(lines, setup);
                sim::FailAllocation(allocation);
                result = pass.run(*kernel, setup);
                // Disarmed before the code is run below, which may allocate as well.
                const bool hasFailed = sim::StopFailingAllocations();
                // The pass must fail exactly when an allocation did: it may neither hide the lack
                // of memory nor fail for another reason.
                ASSERT_NE(Succeeded(result), hasFailed);
                // Compared after failed rounds too: a pass that gives up may leave rewrites out,
                // but none half done.
                ASSERT_TRUE(AreEqual(lines, before, RunInSSAForm(*kernel, setup)));
            }
        }
    }
}

} // namespace
} // namespace Dovr3D
