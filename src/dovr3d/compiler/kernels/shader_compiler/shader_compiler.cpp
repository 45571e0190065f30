/*
 * Takes a shader through the passes on its intermediate code, in a fixed order, and finalizes it.
 * CShaderCompile handles one program: it analyses it, resolves indices, simplifies conditionals,
 * structures the flow and at last deals with calls. Its steps share passes_, which Analyze fills
 * and the later ones read, and result_, which keeps the first failure. CShaderCompiler::Compile
 * runs it once for an ordinary shader; a hull shader is split, each phase is compiled by itself,
 * and the whole is finalized from the phases.
 */
#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"

#include <utility>

#include "dovr3d/compiler/kernels/il_passes/calls/call_depth_limit.h"
#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"
#include "dovr3d/compiler/kernels/il_passes/calls/conditional_calls.h"
#include "dovr3d/compiler/kernels/il_passes/calls/inlining.h"
#include "dovr3d/compiler/kernels/il_passes/calls/interface_calls.h"
#include "dovr3d/compiler/kernels/il_passes/flow/conditional_simplification.h"
#include "dovr3d/compiler/kernels/il_passes/flow/early_returns.h"
#include "dovr3d/compiler/kernels/il_passes/flow/if_conversion.h"
#include "dovr3d/compiler/kernels/il_passes/flow/single_case_switches.h"
#include "dovr3d/compiler/kernels/il_passes/flow/switch_lowering.h"
#include "dovr3d/compiler/kernels/il_passes/function_split.h"
#include "dovr3d/compiler/kernels/il_passes/indices/append_expansion.h"
#include "dovr3d/compiler/kernels/il_passes/indices/array_register_budget.h"
#include "dovr3d/compiler/kernels/il_passes/indices/array_scalarisation.h"
#include "dovr3d/compiler/kernels/il_passes/indices/constant_indices.h"
#include "dovr3d/compiler/kernels/il_passes/indices/unused_indexing.h"
#include "dovr3d/compiler/kernels/il_passes/instruction_combining.h"
#include "dovr3d/compiler/kernels/il_passes/loops/loop_unrolling.h"
#include "dovr3d/compiler/kernels/shader_compiler/pass_selection.h"
#include "dovr3d/shaders/hull_shader.h"
#include "services/float_environment.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

namespace {

using O = SShaderCompileOptions;

// One shader's way through the passes. After a failure none runs any more.
class CShaderCompile {
public:
    CShaderCompile(CShader& shader, const O& options, uint32_t generation, uint32_t unrollBudget)
        : shader_(shader), options_(options), isFromGeneration7_(generation >= kGeneration7),
          unrollBudget_(unrollBudget) {}

    // Analyze must come first: until it has run, passes_ is all false and most passes would be
    // skipped. Finalize is reached only if no pass has failed.
    uint32_t Run() {
        Analyze();
        ResolveIndices();
        SimplifyConditionals();
        StructureFlow();
        ResolveCalls();
        return Succeeded(result_) ? shader_.Finalize() : result_;
    }

private:
    template <class Pass, class... Arguments>
    void RunIf(bool isWanted, Pass pass, Arguments&&... arguments) {
        // The arguments are passed on as lvalues, so a pass can write to the caller's variables,
        // such as isChanged or passes_. They are evaluated even when the pass is skipped.
        if (isWanted && Succeeded(result_))
            result_ = pass(shader_, arguments...);
    }
    bool Allows(O::EPassFlags pass) const { return options_.passFlags & pass; }

    void Analyze();
    void ResolveIndices();
    void SimplifyConditionals();
    void StructureFlow();
    void ResolveCalls();

