/*
 * Replaces calls with the bodies of the subroutines they lead to, in one round or two. A round
 * first writes a plan for each function, the number of its calls to replace, then descends from
 * the main function and carries the plans out. The call graph is rebuilt after a round, so that
 * the second one plans with the counts that the first has left. The descent leaves out interface
 * bodies and functions in a cycle, which keep their calls.
 */
#include "dovr3d/compiler/kernels/il_passes/calls/inlining.h"

#include <utility>

#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

namespace Dovr3D {

namespace {

// The most instructions that a function may grow to: no kernel comes of a longer one. Calls within
// calls can take it there quickly.
constexpr uint32_t kLongestFunction = 1 << 16;

uint32_t GetSize(const CShaderFunction& function) {
    return function.GetInstructions()->GetInstructionCount();
}

// The bodies behind an interface call may stand in a kernel only once.
bool IsInlinable(const CShaderFunction& function) {
    const CShaderFunction::SCallGraph& calls = function.GetCallGraph();
    // The body is scanned only when there is more than one call site, as a single call moves the
    // interface call instead of doubling it.
    for (uint32_t i = 0; calls.callSiteCount > 1 && i < GetSize(function); ++i) {
        if (function.GetInstructions()->GetOpcode(i) == EShaderOpcode::InterfaceCall)
            return false;
    }
    return function.GetKind() == EFunctionKind::Subroutine && !calls.isInCycle;
}

class CInliner {
public:
    CInliner(CShader& shader, const SInlineOptions& options)
        : shader_(shader), functions_(shader.GetData().functions), options_(options) {}
    uint32_t Run();

private:
    struct SPlan {
        // How many more of the function's calls are to be replaced.
        uint32_t calls;
        bool isVisited;
    };
    SPlan& GetPlan(const CShaderFunction& function) {
        return plans_.GetElement(function.GetPosition());
    }

    void PlanByCallCount(uint32_t mostCalls);
    void PlanWithinBudget();
    // The smallest function that may be inlined and has no plan yet.
    CShaderFunction* FindSmallest();
    uint32_t CarryOut();
    // Carries out the plans in the function's callees first, then in the function.
    uint32_t InlineInto(CShaderFunction& function);

    CShader& shader_;
    const CShaderFunctionsMap& functions_;
    const SInlineOptions& options_;
    Ktl::CDynamicArray<SPlan, CAllocator> plans_;
};

uint32_t CInliner::Run() {
    const bool inlinesAll = options_.mode == EInlineMode::Always;
    if (inlinesAll && shader_.GetMainFunction()->GetCallGraph().isRecursive)
        return kInvalidRequest;
    if (!plans_.Resize(functions_.GetFunctionCount()))
        return kOutOfMemory;
    PlanByCallCount(inlinesAll ? UINT32_MAX : 1);
    const uint32_t result = CarryOut();
    if (!Succeeded(result) || inlinesAll)
        return result;
    PlanWithinBudget();
    return CarryOut();
}

void CInliner::PlanByCallCount(uint32_t mostCalls) {
    for (uint32_t i = 0; i < functions_.GetFunctionCount(); ++i) {
        const uint32_t calls = functions_.GetFunction(i)->GetCallGraph().callSiteCount;
        plans_.GetElement(i) = {calls <= mostCalls ? calls : 0, false};
    }
}

// A plan of zero calls counts as no plan. Among equal sizes the function at the highest position
// wins.
CShaderFunction* CInliner::FindSmallest() {
    CShaderFunction* smallest = nullptr;
    for (uint32_t i = functions_.GetFunctionCount(); i--;) {
        CShaderFunction& function = *functions_.GetFunction(i);
        if (function.GetCallGraph().callSiteCount && !GetPlan(function).calls &&
            (!smallest || GetSize(function) < GetSize(*smallest)) && IsInlinable(function))
            smallest = &function;
    }
    return smallest;
}

// Starts from the size of all reachable functions and spends what the budget leaves on the
// smallest subroutines first. With a total of 480, a budget of 512 and an overhead of 4, a
// subroutine of 20 with three calls gets one replaced: the total becomes 496, and another 20 would
// exceed the budget.
void CInliner::PlanWithinBudget() {
    int64_t total = 0;
    for (uint32_t i = 0; i < functions_.GetFunctionCount(); ++i) {
        const CShaderFunction& function = *functions_.GetFunction(i);
        total += function.GetCallGraph().isReachable ? GetSize(function) : 0;
        // Also clears isVisited, without which the second round would stop at the main function.
        plans_.GetElement(i) = {};
    }
    while (const CShaderFunction* function = FindSmallest()) {
        const int64_t size = GetSize(*function);
        // No smaller candidate is left, so the search can end. Passing this test also means that
        // at least one call gets planned, so FindSmallest doesn't return the same function again.
        if (total + size > options_.budget)
            break;
        // Replacing the last call makes no code longer, as the subroutine itself goes.
        uint32_t& planned = GetPlan(*function).calls;
        const uint32_t calls = function->GetCallGraph().callSiteCount;
        for (; planned + 1 < calls && total + size <= options_.budget; ++planned)
            total += size - options_.callOverhead;
        if (planned + 1 == calls) {
            total -= options_.callOverhead;
            ++planned;
        }
    }
}

uint32_t CInliner::CarryOut() {
    const uint32_t result = InlineInto(*shader_.GetMainFunction());
    return Succeeded(result) ? BuildCallGraph(shader_) : result;
}

uint32_t CInliner::InlineInto(CShaderFunction& function) {
    if (std::exchange(GetPlan(function).isVisited, true))
        return kSuccess;
    // Callees come first, so that a body is copied with its own calls already replaced.
    for (CShaderFunction* callee : function.GetCallees()) {
        if (callee->GetKind() == EFunctionKind::InterfaceBody || callee->GetCallGraph().isInCycle)
            continue;
        if (const uint32_t result = InlineInto(*callee); !Succeeded(result))
            return result;
    }
    return RewriteFunction(function, [&](CListRewrite& list) {
        for (uint32_t i = 0, size = list.GetCount(); i < list.GetCount(); ++i) {
            const CShaderFunction* callee =
                list.GetOpcode(i) == EShaderOpcode::Call
                    ? functions_.FindFunction(list.Read(i).GetLabelIndex())
                    : nullptr;
            if (!callee || !GetPlan(*callee).calls || !IsInlinable(*callee)) {
                list.Copy(i);
                continue;
            }
            // The plan is used up in the order in which calls are met; once it is at zero, further
            // calls are copied as they are.
            --GetPlan(*callee).calls;
            // Checked before the copy: 60000 instructions and a callee of 6000 make 66000, beyond
            // the 65536 allowed.
            size += GetSize(*callee);
            if (list.Report(size <= kLongestFunction ? kSuccess : kInvalidRequest))
                list.CopyBody(*callee);
        }
    });
}

} // namespace

uint32_t InlineFunctions(CShader& shader, const SInlineOptions& options) {
    return options.mode == EInlineMode::Never ? kSuccess : CInliner(shader, options).Run();
}

} // namespace Dovr3D
