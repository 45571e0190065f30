// Follows a call into the function that it calls.
#pragma once

namespace Dovr3D {

class CVorn4KernelFunction;
class CVorn4LIRControlFlowGraph;
class CVorn4LIRInstruction;

// Answers the function that `call`, an instruction with IsCall, goes to. Null when the kernel has
// no such function: the kernel is malformed.
CVorn4KernelFunction* FindCalledFunction(
    const CVorn4LIRControlFlowGraph& graph, const CVorn4LIRInstruction& call);

} // namespace Dovr3D
