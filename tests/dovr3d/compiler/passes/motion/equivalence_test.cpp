// Random kernels do the same on the machine with each pass and without it.
//
// TESK_SEEDS sets how many, TESK_FIRST the first one.
#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>

#include "containers/release.h"
#include "dovr3d/compiler/passes/messages/accumulator_forwarding.h"
#include "dovr3d/compiler/passes/messages/eu_register_allocator.h"
#include "dovr3d/compiler/passes/messages/payload_placement.h"
#include "dovr3d/compiler/passes/motion/analysed_kernel.h"
#include "dovr3d/compiler/passes/motion/loop_hoisting.h"
#include "dovr3d/compiler/passes/motion/machine_run.h"
#include "dovr3d/compiler/passes/motion/message_scheduling.h"
#include "dovr3d/compiler/passes/motion/sinking.h"
#include "dovr3d/compiler/passes/uniformity/simd16_splitting.h"
#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"
#include "dovr3d/compiler/passes/uniformity/uniform_scalarisation.h"
#include "support/lir_model/random_kernel.h"

namespace Dovr3D {
namespace {

using CKernel = lir_text::CKernel;

constexpr uint32_t kBudget = 60;
constexpr uint32_t kMessageRegisters = 24;

struct SPass {
    const char* name;
    uint32_t (*run)(const CKernel& kernel);
    // Runs before phis are isolated, as in the compile driver.
    bool isEarly = false;
};

constexpr SPass kPasses[] = {
    {"ScalarizeUniformValues",
        [](const CKernel& kernel) {
            const uint32_t result = AnalyzeUniformValues(kernel.GetGraph(), kernel.GetSymbols());
            return Succeeded(result) ? ScalarizeUniformValues(kernel.GetGraph()) : result;
        },
        true},
    {"SplitWideALUInstructions",
        [](const CKernel& kernel) {
            return SplitWideALUInstructions(kernel.GetGraph(), kernel.GetSymbols());
        }},
    {"SinkInstructions",
        [](const CKernel& kernel) {
            bool changed;
            return SinkInstructions(kernel.GetGraph(), changed);
        }},
    {"HoistLoopInvariantCode",
        [](const CKernel& kernel) {
            bool changed;
            return HoistLoopInvariantCode(kernel.GetGraph(), kBudget, kernel.GetSymbols(), changed);
        }},
    {"ScheduleBlockInstructions",
        [](const CKernel& kernel) {
            bool changed;
            return ScheduleBlockInstructions(kernel.GetGraph(),
                {.registerCount = kernel.GetRegisterCount(), .registerBudget = kBudget}, changed);
        }},
    {"ForwardThroughAccumulator",
        [](const CKernel& kernel) { return ForwardThroughAccumulator(kernel.GetGraph()); }},
    {"PlaceMessagePayloads",
        [](const CKernel& kernel) {
            CVorn4EURegisterAllocator* registers;
            uint32_t result = CVorn4EURegisterAllocator::Create(kMessageRegisters, registers);
            if (Succeeded(result)) {
                result = PlaceMessagePayloads(kernel.GetGraph(),
                    {.registerCount = kernel.GetRegisterCount(),
                        .messageRegisterCount = kMessageRegisters},
                    *registers);
            }
            SafeRelease(registers);
            return result;
        }},
};

void Require(uint32_t result) {
    if (!Succeeded(result))
        throw std::runtime_error("result " + std::to_string(result));
}

struct SOutcome {
    std::vector<uint32_t> shown;
    std::string before;
    std::string after;
};

// Without a pass when there is none. `wantsCode`: what the pass makes of what.
SOutcome RunKernel(
    const std::string& text, const lir_text::SSetup& setup, const SPass* pass, bool wantsCode) {
    const CKernel kernel(text, setup);
    const CPassOrder order(kernel, setup.simdWidth);
    SOutcome outcome;
    const auto runPass = [&] {
        if (wantsCode)
            outcome.before = kernel.PrintBlocks();
        Require(pass->run(kernel));
        if (wantsCode)
            outcome.after = kernel.PrintBlocks();
    };

    Require(order.Prepare());
    Require(order.EnterSSA());
    Require(order.Refresh());
    if (pass && pass->isEarly)
        runPass();
    Require(order.Isolate());
    Require(order.Refresh({.narrowsMasks = true}));
    if (pass && !pass->isEarly) {
        Require(SummarizeForMotion(kernel));
        runPass();
        Require(order.Refresh({.narrowsMasks = true}));
    }
    Require(order.LeaveSSA());
    outcome.shown = RunOnMachine(kernel, setup, {0, 3, 1, 5, 2, 8, 4, 7, 6, 1, 9});
    return outcome;
}

// Failing is a difference, too.
bool Differs(const std::string& text, const lir_text::SSetup& setup, const SPass& pass,
    const std::vector<uint32_t>& expected) {
    try {
        return RunKernel(text, setup, &pass, false).shown != expected;
    } catch (const std::exception&) {
        return true;
    }
}

// A kernel that doesn't run by itself proves nothing.
bool Differs(const std::string& text, const lir_text::SSetup& setup, const SPass& pass) {
    try {
        return Differs(text, setup, pass, RunKernel(text, setup, nullptr, false).shown);
    } catch (const std::exception&) {
        return false;
    }
}

std::string Explain(const std::string& text, const lir_text::SSetup& setup, const SPass& pass) {
    std::ostringstream explanation;
    explanation << pass.name << ", generation " << setup.generation << ", width " << setup.simdWidth
                << "\n"
                << text;
    try {
        const SOutcome outcome = RunKernel(text, setup, &pass, true);
        explanation << outcome.before << "becomes\n" << outcome.after;
    } catch (const std::exception& problem) {
        explanation << "fails: " << problem.what();
    }
    return explanation.str();
}

uint32_t GetNumber(const char* variable, uint32_t usual) {
    const char* const text = std::getenv(variable);
    return text ? static_cast<uint32_t>(std::atoi(text)) : usual;
}

struct SCase {
    explicit SCase(uint32_t seed)
        : setup{.generation = seed / 2 % 2 ? kGeneration6 : kGeneration7,
              .simdWidth = seed % 2 ? 16u : 8u,
              .flags = {.flags3 = SKernelCompileFlags::kDominatorSiblings}},
          kernel(seed, {.hasSubroutines = false,
                           .registersPerValue = setup.simdWidth / 8,
                           .hasMessages = true,
                           .isForGeneration6 = setup.generation == kGeneration6}) {}

