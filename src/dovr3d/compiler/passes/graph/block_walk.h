// The way most passes go through a graph.
#pragma once

#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

// Visits each block that can run before those behind it, until `visit` answers a failure.
template <class Visit>
uint32_t VisitBlocksInOrder(CVorn4LIRControlFlowGraph& graph, Visit visit) {
    uint32_t result = kSuccess;
    for (uint32_t i = graph.forwardPostorder.GetSize(); i-- && Succeeded(result);) {
        CVorn4LIRBasicBlock* const block =
            graph.FindBlockById(graph.forwardPostorder.GetElement(i));
        result = block ? visit(*block) : kInvalidRequest;
    }
    return result;
}

} // namespace Dovr3D
