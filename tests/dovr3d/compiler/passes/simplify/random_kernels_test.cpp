// Kernels with subroutines, written by chance, show the same after values are numbered, constants
// propagated and dead code removed in all their functions.
#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "dovr3d/compiler/passes/simplify/immediate_propagation.h"
#include "dovr3d/compiler/passes/simplify/value_numbering.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "support/lir_model/interpreter.h"
#include "support/lir_model/random_kernel.h"

namespace Dovr3D {
namespace {

// Both runs of a kernel get these same numbers, so their results can be compared.
const std::vector<uint32_t> kInputs = {0, 3, 1, 5, 2, 8, 4};

// Numbering is skipped once propagation has failed, and the first failure is what comes back. Dead
// code is removed in either case, and its outcome does not enter the result.
uint32_t Simplify(const lir_text::CKernel& kernel) {
    return kernel.GetFunctions().ForEachFunction([](CVorn4KernelFunction& function) {
        uint32_t result = PropagateImmediates(function.GetGraph());
        if (Succeeded(result))
            result = NumberValues(function.GetGraph());
        EliminateDeadCode(function.GetGraph());
        return result;
    });
}

// Empty when there is none.
std::string FindDifference(const std::string& text, bool isChannelParallel) {
    const lir_text::CKernel kernel(text, {.isChannelParallel = isChannelParallel});
    const lir_model::SRun expected = lir_model::Run(kernel, kInputs);
    // A kernel that has a problem before the passes touch it says nothing about them, so it counts
    // as no difference. Shrinking relies on this too, as it must not end at a kernel that was
    // broken from the start.
    if (!expected.problem.empty())
        return {};
    const CPassOrder passes(kernel);
    // The elements of a braced list are evaluated from left to right, so the steps run in the
    // order written. All four run before the first result is checked.
    for (const uint32_t result :
        {passes.Prepare(), passes.EnterSSA(), passes.Refresh(), Simplify(kernel)})
        EXPECT_EQ(result, kSuccess);
    // Printed while the code is still in SSA form, because the steps below rewrite it. This text
    // also marks a difference for the callers, who only ask whether the string is empty.
    const std::string simplified = passes.PrintFunctions(true);
    for (const uint32_t result : {passes.Refresh(), passes.Isolate(),
             passes.Refresh({.narrowsMasks = true}), passes.LeaveSSA()})
        EXPECT_EQ(result, kSuccess);
    const lir_model::SRun found = lir_model::Run(kernel, kInputs);
    return found == expected ? std::string() : simplified + found.problem;
}

class CSimplifiedKernels : public testing::TestWithParam<bool> {};

TEST_P(CSimplifiedKernels, ShowTheSame) {
    constexpr uint32_t kSeeds = 1000;
    const bool isChannelParallel = GetParam();
    // The first two patterns read fixed registers, so the same sum can turn up more than once.
    const lir_model::SKernelWishes wishes = {.isChannelParallel = isChannelParallel,
        .patterns = {"r$v = IADD r3, 1", "r$v = IADD r3, r5", "r$v = IADD r$s, 1"}};
    for (uint32_t seed = 0; seed < kSeeds; ++seed) {
        lir_model::CRandomKernel random(seed, wishes);
        if (FindDifference(random.Print(), isChannelParallel).empty())
            continue;
        // Makes the failing kernel smaller as long as it still shows a difference.
        random.Shrink([&](const std::string& text) {
            try {
                return !FindDifference(text, isChannelParallel).empty();
            } catch (const std::exception&) {
                return false; // the rest no longer fits together
            }
        });
        FAIL() << "seed " << seed << '\n'
               << random.Print() << "becomes\n"
               << FindDifference(random.Print(), isChannelParallel);
    }
}

INSTANTIATE_TEST_SUITE_P(Vectors, CSimplifiedKernels, testing::Bool());

} // namespace
} // namespace Dovr3D
