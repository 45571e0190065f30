// Visits the blocks of a function so that each comes behind all that dominate it. What a pass
// learns in a block holds until the walk leaves that block again.
#pragma once

#include <cstdint>

#include "containers/stack.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

// `enter` and `leave` are given the block; `leave` comes when all blocks that it dominates are
// done. `enter` answers a result word, and the first that is no success ends the walk.
template <class Enter, class Leave>
uint32_t WalkDominatorTree(CVorn4LIRControlFlowGraph& graph, Enter enter, Leave leave) {
    struct SStep {
        CVorn4LIRBasicBlock* block;
        uint32_t childrenLeft;
    };
    // Trees can be deeper than the thread's stack.
    Ktl::CStack<SStep, CAllocator> path;
    const auto descend = [&](CVorn4LIRBasicBlock* block) {
        const uint32_t result = enter(*block);
        if (!Succeeded(result))
            return result;
        return path.Push({block, block->dominatorChildren.GetSize()}) ? kSuccess : kOutOfMemory;
    };
    uint32_t result = graph.entry ? descend(graph.entry) : kSuccess;
    while (Succeeded(result) && !path.IsEmpty()) {
        SStep& step = *path.Begin();
        if (step.childrenLeft) {
            result = descend(step.block->dominatorChildren.GetElement(--step.childrenLeft));
            continue;
        }
        leave(*step.block);
        path.Pop();
    }
    return result;
}

} // namespace Dovr3D
