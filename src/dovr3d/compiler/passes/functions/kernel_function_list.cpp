/*
 * Builds and owns everything that the compilation of one kernel shares. Initialize checks the pool
 * and makes the SSA table first, because the graphs are created with both; then it compiles the
 * interface bodies and last the reachable functions. Ordinary functions are kept by their position
 * in the shader and interface bodies in a hash table by their number, which is why there are two
 * lookups. The first failure ends the work, and Create drops the whole list.
 */
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"

#include <algorithm>
#include <utility>

#include "containers/release.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/kernel_content.h"
#include "dovr3d/shaders/shader.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kSubroutineBuckets = 53;
constexpr uint32_t kNoInstructionPool = 0x10002;

} // namespace

CVorn4KernelFunctionList::CVorn4KernelFunctionList(
    const SPlatformDescriptor& descriptor, CShader* shader, const SKernelCompileFlags& flags)
    : descriptor_(descriptor), shader_(shader), flags_(flags), subroutines_(kSubroutineBuckets) {}

// The functions go before the SSA table, and the pool goes last as a member, because the graphs
// were created with pointers to both.
CVorn4KernelFunctionList::~CVorn4KernelFunctionList() {
    for (uint32_t i = functions_.GetSize(); i--;)
        SafeRelease(functions_.GetElement(i));
    for (const auto& entry : subroutines_) {
        CVorn4KernelFunction* subroutine = entry.GetValue();
        SafeRelease(subroutine);
    }
    Ktl::SafeDelete(ssa_);
}

uint32_t CVorn4KernelFunctionList::Create(const SPlatformDescriptor& descriptor, CShader* shader,
    const SKernelCompileFlags& flags, IShaderDecomposer& decomposer,
    CVorn4KernelFunctionList*& out) {
    out = new CVorn4KernelFunctionList(descriptor, shader, flags);
    if (!out)
        return kOutOfMemory;
    out->IncRefCount();
    const uint32_t result = out->Initialize(decomposer);
    if (!Succeeded(result))
        SafeRelease(out);
    return result;
}

uint32_t CVorn4KernelFunctionList::Initialize(IShaderDecomposer& decomposer) {
    if (!pool_.IsInitialized())
        return kNoInstructionPool;
    // Starts without room for registers; their number isn't known before the functions are
    // compiled.
    ssa_ = new CVorn4SSAMappingTable(0);
    if (!ssa_)
        return kOutOfMemory;
    if (!shader_)
        return AddFunction(nullptr, 0, decomposer);

    // Interface bodies come first: the graphs of the other functions take in copies of theirs.
    uint32_t result = CompileInterfaceBodies(decomposer);
    const CShaderFunctionsMap& functions = shader_->GetData().functions;
    for (uint32_t i = 0; Succeeded(result) && i < functions.GetFunctionCount(); ++i) {
        CShaderFunction* const function = functions.GetFunction(i);
        // An unreachable function leaves its slot empty instead of moving the later ones up: with
        // function 1 unreachable, function 2 still lands in slot 2. Code that walks the array must
        // expect null.
        if (function->GetCallGraph().isReachable)
            result = AddFunction(function, i, decomposer);
    }
    return result;
}

uint32_t CVorn4KernelFunctionList::AddFunction(
    CShaderFunction* function, uint32_t position, IShaderDecomposer& decomposer) {
    CVorn4KernelFunction* compiled;
    const uint32_t result = CVorn4KernelFunction::Create(*this, function, decomposer, compiled);
    // On success the array takes over the reference that Create made. A failed Create has already
    // released its object, so only a failed store needs a release here.
    if (!Succeeded(result) || functions_.SetElement(position, compiled))
        return result;
    SafeRelease(compiled);
    return kOutOfMemory;
}

// Goes over the bodies in rounds. If A calls B and is listed first, round one puts A off and
// compiles B, and round two compiles A. A body that calls itself waits for itself and ends in
// kInvalidRequest.
uint32_t CVorn4KernelFunctionList::CompileInterfaceBodies(IShaderDecomposer& decomposer) {
    const CShaderFunctionsMap& bodies = shader_->GetData().interfaceBodies;
    // A null callee counts as missing for good, while an ordinary function never holds a body up.
    const auto isMissing = [&](const CShaderFunction* function) {
        return !function || (function->GetKind() == EFunctionKind::InterfaceBody &&
                                !GetSubroutine(function->GetNumber()));
    };
    // A body is compiled once all the bodies that it calls are there.
    for (bool isWaiting = true; std::exchange(isWaiting, false);) {
        bool hasProgress = false;
        for (uint32_t i = 0; i < bodies.GetFunctionCount(); ++i) {
            CShaderFunction& body = *bodies.GetFunction(i);
            // The last test also passes over bodies that an earlier round has compiled.
            if (!body.GetCallGraph().isReachable || body.IsUnreachable() || !isMissing(&body))
                continue;
            const CShaderFunction::CFunctionArray& callees = body.GetCallees();
            if (std::any_of(callees.begin(), callees.end(), isMissing)) {
                isWaiting = true;
                continue;
            }
            CVorn4KernelFunction* compiled;
            const uint32_t result =
                CVorn4KernelFunction::Create(*this, &body, decomposer, compiled);
            if (!Succeeded(result))
                return result;
            if (!subroutines_.Add(body.GetNumber(), compiled)) {
                SafeRelease(compiled);
                return kOutOfMemory;
            }
            hasProgress = true;
        }
        // The function bodies that are left wait for each other, or for one that is never compiled.
        if (isWaiting && !hasProgress)
            return kInvalidRequest;
    }
    return kSuccess;
}

CVorn4KernelFunction* CVorn4KernelFunctionList::GetMainFunction() const {
    // Slot 0 is the main program because AddFunction stores by the shader's position, or at 0 when
    // there is no shader.
    return functions_.GetElement(0);
}

CVorn4KernelFunction* CVorn4KernelFunctionList::GetKernelFunctionById(uint32_t id) const {
    // Starting behind slot 0 leaves out the main program. It also makes the shader function below
    // non-null, as only slot 0 can hold a kernel function without one.
    for (uint32_t i = 1; i < functions_.GetSize(); ++i) {
        CVorn4KernelFunction* const function = functions_.GetElement(i);
        if (function && function->GetShaderFunction()->GetNumber() == id)
            return function;
    }
    return nullptr;
}

CVorn4KernelFunction* CVorn4KernelFunctionList::GetSubroutine(uint32_t id) const {
    // Remains the answer when the table has no such number; CompileInterfaceBodies relies on that
    // null to see what is still to be compiled.
    CVorn4KernelFunction* subroutine = nullptr;
    subroutines_.Get(id, subroutine);
    return subroutine;
}

uint32_t CVorn4KernelFunctionList::FindWrittenRegister(uint32_t reg) const {
    // Searches from the last function to the first and takes the first register that differs.
    // Getting the given register back means that nothing was found, and empty slots are treated
    // the same way.
    for (uint32_t i = functions_.GetSize(); i--;) {
        const CVorn4KernelFunction* const function = functions_.GetElement(i);
        const uint32_t found = function ? FindSyncResultRegister(function->GetGraph(), reg) : reg;
        if (found != reg)
            return found;
    }
    return reg;
}

} // namespace Dovr3D
