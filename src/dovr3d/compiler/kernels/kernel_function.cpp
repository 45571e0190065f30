/*
 * Holds one function of a kernel as a control flow graph, together with a register map made on
 * request. Create builds the object and runs Initialize, which has the decomposer turn the
 * function into a list of instructions and builds the graph from that list. A null function stands
 * for the default kernel, which counts as the main program and has no call graph. The owner lends
 * its pool and tables, and is kept by reference.
 */
#include "dovr3d/compiler/kernels/kernel_function.h"

#include "containers/release.h"
#include "dovr3d/compiler/kernels/kernel_function_list.h"
#include "dovr3d/compiler/kernels/shader_decomposer.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/graph_builder.h"
#include "dovr3d/runtime/il/shader_function.h"
#include "services/result.h"

namespace Dovr3D {

CVorn4KernelFunction::CVorn4KernelFunction(
    CVorn4KernelFunctionList& owner, CShaderFunction* function)
    : owner_(owner), function_(function) {}

CVorn4KernelFunction::~CVorn4KernelFunction() {
    ReleaseRegisterMap();
    SafeRelease(graph_);
}

uint32_t CVorn4KernelFunction::Create(CVorn4KernelFunctionList& owner, CShaderFunction* function,
    IShaderDecomposer& decomposer, CVorn4KernelFunction*& out) {
    out = new CVorn4KernelFunction(owner, function);
    if (!out)
        return kOutOfMemory;
    // This reference goes to the caller on success. On failure it is released again below, which
    // gives up the half-built object.
    out->IncRefCount();
    const uint32_t result = out->Initialize(decomposer);
    if (!Succeeded(result))
        SafeRelease(out);
    return result;
}

uint32_t CVorn4KernelFunction::Initialize(IShaderDecomposer& decomposer) {
    graph_ = CVorn4LIRControlFlowGraph::Create({.pool = &owner_.GetPool(),
                                                   .descriptor = owner_.GetPlatformDescriptor(),
                                                   .shader = decomposer.GetStageShader(),
                                                   .ssa = &owner_.GetSSAMappingTable()},
        this);
    if (!graph_)
        return kOutOfMemory;
    // The list serves just to carry the instructions from the decomposer to the graph, so it is
    // released on success and on failure alike.
    CVorn4LIRInstructionList* instructions;
    uint32_t result = CVorn4LIRInstructionList::Create(owner_.GetPool(), instructions);
    if (Succeeded(result)) {
        result = function_ ? decomposer.DecomposeFunction(*function_, *instructions)
                           : decomposer.DecomposeDefaultKernel(*instructions);
    }
    if (Succeeded(result)) {
        // The flag is passed on inverted: BuildGraph receives true when it is not set.
        const bool hasSiblings =
            owner_.GetCompileFlags().flags3 & SKernelCompileFlags::kDominatorSiblings;
        result = BuildGraph(*graph_, *instructions, !hasSiblings);
    }
    SafeRelease(instructions);
    return result;
}

bool CVorn4KernelFunction::IsMainProgram() const {
    return !function_ || function_->IsMainFunction();
}

bool CVorn4KernelFunction::IsRecursive() const {
    return function_ && function_->GetCallGraph().isRecursive;
}

uint32_t CVorn4KernelFunction::GetCallSiteCount() const {
    return function_ ? function_->GetCallGraph().callSiteCount : 0;
}

uint32_t CVorn4KernelFunction::GetInstructionCount() const {
    // Needs the graph, so it may be called only after Initialize has created it.
    return graph_->GetInstructionCount();
}

uint32_t CVorn4KernelFunction::CreateRegisterMap(uint32_t registerCount) {
    // The old map goes first, so a failure leaves no map at all rather than one of the former
    // size.
    ReleaseRegisterMap();
    registerMap_ = new CRegisterMap(registerCount);
    // The map may exist and still be too small. A size below the requested count is treated as a
    // lack of memory.
    if (registerMap_ && registerMap_->GetSize() >= registerCount)
        return kSuccess;
    ReleaseRegisterMap();
    return kOutOfMemory;
}

void CVorn4KernelFunction::ReleaseRegisterMap() {
    Ktl::SafeDelete(registerMap_);
}

} // namespace Dovr3D