    CShader& shader_;
    const O& options_;
    const bool isFromGeneration7_;
    const uint32_t unrollBudget_;
    SPassSelection passes_;
    uint32_t result_ = kSuccess;
};

void CShaderCompile::Analyze() {
    result_ = shader_.Revalidate();
    RunIf(true, BuildFunctions);
    RunIf(true, BuildCallGraph);
    RunIf(true, SelectPasses, options_, passes_);
    // Written after a failure too; if SelectPasses was never reached, the count is still 0 and no
    // hint is given.
    shader_.GetData().hasEarlyDiscardHint = passes_.earlyDiscardCount != 0;
    shader_.GetData().discardCount = passes_.earlyDiscardCount;
}

// Unrolling alone leaves the indices that follow another register than the loop's counter.
void CShaderCompile::ResolveIndices() {
    RunIf(passes_.lowersConditionalCalls, LowerConditionalCalls);
    RunIf(Allows(O::kCombineInstructions), CombineILInstructions);
    RunIf(passes_.unrollsLoops, UnrollLoops,
        SUnrollLimits{options_.fullUnrollLimit, unrollBudget_, options_.partialUnrollFactor});
    bool isChanged = false;
    // Nobody reads isChanged here; the first round of SimplifyConditionals starts regardless of
    // it.
    RunIf(passes_.propagatesIndices, PropagateConstantIndices, isChanged);
    // Comes after unrolling and propagation, which can take away the last use of an index
    // register.
    RunIf(true, ClearUnusedIndexing);
    RunIf(Allows(O::kScalarizeIndexedTemporaries), ScalarizeIndexedTemporaries);
    RunIf(
        Allows(O::kPromoteIndexedTemporaries) && isFromGeneration7_, PromoteIndexedTemporaryArrays);
}

// When a branch is removed, more values are known, and those decide more branches. Each round takes
// instructions or index registers away, so this ends.
void CShaderCompile::SimplifyConditionals() {
    // The condition reads the flag and clears it, so another round needs a change made in this
    // one. After a failure RunIf skips the passes, nothing sets the flag again and the loop ends.
    for (bool isChanged = passes_.simplifiesConditionals; std::exchange(isChanged, false);) {
        RunIf(true, SimplifyConditionalExpressions, isChanged);
        // Propagation runs only if the simplification changed something, and clearing the flag
        // here leaves the next round to depend on propagation alone. Example: both change
        // something in round one; in round two the simplification finds nothing, propagation is
        // skipped and the loop ends. Without propagation, the simplification repeats until it
        // changes nothing.
        if (passes_.propagatesIndices)
            RunIf(std::exchange(isChanged, false), PropagateConstantIndices, isChanged);
    }
    RunIf(passes_.lowersSingleCaseSwitches, LowerSingleCaseSwitches);
    bool isChanged = false;
    // Once more for what the lowering of switches may have left behind; no loop follows, so the
    // flag goes unread.
    RunIf(passes_.simplifiesConditionals, SimplifyConditionalExpressions, isChanged);
}

// The flags date from Analyze, before unrolling and simplification, so a pass may find nothing
// left to work on. Predication goes first and therefore sees the branches as they are before
// returns and switches are rewritten.
void CShaderCompile::StructureFlow() {
    RunIf(passes_.predicatesBranches, PredicateShortBranches, options_.predicationLimit);
    RunIf(passes_.structuresReturns, StructureReturns);
    RunIf(passes_.lowersSwitches, LowerSwitches);
    RunIf(Allows(O::kExpandAppends), ExpandAppendInstructions);
}

void CShaderCompile::ResolveCalls() {
    // Some calls may have gone with their branches, others may have been unrolled.
    RunIf(passes_.hasCalls, BuildCallGraph);
    RunIf(passes_.hasCalls, LimitCallDepth);
    RunIf(passes_.hasCalls && isFromGeneration7_, ResolveInterfaceCalls);
    // Inlining comes last and so works on the calls as the depth limit and, from generation 7 on,
    // ResolveInterfaceCalls leave them.
    RunIf(passes_.inlinesFunctions, InlineFunctions, SInlineOptions{});
}

} // namespace

uint32_t CShaderCompiler::Create(
    uint32_t generation, const SKernelCaps& caps, CShaderCompiler*& out) {
    return CreateObject(out, generation, caps);
}

uint32_t CShaderCompiler::Compile(CShader& shader, const SShaderCompileOptions& options) const {
    const bool hasPhases = shader.GetStage() == EShaderStage::Hull;
    // A finalized shader is left as it is, so compiling it again does nothing. Being empty is no
    // reason to stop for a hull shader, whose code may lie in its phases.
    if (shader.IsFinalized() || (shader.IsEmpty() && !hasPhases))
        return kSuccess;
    // Lives until the function returns and so covers the passes of all phases.
    const CDefaultFloatEnvironment floatingPoint;
    const auto compile = [&](CShader& program) {
        // Each program gets an object of its own, so the selection and result of one phase don't
        // carry over to the next.
        return CShaderCompile(program, options, generation_, unrollBudget_).Run();
    };
    if (!hasPhases)
        return compile(shader);

    auto& hull = static_cast<CHullShader&>(shader);
    uint32_t result = hull.Split();
    if (Succeeded(result))
        result = hull.GetInfo().ForEachPhase(compile);
    // The phases have been finalized one by one in Run; the hull shader itself follows only if the
    // split and all of them succeeded.
    return Succeeded(result) ? hull.FinalizeFromPhases() : result;
}

} // namespace Dovr3D
