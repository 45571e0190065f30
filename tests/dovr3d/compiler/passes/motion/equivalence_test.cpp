// Random kernels do the same on the machine with each pass and without it.
#include <gtest/gtest.h>

#include <sstream>

#include "containers/release.h"
#include "dovr3d/compiler/backend/codegen/eu_register_allocator.h"
#include "dovr3d/compiler/passes/messages/accumulator_forwarding.h"
#include "dovr3d/compiler/passes/messages/payload_placement.h"
#include "dovr3d/compiler/passes/motion/analysed_kernel.h"
#include "dovr3d/compiler/passes/motion/loop_hoisting.h"
#include "dovr3d/compiler/passes/motion/machine_run.h"
#include "dovr3d/compiler/passes/motion/message_scheduling.h"
#include "dovr3d/compiler/passes/motion/sinking.h"
#include "dovr3d/compiler/passes/uniformity/simd16_splitting.h"
#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"
#include "dovr3d/compiler/passes/uniformity/uniform_scalarisation.h"
#include "simulator/system/host.h"
#include "support/lir_model/random_kernel.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

using CKernel = lir_text::CKernel;

constexpr uint32_t kBudget = 60;
// Goes both to the allocator and to the options of the placement, which have to agree on it.
constexpr uint32_t kMessageRegisters = 24;

// `run` is a plain function pointer, so the lambdas in the table must capture nothing. It answers
// a result word, which the callers check.
struct SPass {
    const char* name;
    uint32_t (*run)(const CKernel& kernel);
    // Runs before phis are isolated, as in the compile driver.
    bool isEarly = false;
};

