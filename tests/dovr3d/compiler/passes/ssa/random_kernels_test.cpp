// Kernels written by chance show the same after each pass on the way into SSA form and out of it.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "support/lir_model/interpreter.h"
#include "support/lir_model/random_kernel.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

const std::vector<uint32_t> kInputs[] = {
    {0, 3, 1, 5, 2, 8, 4}, {9, 1, 1, 7, 0, 6}, {5, 4, 3, 2, 1}};

// Takes a kernel through all passes and compares what it shows, in the end or after each of them.
class CComparison {
public:
    CComparison(const std::string& text, const lir_text::SSetup& setup) : kernel_(text, setup) {
        for (const auto& inputs : kInputs)
            expected_.push_back(lir_model::Run(kernel_, inputs));
    }

    // A kernel that shows undefined values proves nothing.
    bool IsSound() const {
        return std::ranges::all_of(
            expected_, [](const lir_model::SRun& run) { return run.problem.empty(); });
    }

    // Empty when there is none.
    std::string FindDifference(bool afterEachPass) const {
        const CPassOrder passes(kernel_);
        const std::pair<const char*, std::function<uint32_t()>> steps[] = {
            {"preparation", [&] { return passes.Prepare(); }},
            {"entering SSA form", [&] { return passes.EnterSSA(); }},
            {"first refresh", [&] { return passes.Refresh(); }},
            {"isolation", [&] { return passes.Isolate(); }},
            {"last refresh", [&] { return passes.Refresh({.narrowsMasks = true}); }},
            {"leaving SSA form", [&] { return passes.LeaveSSA(); }},
        };
        for (const auto& [name, run] : steps) {
            if (const uint32_t result = run(); !Succeeded(result))
                return std::string(name) + " answers " + std::to_string(result);
            if (!afterEachPass && &name != &std::end(steps)[-1].first)
                continue;
            if (const std::string difference = Compare(); !difference.empty())
                return std::string(name) + difference;
        }
        return {};
    }

private:
    std::string Compare() const {
        for (size_t i = 0; i < std::size(kInputs); ++i) {
            const lir_model::SRun found = lir_model::Run(kernel_, kInputs[i]);
            if (found != expected_[i])
                return " with inputs " + std::to_string(i) + ": " +
                       (found.problem.empty() ? "other values" : found.problem) + "\n" +
                       CPassOrder(kernel_).PrintFunctions(true);
        }
        return {};
    }

    const lir_text::CKernel kernel_;
    std::vector<lir_model::SRun> expected_;
};

void CompareRandomKernels(bool isChannelParallel) {
    constexpr uint32_t kKernels = 1000;
    const auto seeds = GetSeeds(kKernels);
    uint32_t soundCount = 0;
    for (const uint32_t seed : seeds) {
        // Every other one without the edges that lead from a then part to its else part.
        const lir_text::SSetup setup = {.isChannelParallel = isChannelParallel,
            .flags = {.analyses = seed % 2 ? SKernelCompileFlags::kDominatorSiblings : 0u}};
        lir_model::CRandomKernel random(seed, {.isChannelParallel = isChannelParallel});
        const CComparison comparison(random.Print(), setup);
        soundCount += comparison.IsSound();
        if (!comparison.IsSound() || comparison.FindDifference(false).empty())
            continue;
        random.Shrink([&](const std::string& text) {
            try {
                const CComparison shorter(text, setup);
                return shorter.IsSound() && !shorter.FindDifference(false).empty();
            } catch (const std::exception&) {
                return false; // the rest no longer fits together
            }
        });
        FAIL() << "seed " << seed << "\n"
               << random.Print() << CComparison(random.Print(), setup).FindDifference(true);
    }
    EXPECT_GT(soundCount, seeds.size() / 2);
}

TEST(SSAForm, RandomKernelsComputeTheSame) {
    CompareRandomKernels(false);
}
TEST(SSAForm, RandomKernelsOnVectorsComputeTheSame) {
    CompareRandomKernels(true);
}

} // namespace
} // namespace Dovr3D
