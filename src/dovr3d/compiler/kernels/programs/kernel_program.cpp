/*
 * Holds a program's kernel code and works out the registers and the memory that go with it. The
 * base class appends code to one binary stream. The derived class lays out the payload:
 * LayoutPushConstants takes registers from the symbol table for the direct constants, and
 * LayoutCallStack takes the next ones for the call stack and the return addresses, so the order of
 * these calls decides the register numbers. The scratch functions turn a count of registers into a
 * size in bytes, and RequireScratchSpace keeps the largest.
 */
#include "dovr3d/compiler/kernels/programs/kernel_program.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/shaders/shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

uint32_t CKernelProgram::WriteKernelBinary(std::span<const uint8_t> code) {
    void* place = binary_.Reserve(static_cast<uint32_t>(code.size()));
    if (!place)
        return kOutOfMemory;
    FastMemCopy(place, code.data(), code.size());
    return kSuccess;
}

uint32_t CKernelProgram::AppendKernel(CKernelStream& code) {
    // An alignment of 0 counts as 1, for the next line divides by it. 100 bytes at an alignment of
    // 64 reserve 128.
    const uint32_t alignment = std::max(target_.caps.kernelAlignment, 1u);
    const uint32_t size = (code.GetSize() + alignment - 1) / alignment * alignment;
    const uint8_t* const bytes = code.GetLinearBuffer();
    void* const place = bytes ? binary_.Reserve(size) : nullptr;
    if (!place)
        return kOutOfMemory;
    FastMemCopy(place, bytes, code.GetSize());
    return kSuccess;
}

void CKernelProgram::SetBreakpointAt(uint32_t offset) {
    constexpr uint32_t kIsCompact = 1u << 29;
    constexpr uint32_t kNativeBreakpoint = 1u << 30;
    constexpr uint32_t kCompactBreakpoint = 1u << 7;
    uint8_t* code = binary_.GetLinearBuffer();
    uint32_t word;
    // The sum is taken in 64 bits so that an offset near the top of the range cannot wrap and pass
    // the check.
    if (!code || uint64_t{offset} + sizeof word > binary_.GetSize())
        return;
    std::memcpy(&word, code + offset, sizeof word);
    // Bit 29 of the instruction's first doubleword tells whether it is compact, and the breakpoint
    // is bit 7 or bit 30 accordingly.
    word |= word & kIsCompact ? kCompactBreakpoint : kNativeBreakpoint;
    std::memcpy(code + offset, &word, sizeof word);
}

SStageSetup CVorn6KernelProgram::MakeStageSetup(const CShader& shader) const {
    const SProgramTarget& target = GetTarget();
    return {target.adapter, target.descriptor, target.caps, GetShaderBindings(shader)};
}

uint32_t CVorn6KernelProgram::GetPushConstantPrologueCount() const {
    return static_cast<uint32_t>(std::popcount(pushConstantFlags_));
}

void CVorn6KernelProgram::LayoutPushConstants(
    const CShader& shader, uint32_t flags, CVorn4ShaderSymbolTable& symbols, uint32_t multiplier) {
    static_assert(
        std::tuple_size_v<decltype(pushConstants_)> == SShaderData::kDirectConstantCount + 2);
    const CShaderFiniteDecl& constants = shader.GetSharedData().directConstants;
    pushConstantFlags_ = flags;
    pushConstantCount_ = 0;
    // With a multiplier of 1 both constants of a pair map to one register. With 2, constant 4 maps
    // to the first register taken and constant 5 to the second.
    const auto pushPair = [&](uint32_t first) {
        const uint32_t reg = symbols.TakePayloadRegisters(multiplier);
        for (const uint32_t constant : {first, first + 1}) {
            pushConstants_[pushConstantCount_++] = constant;
            symbols.directConstants.Set(reg + constant % multiplier, constant);
        }
    };
    for (uint32_t first = 0; first <= constants.GetHighestIndex(); first += 2) {
        if (constants.IsDeclared(first) || constants.IsDeclared(first + 1))
            pushPair(first);
    }
    // One prologue register and two of constants make three, so a pair is added. It begins two
    // behind the highest index: if that is 4, constant 5 was already pushed as its partner, and
    // the padding is 6 and 7.
    if (GetTarget().adapter.IsSet(EAdapterFlag::EvenPushConstants) &&
        (GetPushConstantPrologueCount() + GetPushConstantRegisterCount()) % 2)
        pushPair(constants.GetHighestIndex() + 2);
}

