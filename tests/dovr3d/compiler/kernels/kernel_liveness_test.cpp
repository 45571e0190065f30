/*
 * Checks how knowledge of registers travels between a kernel's functions: what a call surely
 * writes, what is live around it and which writes are dead as a result. The first test computes
 * the must-write sets, then liveness, then removes dead instructions from each function's graph.
 * The second repeats two analyses while allocations fail and expects the failure as a result word.
 */
#include "dovr3d/compiler/kernels/kernel_liveness.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "support/allocation_failures.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::IsSupersetOf;

std::vector<uint32_t> List(const CRegisterSet& set) {
    std::vector<uint32_t> registers;
    for (const uint32_t reg : set)
        registers.push_back(reg);
    return registers;
}

constexpr std::string_view kText = R"(
    r20 = FMOV r2
    r21 = FMOV r3
    call 1
    r22 = FMOV r21
    USEREG r22
    end
    function 1:
        call 2
        ret
    function 2:
        if f30
            r21 = FMOV r20
            r23 = FMOV r20
        else
            r21 = FMOV r5
        endif
        ret
)";

TEST(KernelLiveness, FollowsRegistersThroughCalls) {
    const lir_text::CKernel kernel(kText);
    CVorn4KernelFunctionList& functions = kernel.GetFunctions();
    ASSERT_EQ(ComputeMustWriteSets(functions, kernel.GetRegisterCount()), kSuccess);
    // Function 2 writes r21 on both sides of its branch but r23 on one side only, so r23 is
    // missing here. Function 1 writes nothing itself and has r21 from its call.
    EXPECT_THAT(List(functions.GetKernelFunctionById(1)->registers.mustWrite), ElementsAre(21));

    ASSERT_EQ(ComputeLiveness(functions, kernel.GetRegisterCount(), {}), kSuccess);
    const CVorn4KernelFunction& first = *functions.GetKernelFunctionById(1);
    // r20 and r5 are each read on one side of the branch only, which is enough to make them live
    // at the entry.
    EXPECT_THAT(List(first.registers.liveIn), IsSupersetOf({5, 20}));
    EXPECT_FALSE(first.registers.liveIn.IsSet(21)) << "the callee writes it on all ways";
    // The main program reads r21 behind the call. Its own earlier write of r21 is replaced in the
    // callee unread and so is dead, whereas the write of r20 stays because function 2 reads it.
    EXPECT_TRUE(first.registers.liveOut.IsSet(21));
    EXPECT_TRUE(functions.registerMarks.IsSet(30));
    functions.ForEachFunction([](CVorn4KernelFunction& function) {
        RemoveDeadInstructions(function.GetGraph());
        return kSuccess;
    });
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        r20 = FMOV r2
        call 1
        r22 = FMOV r21
        USEREG r22
        end
        function 1:
            ret
    )"));
}

TEST(KernelLiveness, ReportsALackOfMemory) {
    std::vector<uint32_t> results;
    const lir_text::CKernel kernel(kText);
    const uint32_t registerCount = kernel.GetRegisterCount();
    // The unary plus turns each lambda into a function pointer, as the list needs elements of one
    // type.
    for (auto analyse : {+[](CVorn4KernelFunctionList&functions, uint32_t count) {
                             return ComputeMustWriteSets(functions, count);
                         },
             +[](CVorn4KernelFunctionList&functions, uint32_t count) {
                 return ComputeRegisterSummaries(functions, count);
             }}) {
        WithEachAllocationFailing([&] {
            kernel.GetFunctions().ForEachFunction([](CVorn4KernelFunction& function) {
                // Sets left by the run before could spare an allocation, whose failure would then
                // go untried.
                function.registers.ForEach([](CRegisterSet& set) { set.Delete(); });
                return kSuccess;
            });
            results.push_back(analyse(kernel.GetFunctions(), registerCount));
        });
        // The last run is the one that got all its memory. Its result is taken off, so that
        // whatever remains from both analyses must be kOutOfMemory.
        EXPECT_EQ(results.back(), kSuccess);
        results.pop_back();
    }
    EXPECT_THAT(results, testing::Each(kOutOfMemory));
}

} // namespace
} // namespace Dovr3D
