#include "dovr3d/compiler/passes/graph/called_function.h"

#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

CVorn4KernelFunction* FindCalledFunction(
    const CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstruction& call) {
    const CVorn4KernelFunction* const caller = graph.GetFunction();
    const auto& function = static_cast<const CVorn4LIRFunctionInstruction&>(call);
    return caller ? caller->GetOwner().GetKernelFunctionById(function.GetFunctionId()) : nullptr;
}

} // namespace Dovr3D
