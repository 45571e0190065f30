// Kernels of several functions, written by chance, show the same when their registers are the
// hardware's.
#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/registers/register_passes.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "support/lir_model/interpreter.h"
#include "support/lir_model/random_kernel.h"
#include "support/lir_text/printer.h"

namespace Dovr3D {
namespace {

// Given to the run before the passes and to the run after them, so that the two can be compared.
const std::vector<uint32_t> kInputs = {0, 3, 1, 5, 2, 8, 4};

std::string PrintAll(const lir_text::CKernel& kernel) {
    std::string text;
    kernel.GetFunctions().ForEachFunction([&](CVorn4KernelFunction& function) {
        text += "function\n" + lir_text::PrintBlocks(function.GetGraph(), 8);
        return kSuccess;
    });
    return text;
}

// The model has one file for registers and flags, where the hardware has two.
void SeparateFlags(const lir_text::CKernel& kernel) {
    // Counts the flags down from the top: with 300 registers flag 0 becomes 299 and flag 63
    // becomes 236, while the general registers keep their low numbers. The two stay apart as long
    // as both ranges fit into the register count.
    const uint32_t last = kernel.GetRegisterCount() - 1;
    const auto move = [&](std::span<uint32_t> flags) {
        for (uint32_t& flag : flags)
            flag = last - flag;
    };
    kernel.GetFunctions().ForEachFunction([&](CVorn4KernelFunction& function) {
        for (CVorn4LIRBasicBlock* block : function.GetGraph().GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                for (uint32_t i = 0; i < instruction->GetFixedSourceCount(); ++i)
                    move(instruction->RegistersOf(instruction->ReadSlots()[i]));
                for (uint32_t i = 0; i < instruction->GetFixedDestinationCount(); ++i)
                    move(instruction->RegistersOf(instruction->WrittenSlots()[i]));
            }
        }
        return kSuccess;
    });
}

// Empty when there is none.
std::string FindDifference(const std::string& text, bool isChannelParallel) {
    const lir_text::CKernel kernel(text, {.isChannelParallel = isChannelParallel});
    const lir_model::SRun expected = lir_model::Run(kernel, kInputs);
    // A kernel the model can't run gives nothing to compare with, so it counts as showing no
    // difference.
    if (!expected.problem.empty())
        return {};
    const CPassOrder passes(kernel);
    // Elements in braces are evaluated from left to right, so the passes run in the order written.
    // Their results are checked once all of them have run.
    for (const uint32_t result : {passes.Prepare(), passes.EnterSSA(), passes.Refresh(),
             passes.Isolate(), passes.Refresh({.narrowsMasks = true}), passes.LeaveSSA()})
        EXPECT_EQ(result, kSuccess);
    // Allocate answers 0 when everything found a place without spilling. A round of spilling
    // counts as a difference just as much as a failure does.
    if (CRegisterPasses(kernel).Allocate({.budget = 128, .flagCount = 64}) != 0)
        return "there was room";
    // Must come between allocation and the second run: before it, flag 0 and register 0 would be
    // one and the same place in the model.
    SeparateFlags(kernel);
    const lir_model::SRun found = lir_model::Run(kernel, kInputs);
    return found == expected ? "" : "other values " + found.problem + "\n" + PrintAll(kernel);
}

class CRandomKernels : public testing::TestWithParam<bool> {};

// Stops at the first seed that shows a difference, and shrinks that kernel before reporting it.
TEST_P(CRandomKernels, ShowTheSame) {
    constexpr uint32_t kSeeds = 1000;
    for (uint32_t seed = 0; seed < kSeeds; ++seed) {
        lir_model::CRandomKernel random(seed, {.isChannelParallel = GetParam()});
        if (FindDifference(random.Print(), GetParam()).empty())
            continue;
        // Answers whether a shortened text still shows a difference, which is what makes it worth
        // keeping.
        random.Shrink([&](const std::string& text) {
            try {
                return !FindDifference(text, GetParam()).empty();
            } catch (const std::exception&) {
                return false; // the rest no longer fits together
            }
        });
        // The difference is looked for again, so that the message belongs to the shrunk kernel
        // printed before it.
        FAIL() << "seed " << seed << '\n'
               << random.Print() << FindDifference(random.Print(), GetParam());
    }
}

INSTANTIATE_TEST_SUITE_P(Vectors, CRandomKernels, testing::Bool());

} // namespace
} // namespace Dovr3D
