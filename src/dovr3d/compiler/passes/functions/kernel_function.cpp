/*
 * Turns one shader function into a control flow graph and keeps the register sets through which
 * calls are analysed across functions. Create runs Initialize, which has the decomposer write an
 * instruction list and builds the graph from it. The whole-kernel steps then work on that graph:
 * ComputeRegisterUsage must have run for a function and its callees before
 * AccumulateCalleeRegisterUsage merges their sets. The graph works with the owner's pool and SSA
 * table, so the owner must outlive the function.
 */
#include "dovr3d/compiler/passes/functions/kernel_function.h"

#include <algorithm>

#include "containers/release.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/functions/shader_decomposer.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/graph_builder.h"
#include "dovr3d/compiler/passes/graph/register_collection.h"
#include "dovr3d/compiler/passes/liveness/register_sets.h"
#include "dovr3d/il/shader_function.h"
#include "services/result.h"

namespace Dovr3D {

CVorn4KernelFunction::CVorn4KernelFunction(
    CVorn4KernelFunctionList& owner, CShaderFunction* function)
    : owner_(owner), function_(function) {}

CVorn4KernelFunction::~CVorn4KernelFunction() {
    ReleaseRegisterMap();
    SafeRelease(graph_);
}

// Hands out the object with one reference, which belongs to the caller. If Initialize fails, that
// reference is dropped here and the caller has nothing to release.
uint32_t CVorn4KernelFunction::Create(CVorn4KernelFunctionList& owner, CShaderFunction* function,
    IShaderDecomposer& decomposer, CVorn4KernelFunction*& out) {
    out = new CVorn4KernelFunction(owner, function);
    if (!out)
        return kOutOfMemory;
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
    CVorn4LIRInstructionList* instructions;
    uint32_t result = CVorn4LIRInstructionList::Create(owner_.GetPool(), instructions);
    if (Succeeded(result)) {
        result = function_ ? decomposer.DecomposeFunction(*function_, *instructions)
                           : decomposer.DecomposeDefaultKernel(*instructions);
    }
    if (Succeeded(result)) {
        const bool hasSiblings =
            owner_.GetCompileFlags().analyses & SKernelCompileFlags::kDominatorSiblings;
        result = BuildGraph(*graph_, *instructions, !hasSiblings);
    }
    // Needed only to build the graph, so it goes on success and on failure alike.
    SafeRelease(instructions);
    return result;
}

bool CVorn4KernelFunction::IsMainProgram() const {
    // A kernel without functions consists of this one alone, which makes it the main program.
    return !function_ || function_->IsMainFunction();
}

bool CVorn4KernelFunction::IsRecursive() const {
    return function_ && function_->GetCallGraph().isRecursive;
}

uint32_t CVorn4KernelFunction::GetCallSiteCount() const {
    return function_ ? function_->GetCallGraph().callSiteCount : 0;
}

// Walks a worklist that starts with this function and grows by the interface bodies it meets. If F
// calls body B and B calls the ordinary function C, the worklist becomes F, B and the result is C.
uint32_t CVorn4KernelFunction::GetCallees(CFunctionArray& callees) const {
    if (!function_)
        return kSuccess;
    // The bodies of functions called through an interface have become part of this function, and so
    // have their calls. Bodies may call each other in a circle.
    Ktl::CDynamicArray<CShaderFunction*, CAllocator> parts;
    if (!parts.Append(function_))
        return kOutOfMemory;
    // Goes by index and reads the size anew, because the loop appends to the list it walks.
    for (uint32_t i = 0; i < parts.GetSize(); ++i) {
        for (CShaderFunction* called : parts.GetElement(i)->GetCallees()) {
            if (!called)
                continue;
            if (called->GetKind() == EFunctionKind::InterfaceBody) {
                // A body already in the list isn't queued again, which ends the walk even when
                // bodies form a circle.
                if (std::find(parts.begin(), parts.end(), called) == parts.end() &&
                    !parts.Append(called))
                    return kOutOfMemory;
                continue;
            }
            // Null for a function that wasn't compiled and for the main program, so neither is
            // listed.
            CVorn4KernelFunction* const callee = owner_.GetKernelFunctionById(called->GetNumber());
            if (callee && std::find(callees.begin(), callees.end(), callee) == callees.end() &&
                !callees.Append(callee))
                return kOutOfMemory;
        }
    }
    return kSuccess;
}

uint32_t CVorn4KernelFunction::CreateRegisterMap(uint32_t registerCount) {
    ReleaseRegisterMap();
    registerMap_ = new CRegisterMap(registerCount);
    // An array smaller than requested counts as a failed allocation, just like a null one.
    if (registerMap_ && registerMap_->GetSize() >= registerCount) {
        std::fill(registerMap_->begin(), registerMap_->end(), kNoRegister);
        return kSuccess;
    }
    ReleaseRegisterMap();
    return kOutOfMemory;
}

void CVorn4KernelFunction::ReleaseRegisterMap() {
    Ktl::SafeDelete(registerMap_);
}

// ---- Registers

namespace {

bool UniteAll(CRegisterSet& set, const CRegisterSet& other) {
    set.Union(other);
    // A set left smaller than the one merged into it may lack some registers; the caller reports
    // that as out of memory.
    return set.GetSize() >= other.GetSize();
}

} // namespace

uint32_t CVorn4KernelFunction::ComputeRegisterUsage(uint32_t registerCount) {
    SRegisterUse& use = registers;
    for (CRegisterSet* set : {&use.writtenGeneral, &use.writtenFlags, &use.readGeneral,
             &use.readFlags, &use.allWritten, &use.allRead}) {
        if (!set->Resize(registerCount))
            return kOutOfMemory;
        // Registers from an earlier run must not survive, since the sets are only added to from
        // here on.
        set->Clear();
    }
    uint32_t result = CollectWrittenRegisters(*graph_, use.writtenGeneral, use.writtenFlags);
    if (Succeeded(result))
        result = CollectReadRegisters(*graph_, use.readGeneral, use.readFlags);
    if (!Succeeded(result))
        return result;
    // The totals begin with the function's own registers, general and flags together: if it writes
    // 5 as general and 7 as flags, allWritten is {5, 7}.
    const bool isComplete = UniteAll(use.allWritten, use.writtenGeneral) &&
                            UniteAll(use.allWritten, use.writtenFlags) &&
                            UniteAll(use.allRead, use.readGeneral) &&
                            UniteAll(use.allRead, use.readFlags);
    return isComplete ? kSuccess : kOutOfMemory;
}

// Merges one level of calls, so the caller repeats it over all functions until a round changes
// nothing. If A calls B and B calls C, and A is visited first, C's registers reach B in the first
// round and A in the second. It doesn't reset the flag itself, so the flag must be false when a
// round begins.
uint32_t CVorn4KernelFunction::AccumulateCalleeRegisterUsage(bool& changed) {
    CFunctionArray callees;
    const uint32_t result = GetCallees(callees);
    for (uint32_t i = 0; Succeeded(result) && i < callees.GetSize(); ++i) {
        const SRegisterUse& use = callees.GetElement(i)->registers;
        if (!AddRegisters(registers.allWritten, use.allWritten, changed) ||
            !AddRegisters(registers.allRead, use.allRead, changed))
            return kOutOfMemory;
    }
    return result;
}

// The summary of the function and the sets of its blocks go together, so that no block keeps a
// result the function has lost.
void CVorn4KernelFunction::ClearMustWriteSets() {
    registers.mustWrite.Delete();
    for (CVorn4LIRBasicBlock* block : graph_->GetBlocks())
        block->mustWrite.Delete();
}

void CVorn4KernelFunction::ClearLiveSets() {
    for (CRegisterSet* set :
        {&registers.liveIn, &registers.liveInFlags, &registers.liveOut, &registers.liveOutFlags})
        set->Delete();
    for (CVorn4LIRBasicBlock* block : graph_->GetBlocks())
        block->live.Clear();
}

} // namespace Dovr3D
