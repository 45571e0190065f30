// Random kernels compute the same before and after each pass.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "dovr3d/compiler/passes/liveness/register_pressure.h"
#include "dovr3d/compiler/passes/messages/accumulator_forwarding.h"
#include "dovr3d/compiler/passes/messages/eu_register_allocator.h"
#include "dovr3d/compiler/passes/messages/payload_placement.h"
#include "dovr3d/compiler/passes/motion/loop_hoisting.h"
#include "dovr3d/compiler/passes/motion/machine_run.h"
#include "dovr3d/compiler/passes/motion/message_scheduling.h"
#include "dovr3d/compiler/passes/motion/sinking.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "dovr3d/compiler/passes/uniformity/simd16_splitting.h"
#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"
#include "dovr3d/compiler/passes/uniformity/uniform_scalarisation.h"
#include "support/lir_model/random_kernel.h"

namespace Dovr3D {
namespace {

using CKernel = lir_text::CKernel;

// The register budget that HoistLoopInvariantCode and ScheduleBlockInstructions are both given, so
// the two are tried under the same limit.
constexpr uint32_t kBudget = 60;

// A pass, and where it stands among those that every kernel goes through.
struct SPass {
    const char* name;
    // Chooses the slot in RunText: true runs the pass right after EnterSSA and Refresh, false only
    // after Isolate and the refresh that narrows masks.
    bool isBeforeIsolation;
    // Returns a result code, which RunText turns into an exception unless it is a success, and
    // sets changed when the pass altered the kernel.
    uint32_t (*run)(const CKernel& kernel, bool& changed);
};

// The position of an entry matters beyond this table: a seed picks its pass by index, PASS does so
// too, and the counts at the end are printed in this order. Adding or moving an entry gives old
// seeds a different pass.
constexpr SPass kPasses[] = {
    {"ScalarizeUniformValues", true,
        [](const CKernel& kernel, bool& changed) {
            // The pass does not report whether it changed anything, so the printed kernel is
            // compared before and after.
            const std::string before = kernel.Print();
            uint32_t result = AnalyzeUniformValues(kernel.GetGraph(), kernel.GetSymbols());
            // Scalarisation builds on the analysis, so when the analysis fails its result code is
            // passed on and the graph is left alone.
            if (Succeeded(result))
                result = ScalarizeUniformValues(kernel.GetGraph());
            changed = kernel.Print() != before;
            return result;
        }},
    {"SplitWideALUInstructions", false,
        [](const CKernel& kernel, bool& changed) {
            const std::string before = kernel.Print();
            const uint32_t result =
                SplitWideALUInstructions(kernel.GetGraph(), kernel.GetSymbols());
            changed = kernel.Print() != before;
            return result;
        }},
    {"SinkInstructions", false,
        [](const CKernel& kernel, bool& changed) {
            // Gives sinking block summaries taken from the code as it stands here, after Isolate
            // and Refresh.
            SummarizeBlocks(kernel.GetGraph());
            return SinkInstructions(kernel.GetGraph(), changed);
        }},
    {"HoistLoopInvariantCode", false,
        [](const CKernel& kernel, bool& changed) {
            uint32_t pressure = 0;
            const uint32_t result =
                EstimateRegisterPressure(kernel.GetGraph(), kernel.GetRegisterCount(), pressure);
            SummarizeBlocks(kernel.GetGraph());
            // A failed pressure estimate is returned as it is, and hoisting is then not tried.
            return Succeeded(result) ? HoistLoopInvariantCode(
                                           kernel.GetGraph(), kBudget, kernel.GetSymbols(), changed)
                                     : result;
        }},
    {"ScheduleBlockInstructions", false,
        [](const CKernel& kernel, bool& changed) {
            return ScheduleBlockInstructions(kernel.GetGraph(),
                {.registerCount = kernel.GetRegisterCount(), .registerBudget = kBudget}, changed);
        }},
    {"ForwardThroughAccumulator", false,
        [](const CKernel& kernel, bool& changed) {
            const std::string before = kernel.Print();
            const uint32_t result = ForwardThroughAccumulator(kernel.GetGraph());
            changed = kernel.Print() != before;
            return result;
        }},
    {"PlaceMessagePayloads", false,
        [](const CKernel& kernel, bool& changed) {
            const std::string before = kernel.Print();
            CVorn4EURegisterAllocator* registers;
            // The allocator is made for 24 registers, the same number that PlaceMessagePayloads
            // gets as messageRegisterCount; the two have to agree.
            uint32_t result = CVorn4EURegisterAllocator::Create(24, registers);
            if (Succeeded(result)) {
                result = PlaceMessagePayloads(kernel.GetGraph(),
                    {.registerCount = kernel.GetRegisterCount(), .messageRegisterCount = 24},
                    *registers);
                // Released whether or not the placement succeeded, but only if Create did, since
                // registers has no initial value.
                SafeRelease(registers);
            }
            changed = kernel.Print() != before;
            return result;
        }},
};

// Parses the text, takes it through SSA form and back with at most one pass in between, and
// returns what the machine run yields. Without a pass it gives the reference result and leaves
// changed and code untouched. A step that fails throws, so a caller can tell a failure from a
// wrong result.
std::vector<uint32_t> RunText(const std::string& text, const lir_text::SSetup& setup,
    const SPass* pass, bool& changed, std::string* code = nullptr) {
    const CKernel kernel(text, setup);
    const CPassOrder order(kernel, setup.simdWidth);
    const auto require = [](uint32_t result) {
        if (!Succeeded(result))
            throw std::runtime_error("result " + std::to_string(result));
    };
    require(order.Prepare());
    require(order.EnterSSA());
    require(order.Refresh());
    if (pass && pass->isBeforeIsolation) {
        if (code)
            *code += kernel.PrintBlocks() + "becomes\n";
        require(pass->run(kernel, changed));
        if (code)
            *code += kernel.PrintBlocks();
    }
    require(order.Isolate());
    require(order.Refresh({.narrowsMasks = true}));
    if (pass && !pass->isBeforeIsolation) {
        if (code)
            *code += kernel.PrintBlocks() + "becomes\n";
        require(pass->run(kernel, changed));
        if (code)
            *code += kernel.PrintBlocks();
        // The pass may have moved, added or removed instructions, so the analyses are refreshed
        // before LeaveSSA.
        require(order.Refresh({.narrowsMasks = true}));
    }
    // On generation 6 a message with a payload needs a first payload register before it can run.
    // Zero counts as not yet placed and becomes 1; what PlaceMessagePayloads has chosen stays. The
    // reference run gets the same treatment.
    for (CVorn4LIRBasicBlock* block : kernel.GetGraph().GetBlocks()) {
        for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            SPassState& state = instruction->passState;
            if (setup.generation == kGeneration6 && state.payloadLength &&
                !state.payloadRegisters[0])
                state.payloadRegisters[0] = 1;
        }
    }
    require(order.LeaveSSA());
    // The list is the same for each run, so two results for one setup can differ only through the
    // code.
    return RunOnMachine(kernel, setup, {0, 3, 1, 5, 2, 8, 4, 7, 6, 1, 9});
}

TEST(CodeMotion, KeepsWhatRandomKernelsDo) {
    const char* wish = std::getenv("TESK_SEEDS");
    const char* first = std::getenv("TESK_FIRST");
    // TESK_SEEDS is the end of the range and not a count: with TESK_FIRST at 100 and TESK_SEEDS at
    // 101 only seed 100 runs.
    const uint32_t seeds = wish ? static_cast<uint32_t>(std::atoi(wish)) : 300;
    uint32_t ran = 0, changedCount[std::size(kPasses)] = {};
    for (uint32_t seed = first ? std::atoi(first) : 0; seed < seeds; ++seed) {
        // The lowest bit of the seed gives the width, the next one the generation, and the rest
        // the pass. Seed 7 means width 16, generation 6 and, as 7 / 4 is 1,
        // SplitWideALUInstructions. With seven passes the combinations repeat after 28 seeds.
        const uint32_t width = seed % 2 ? 16 : 8;
        const uint32_t generation = seed / 2 % 2 ? kGeneration6 : kGeneration7;
        const lir_text::SSetup setup = {.generation = generation,
            .simdWidth = width,
            .flags = {.flags3 = SKernelCompileFlags::kDominatorSiblings}};
        lir_model::CRandomKernel random(seed, {.hasSubroutines = false,
                                                  .registersPerValue = width / 8,
                                                  .hasMessages = true,
                                                  .isForGeneration6 = generation == kGeneration6});
        // Tells whether the pass changes what the text computes. It judges both the fresh kernel
        // and the smaller ones that Shrink proposes, so ran and changedCount include those as
        // well.
        const auto differs = [&](const std::string& text, const SPass& pass) {
            bool changed = false;
            std::vector<uint32_t> expected;
            try {
                expected = RunText(text, setup, nullptr, changed);
            } catch (const std::exception& e) {
                if (std::getenv("TESK_VERBOSE"))
                    std::cout << seed << " " << e.what() << "\n" << text;
                // A kernel that fails even without the pass says nothing about the pass, so it
                // counts as no difference.
                return false;
            }
            ++ran;
            try {
                const bool isSame = RunText(text, setup, &pass, changed) == expected;
                // The index comes from the address, so pass has to refer to an element of kPasses
                // itself and not to a copy.
                changedCount[&pass - kPasses] += changed;
                return !isSame;
            } catch (const std::exception& e) {
                std::cout << e.what() << "\n";
                // The same text ran without the pass, so a failure here is put down to the pass.
                return true;
            }
        };
        const SPass& pass = kPasses[seed / 4 % std::size(kPasses)];
        if (!differs(random.Print(), pass))
            continue;
        random.Shrink([&](const std::string& text) {
            try {
                return differs(text, pass);
            } catch (const std::exception&) {
                return false;
            }
        });
        std::string code;
        bool changed;
        // Runs the shrunk kernel once more to collect its blocks around the pass. If the pass
        // throws, the blocks from before it are already in code and the message follows them.
        try {
            RunText(random.Print(), setup, &pass, changed, &code);
        } catch (const std::exception& problem) {
            code += problem.what();
        }
        // FAIL leaves the test, so the first seed that differs ends the run and the counts below
        // are not printed.
        FAIL() << pass.name << ", seed " << seed << "\n" << random.Print() << code;
    }
    // A count of zero means that the pass changed none of its kernels, so the run showed nothing
    // about it.
    std::cout << "ran " << ran;
    for (uint32_t c : changedCount)
        std::cout << " " << c;
    std::cout << "\n";
}

// ZZBEGIN
TEST(ZZMotion, Run) {
    // Runs one kernel from a file by hand; without KERNEL the test passes at once.
    if (!std::getenv("KERNEL"))
        return;
    std::ifstream in(std::getenv("KERNEL"));
    std::stringstream text;
    text << in.rdbuf();
    const auto env = [](const char* n, int d) {
        const char* v = std::getenv(n);
        return v ? std::atoi(v) : d;
    };
    const lir_text::SSetup setup = {.generation = uint32_t(env("GEN", 9)),
        .simdWidth = uint32_t(env("WIDTH", 8)),
        .flags = {.flags3 = SKernelCompileFlags::kDominatorSiblings}};
    // The first round has no pass and shows the reference values, the second applies the entry of
    // kPasses that PASS names, from 0 to 6. Only the second fills code.
    for (const SPass* pass : {(const SPass*)nullptr, &kPasses[env("PASS", 0)]}) {
        bool changed = false;
        std::string code;
        try {
            for (uint32_t v : RunText(text.str(), setup, pass, changed, &code))
                if (v)
                    std::cout << v << " ";
        } catch (const std::exception& e) {
            std::cout << e.what();
        }
        std::cout << "\n" << code << "\n";
    }
}
// ZZEND

} // namespace
} // namespace Dovr3D