    lir_text::SSetup setup;
    lir_model::CRandomKernel kernel;
};

TEST(CodeMotion, KeepsWhatKernelsDo) {
    const uint32_t first = GetNumber("TESK_FIRST", 0);
    const uint32_t count = GetNumber("TESK_SEEDS", 300);
    for (uint32_t seed = first; seed < first + count; ++seed) {
        SCase test(seed);
        const std::string text = test.kernel.Print();
        const auto expected = RunKernel(text, test.setup, nullptr, false).shown;
        for (const SPass& pass : kPasses) {
            if (!Differs(text, test.setup, pass, expected))
                continue;
            test.kernel.Shrink(
                [&](const std::string& smaller) { return Differs(smaller, test.setup, pass); });
            FAIL() << "seed " << seed << ": " << Explain(test.kernel.Print(), test.setup, pass);
        }
    }
}

// The kernels are worth something only as long as they all run and each pass finds its work in
// them.
TEST(CodeMotion, FindsWorkInTheKernels) {
    for (const SPass& pass : kPasses) {
        uint32_t changed = 0;
        for (uint32_t seed = 0; seed < 50; ++seed) {
            const SCase test(seed);
            const SOutcome outcome = RunKernel(test.kernel.Print(), test.setup, &pass, true);
            changed += outcome.before != outcome.after;
        }
        EXPECT_GE(changed, 3) << pass.name;
    }
}

} // namespace
} // namespace Dovr3D