constexpr SPass kPasses[] = {
    {"ScalarizeUniformValues",
        [](const CKernel& kernel) {
            // The scalarisation builds on what the analysis found, so it runs only when that has
            // succeeded; otherwise the analysis's own result goes back.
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
            // Not read here. The tests compare the printed kernel or what it does on the machine
            // instead.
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

// Turns a failed result word into an exception, so that one handler in Differs or Explain covers
// the preparation, the pass and the run.
void Require(uint32_t result) {
    if (!Succeeded(result))
        throw std::runtime_error("result " + std::to_string(result));
}

// Stands where the driver would run the pass, then goes on from there.
class CPreparedKernel {
public:
    // `setup` is kept as a reference and has to outlive this object. `order_` is built from
    // `kernel_`, so `kernel_` must stay declared before it.
    CPreparedKernel(const std::string& text, const lir_text::SSetup& setup, bool isEarly = false)
        : setup_(setup), kernel_(text, setup), order_(kernel_, setup.simdWidth), isEarly_(isEarly) {
        Require(order_.Prepare());
        Require(order_.EnterSSA());
        Require(order_.Refresh());
        if (isEarly)
            return;
        Require(order_.Isolate());
        Require(order_.Refresh({.narrowsMasks = true}));
        // Comes after the last refresh, so that the summary and the pressure describe the kernel
        // with its phis isolated, which is the one the pass gets.
        Require(SummarizeForMotion(kernel_));
    }

    const CKernel& Get() const { return kernel_; }
    // Answers what it shows on the machine.
    std::vector<uint32_t> Finish() const {
        // An early kernel left the constructor before this step. Between them, the two places
        // isolate the phis once on either path.
        if (isEarly_)
            Require(order_.Isolate());
        // The pass may have moved or replaced instructions since the last refresh, so this comes
        // before SSA form is left.
        Require(order_.Refresh({.narrowsMasks = true}));
        Require(order_.LeaveSSA());
        // The inputs are the same for each run, so two answers differ only when the kernels do.
        return RunOnMachine(kernel_, setup_, {0, 3, 1, 5, 2, 8, 4, 7, 6, 1, 9});
    }

private:
    const lir_text::SSetup& setup_;
    const CKernel kernel_;
    const CPassOrder order_;
    const bool isEarly_;
};

// Failing is a difference, too.
bool Differs(const std::string& text, const lir_text::SSetup& setup, const SPass& pass,
    const std::vector<uint32_t>& expected) {
    // Preparation, pass and run all lie inside, so a kernel that no longer fits the registers
    // after the pass counts as different just like one with other results.
    try {
        const CPreparedKernel kernel(text, setup, pass.isEarly);
        Require(pass.run(kernel.Get()));
        return kernel.Finish() != expected;
    } catch (const std::exception&) {
        return true;
    }
}

// A kernel that doesn't run by itself proves nothing.
bool Differs(const std::string& text, const lir_text::SSetup& setup, const SPass& pass) {
    try {
        // A shrunk kernel stores other values than the one it came from, so what is expected is
        // computed afresh. This argument is evaluated before the inner function is entered; what
        // it throws therefore ends in the handler below and not in the one that answers true.
        return Differs(text, setup, pass, CPreparedKernel(text, setup).Finish());
    } catch (const std::exception&) {
        return false;
    }
}

// Repeats the failing run to show the kernel before and after the pass. When a step throws, the
// text up to there is kept and the problem becomes its last line.
std::string Explain(const std::string& text, const lir_text::SSetup& setup, const SPass& pass) {
    std::ostringstream explanation;
    explanation << pass.name << ", generation " << setup.generation << ", width " << setup.simdWidth
                << "\n"
                << text;
    try {
        const CPreparedKernel kernel(text, setup, pass.isEarly);
        explanation << kernel.Get().PrintBlocks() << "becomes\n";
        Require(pass.run(kernel.Get()));
        explanation << kernel.Get().PrintBlocks();
        // The answer is dropped; the call is made only so that a failure to run gets into the
        // text.
        kernel.Finish();
    } catch (const std::exception& problem) {
        explanation << "fails: " << problem.what();
    }
    return explanation.str();
}

// The seed picks the machine as well as the kernel: bit 0 gives the width and bit 1 the
// generation. Seed 0 is generation 7 with width 8, seed 1 generation 7 with width 16, seed 2
// generation 6 with width 8, and seed 3 generation 6 with width 16.
struct SCase {
    explicit SCase(uint32_t seed)
        : setup{.generation = seed / 2 % 2 ? kGeneration6 : kGeneration7,
              .simdWidth = seed % 2 ? 16u : 8u,
              .flags = {.analyses = SKernelCompileFlags::kDominatorSiblings}},
          kernel(seed, {.hasSubroutines = false,
                           .registersPerValue = setup.simdWidth / 8,
                           .hasMessages = true,
                           .isForGeneration6 = setup.generation == kGeneration6}) {}

    // Has to stay above `kernel`, whose initialiser reads the width and the generation from it;
    // width 16 gives two registers for a value.
    lir_text::SSetup setup;
    lir_model::CRandomKernel kernel;
};

TEST(CodeMotion, KeepsWhatKernelsDo) {
    constexpr uint32_t kKernels = 300;
    for (const uint32_t seed : GetSeeds(kKernels)) {
        SCase test(seed);
        const std::string text = test.kernel.Print();
        // Computed once without a pass and shared by all of them. If the plain kernel cannot run,
        // the exception leaves the test and fails it.
        const auto expected = CPreparedKernel(text, test.setup).Finish();
        for (const SPass& pass : kPasses) {
            if (!Differs(text, test.setup, pass, expected))
                continue;
            // The shorter overload is needed here, since `expected` belongs to the unshrunk text
            // only.
            test.kernel.Shrink(
                [&](const std::string& smaller) { return Differs(smaller, test.setup, pass); });
            // FAIL returns from the test, so the first difference found is the only one reported.
            FAIL() << "seed " << seed << ": " << Explain(test.kernel.Print(), test.setup, pass);
        }
    }
}

// The kernels are worth something only as long as each pass finds its work in them.
TEST(CodeMotion, FindsWorkInTheKernels) {
    for (const SPass& pass : kPasses) {
        uint32_t changed = 0;
        for (uint32_t seed = 0; seed < 50; ++seed) {
            const SCase test(seed);
            const CPreparedKernel kernel(test.kernel.Print(), test.setup, pass.isEarly);
            const std::string before = kernel.Get().PrintBlocks();
            ASSERT_EQ(pass.run(kernel.Get()), kSuccess);
            // Adds one for a seed whose kernel prints differently after the pass, however much has
            // changed in it. Three such seeds of the 50 are enough.
            changed += kernel.Get().PrintBlocks() != before;
        }
        EXPECT_GE(changed, 3) << pass.name;
    }
}

// A pass that goes on without memory must not leave its work half done.
TEST(CodeMotion, ReportsMissingMemory) {
    for (const SPass& pass : kPasses) {
        for (uint32_t seed = 0; seed < 10; ++seed) {
            const SCase test(seed);
            const std::string text = test.kernel.Print();
            const auto expected = CPreparedKernel(text, test.setup).Finish();
            bool hasFailed = true;
            // Lets the first allocation of the pass fail, then the second and so on, until the
            // pass ends before it reaches the chosen one. That round runs with all the memory it
            // asks for and ends the loop.
            for (uint32_t number = 1; hasFailed; ++number) {
                SCOPED_TRACE(testing::Message()
                             << pass.name << ", seed " << seed << ", allocation " << number);
                // A new kernel for each round, because the last pass may have stopped in the
                // middle of changing the old one.
                const CPreparedKernel kernel(text, test.setup, pass.isEarly);
                // Armed after the kernel is prepared and disarmed before it is finished, so only
                // allocations of the pass are counted.
                sim::FailAllocation(number);
                const uint32_t result = pass.run(kernel.Get());
                hasFailed = sim::StopFailingAllocations();
                // A pass may do without the memory it was refused, but then the kernel must still
                // do the same. Otherwise the one result allowed is kOutOfMemory.
                if (Succeeded(result))
                    ASSERT_EQ(kernel.Finish(), expected);
                else
                    ASSERT_EQ(result, kOutOfMemory);
            }
        }
    }
}

} // namespace
} // namespace Dovr3D
