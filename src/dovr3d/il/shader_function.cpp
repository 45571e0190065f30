#include "dovr3d/il/shader_function.h"

#include <algorithm>

namespace Dovr3D {

uint32_t CShaderFunction::AddFunctionReference(
    CShaderFunction* function, CFunctionArray& functions) {
    const bool isThere = std::find(functions.begin(), functions.end(), function) != functions.end();
    return isThere || functions.Append(function) ? kSuccess : kOutOfMemory;
}

void CShaderFunction::ResetCallGraph() {
    callGraph_ = {};
    cycleStart_ = nullptr;
    callers_.Delete();
    callees_.Delete();
}

// What a walk through the calls below a function found. The depths count from the main program.
struct CShaderFunction::SCallDepths {
    uint32_t depth;
    uint32_t bodyDepth;
    bool isRecursive = false;
    // The outermost function that is still being walked and that calls from here come back to, or
    // null.
    const CShaderFunction* cycleStart = nullptr;

    void Add(const SCallDepths& callee) {
        depth = std::max(depth, callee.depth);
        bodyDepth = std::max(bodyDepth, callee.bodyDepth);
        isRecursive |= callee.isRecursive;
        if (callee.cycleStart && (!cycleStart || callee.cycleStart->callGraph_.activeDepth <
                                                     cycleStart->callGraph_.activeDepth))
            cycleStart = callee.cycleStart;
    }
};

void CShaderFunction::ComputeCallDepths() {
    WalkCalls(0, 0);
}

CShaderFunction::SCallDepths CShaderFunction::WalkCalls(uint32_t depth, uint32_t bodyDepth) {
    SCallGraph& graph = callGraph_;
    graph.isReachable = true;
    if (graph.activeDepth != 0) {
        // The call that leads here closes a cycle. It isn't followed and counts for nothing.
        const uint32_t ownBodyDepth = kind_ == EFunctionKind::InterfaceBody ? 0 : 1;
        return {depth - 1, bodyDepth - ownBodyDepth, true, this};
    }
    if (graph.isDone) {
        // A cycle whose start is no longer being walked doesn't include the caller.
        const bool isCycleOpen = cycleStart_ && cycleStart_->callGraph_.activeDepth != 0;
        return {depth + graph.callHeight, bodyDepth + graph.bodyCallHeight, graph.isRecursive,
            isCycleOpen ? cycleStart_ : nullptr};
    }

    graph.activeDepth = depth;
    SCallDepths found{depth, bodyDepth};
    for (CShaderFunction* callee : callees_) {
        const uint32_t calleeBodyDepth = callee->kind_ == EFunctionKind::InterfaceBody ? 0 : 1;
        found.Add(callee->WalkCalls(depth + 1, bodyDepth + calleeBodyDepth));
    }
    cycleStart_ = found.cycleStart;
    if (cycleStart_) {
        graph.isInCycle = true;
        graph.cycleDistance = depth + 1 - cycleStart_->callGraph_.activeDepth;
    }
    graph.callHeight = found.depth - depth;
    graph.bodyCallHeight = found.bodyDepth - bodyDepth;
    graph.isRecursive = found.isRecursive;
    graph.activeDepth = 0;
    graph.isDone = true;
    // Callers above the start of a cycle take no part in it.
    if (found.cycleStart == this)
        found.cycleStart = nullptr;
    return found;
}

} // namespace Dovr3D