uint32_t CVorn6KernelProgram::LayoutCallStack(
    const CShader& shader, uint32_t multiplier, CVorn4ShaderSymbolTable& symbols) const {
    constexpr uint32_t kDeepestCall = 32;
    // Each call takes two elements of the call stack: where to go on, and which channels called.
    constexpr uint32_t kElementsPerCall = 2;
    const CShaderFunction* main = shader.GetMainFunction();
    const uint32_t callsPerRegister =
        GetTarget().caps.registerSize / (kElementsPerCall * sizeof(uint32_t));
    if (!main || !callsPerRegister)
        return kInvalidRequest;

    // The first element of the call stack is the stack's own pointer.
    const CShaderFunction::SCallGraph& calls = main->GetCallGraph();
    const uint32_t depth =
        calls.isRecursive ? kDeepestCall : std::min(calls.callHeight, kDeepestCall);
    // The stack's pointer takes part of one more call's place. At four calls a register, three
    // calls use 7 of 8 elements and fit one register, while four calls need two.
    const uint32_t stackSize =
        depth ? (depth + callsPerRegister) / callsPerRegister * multiplier : 0;
    symbols.callStack = {symbols.TakePayloadRegisters(stackSize), stackSize};

    // A function that cannot be entered again before it returns has a place of its own for the
    // return address. The passes leave payload registers where they are, and nothing else may live
    // in these.
    symbols.returnAddresses = {symbols.GetPayloadRegisterCount(), 0};
    const CShaderFunctionsMap& functions = shader.GetData().functions;
    CVorn4ShaderSymbolTable::SLocation next;
    for (uint32_t position = 1, places = 0; position < functions.GetFunctionCount(); ++position) {
        const CShaderFunction& function = *functions.GetFunction(position);
        if (!function.GetCallGraph().isReachable || function.GetCallGraph().isRecursive)
            continue;
        // At four calls a register the elements run 0, 2, 4, 6 and then 0 again, which takes a new
        // register. next lives outside the loop so that the functions in between share that
        // register.
        next.element = places++ % callsPerRegister * kElementsPerCall;
        if (!next.element) {
            next.reg = symbols.TakePayloadRegisters(multiplier);
            symbols.returnAddresses.count += multiplier;
        }
        if (const uint32_t result = symbols.InsertSymbol(function.GetNumber(), next);
            !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint64_t CVorn6KernelProgram::RoundScratchSpaceSize(uint32_t registers) const {
    const SKernelCaps& caps = GetTarget().caps;
    const uint64_t bytes = uint64_t{registers} * caps.registerSize;
    // The smallest size is taken as at least 1, for doubling 0 would never end. With 1024 as the
    // smallest, 3200 bytes become 4096.
    uint64_t size = bytes ? std::max(caps.smallestScratchSize, 1u) : 0;
    while (size < bytes)
        size *= 2;
    return size;
}

bool CVorn6KernelProgram::FindScratchSpaceSize(
    uint32_t registers, uint64_t mostInSteps, uint32_t& size) const {
    constexpr uint64_t kStep = 1024;
    const SKernelCaps& caps = GetTarget().caps;
    const bool isInSteps = GetTarget().adapter.IsSet(EAdapterFlag::LinearScratchSizes);
    // 160 registers of 32 bytes are 5120 bytes, which stay 5120 in steps but become 8192 by
    // doubling from 1024.
    const uint64_t rounded =
        isInSteps ? (uint64_t{registers} * caps.registerSize + kStep - 1) / kStep * kStep
                  : RoundScratchSpaceSize(registers);
    // Written even when the answer is false. Stepped sizes are held against mostInSteps and not
    // against the budget.
    size = static_cast<uint32_t>(rounded);
    return rounded <= (isInSteps ? mostInSteps : caps.scratchBudget);
}

uint32_t CVorn6KernelProgram::RequireScratchSpace(uint32_t registers) {
    const uint64_t size = RoundScratchSpaceSize(registers);
    if (size > GetTarget().caps.scratchBudget)
        return kInvalidRequest;
    // The size never shrinks, so a program with several kernels ends up with what the largest of
    // them needs.
    scratchSpaceSize_ = std::max(scratchSpaceSize_, static_cast<uint32_t>(size));
    return kSuccess;
}

} // namespace Dovr3D
