// Kernels written by chance show the same after each pass on the way into SSA form and out of it.
#include <gtest/gtest.h>

#include <functional>

#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "support/lir_model/interpreter.h"
#include "support/lir_model/random_kernel.h"
#include "support/lir_text/printer.h"

namespace Dovr3D {
namespace {

const std::vector<uint32_t> kInputs[] = {
    {0, 3, 1, 5, 2, 8, 4}, {9, 1, 1, 7, 0, 6}, {5, 4, 3, 2, 1}};

std::string PrintAll(const lir_text::CKernel& kernel) {
    std::string text;
    kernel.GetFunctions().ForEachFunction([&](CVorn4KernelFunction& function) {
        text += (text.empty() ? "" : "function:\n") + lir_text::PrintBlocks(function.GetGraph(), 8);
        return kSuccess;
    });
    return text;
}

// Empty when all went well or the kernel shows nothing certain.
std::string FindDifference(const std::string& text, const lir_text::SSetup& setup) {
    const lir_text::CKernel kernel(text, setup);
    std::vector<lir_model::SRun> expected;
    for (const auto& inputs : kInputs) {
        expected.push_back(lir_model::Run(kernel, inputs));
        if (!expected.back().problem.empty())
            return {};
    }
    const CPassOrder passes(kernel);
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
        for (size_t i = 0; i < std::size(kInputs); ++i) {
            const lir_model::SRun found = lir_model::Run(kernel, kInputs[i]);
            if (found != expected[i])
                return std::string(name) + " with inputs " + std::to_string(i) + ": " +
                       (found.problem.empty() ? "other values" : found.problem) + "\n" +
                       PrintAll(kernel);
        }
    }
    return {};
}

void CompareRandomKernels(bool isChannelParallel) {
    const lir_text::SSetup setup = {.isChannelParallel = isChannelParallel};
    const char* wish = std::getenv("TESK_SEEDS");
    const char* first = std::getenv("TESK_FIRST");
    const uint32_t seeds = wish ? static_cast<uint32_t>(std::atoi(wish)) : 1000;
    for (uint32_t seed = first ? std::atoi(first) : 0; seed < seeds; ++seed) {
        lir_model::CRandomKernel random(seed, {.isChannelParallel = isChannelParallel});
        if (FindDifference(random.Print(), setup).empty())
            continue;
        random.Shrink([&](const std::string& text) {
            try {
                return !FindDifference(text, setup).empty();
            } catch (const std::exception&) {
                return false; // the rest no longer fits together
            }
        });
        FAIL() << "seed " << seed << "\n"
               << random.Print() << FindDifference(random.Print(), setup);
    }
}

TEST(SSAForm, RandomKernelsComputeTheSame) {
    CompareRandomKernels(false);
}
TEST(SSAForm, RandomKernelsOnVectorsComputeTheSame) {
    CompareRandomKernels(true);
}

} // namespace
} // namespace Dovr3D
