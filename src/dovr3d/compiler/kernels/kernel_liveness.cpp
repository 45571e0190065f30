/*
 * Runs the analyses of single control flow graphs over a whole kernel and repeats them where a
 * result in one function can change that of another. RepeatUntilStable drives all three: each
 * starts from sets that are cleared or computed afresh, and the functions themselves carry the
 * results from round to round. The must-write sets have to be there before the liveness. Liveness
 * ends with one more walk under other options, after which empty writes are replaced.
 */
#include "dovr3d/compiler/kernels/kernel_liveness.h"

#include <utility>

#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/liveness/empty_writes.h"
#include "dovr3d/compiler/passes/liveness/must_write_sets.h"

namespace Dovr3D {

namespace {

// The visit must set `changed` when it finds something new and leave it alone otherwise. At least
// one round runs, and the last one is the round that finds nothing; a failure ends the loop and is
// passed on.
template <class Visit>
uint32_t RepeatUntilStable(CVorn4KernelFunctionList& kernel, Visit visit) {
    uint32_t result = kSuccess;
    for (bool changed = true; Succeeded(result) && std::exchange(changed, false);) {
        result = kernel.ForEachFunction(
            [&](CVorn4KernelFunction& function) { return visit(function, changed); });
    }
    return result;
}

// Whether one walk against the code is not enough. For a single block it is, unless samples lose
// what nobody needs: what a sample answers is settled for the code behind it only once the walk has
// passed the sample.
bool NeedsRounds(CVorn4KernelFunctionList& kernel, const SLivenessOptions& options) {
    return options.prunesSamples || kernel.GetFunctions().GetSize() != 1 ||
           kernel.GetMainFunction()->GetGraph().GetBlockCount() != 1;
}

} // namespace

uint32_t ComputeMustWriteSets(CVorn4KernelFunctionList& kernel, uint32_t registerCount) {
    kernel.ForEachFunction([](CVorn4KernelFunction& function) {
        function.ClearMustWriteSets();
        return kSuccess;
    });
    // Only callers use these sets, and nobody calls the main program.
    return RepeatUntilStable(kernel, [&](CVorn4KernelFunction& function, bool& changed) {
        return function.IsMainProgram()
                   ? kSuccess
                   : ComputeMustWriteSets(function.GetGraph(), registerCount, changed);
    });
}

uint32_t ComputeLiveness(
    CVorn4KernelFunctionList& kernel, uint32_t registerCount, const SLivenessOptions& options) {
    SLivenessWorkspace workspace;
    uint32_t result = workspace.Initialize(registerCount);
    // A failure of the workspace is reported as lack of memory too, whatever its own code was.
    if (!Succeeded(result) || !kernel.registerMarks.Resize(registerCount))
        return kOutOfMemory;
    kernel.registerMarks.Clear();
    kernel.ForEachFunction([](CVorn4KernelFunction& function) {
        function.ClearLiveSets();
        return kSuccess;
    });

    SLivenessOptions round = options;
    // The sets still grow during these rounds, so siblings collected from them would be
    // incomplete.
    round.isFinal = round.collectsSiblings = false;
    // Holds `round` by reference, so the options set further down reach the final walk through
    // this same lambda.
    const auto compute = [&](CVorn4KernelFunction& function, bool& changed) {
        return ComputeComponentLiveness(function.GetGraph(), workspace, round, changed);
    };
    const bool needsRounds = NeedsRounds(kernel, options);
    if (needsRounds)
        result = RepeatUntilStable(kernel, compute);
    if (!Succeeded(result))
        return result;

    round = options;
    round.isFinal = true;
    round.isOnlyWalk = !needsRounds;
    // The sets are stable by now, or a single walk settles them, so changes call for no further
    // round.
    bool ignored = false;
    result = kernel.ForEachFunction(
        [&](CVorn4KernelFunction& function) { return compute(function, ignored); });
    if (!Succeeded(result))
        return result;
    return kernel.ForEachFunction(
        [](CVorn4KernelFunction& function) { return ReplaceEmptyWrites(function.GetGraph()); });
}

uint32_t ComputeRegisterSummaries(CVorn4KernelFunctionList& kernel, uint32_t registerCount) {
    const uint32_t result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
        return function.ComputeRegisterUsage(registerCount);
    });
    if (!Succeeded(result))
        return result;
    // If A calls B and B calls C, and A is visited first, A gets what C uses only in the second
    // round, after B has taken it over.
    return RepeatUntilStable(kernel, [](CVorn4KernelFunction& function, bool& changed) {
        return function.AccumulateCalleeRegisterUsage(changed);
    });
}

} // namespace Dovr3D
