/*
 * Makes the program of a pixel shader, either by compiling it or by wrapping a precompiled kernel,
 * and answers questions about the result. Create checks the key and target, and Initialize then
 * chooses between the two ways. Both fill the same records of kernels, inputs and binding table,
 * so later callers need not tell them apart. PatchSamplerComparison changes the finished binary in
 * place and works from a saved copy of the unpatched code.
 */
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"

#include <algorithm>

#include "dovr3d/compiler/backend/codegen/comparison_rewrite.h"
#include "dovr3d/compiler/backend/codegen/pixel_context.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {

uint32_t CVorn6PixelShaderKernelProgram::Create(
    const SProgramTarget& target, const SKey& key, CVorn6PixelShaderKernelProgram*& out) {
    // Cleared first, so that the early answers below leave the caller a null pointer.
    out = nullptr;
    if (!key.shader)
        return kInvalidRequest;
    return IsServed(target) ? CreateObject(out, target, key) : kOutOfMemory;
}

SKernelCompileFlags CVorn6PixelShaderKernelProgram::GetCompileFlags(uint32_t generation) {
    using F = SKernelCompileFlags;
    constexpr uint32_t kScatteredConstants = 5u << F::kScatteredConstantModeShift;
    constexpr uint32_t kPasses = F::kCommonPasses | kScatteredConstants;
    // Without the dominator siblings a value would reach the second part of a conditional by a
    // copy, which leaves out the neighbours that a sample needs.
    if (generation == kGeneration6) {
        // Generation 6 places message payloads and analyzes uniform values; the other generations
        // get a different set of passes, while options and analyses are the same for both.
        return {.passes = kPasses | F::kPlaceMessagePayloads | F::kAnalyzeUniformValues,
            .options = F::kAllOptions,
            .analyses = F::kDominatorSiblings};
    }
    return {.passes = kPasses | F::kCoalesceJoins | F::kScalarizeUniformAtomics |
                      F::kFoldDoublePrecision | F::kSplitWideAlu,
        .options = F::kAllOptions,
        .analyses = F::kDominatorSiblings};
}

uint32_t CVorn6PixelShaderKernelProgram::Initialize() {
    // A precompiled kernel needs no code generator context, so this way leaves before one is
    // created.
    if (const SPrecompiledKernel* kernel = key_.shader->GetPrecompiledKernel())
        return WrapPrecompiledKernel(*kernel);
    CVorn4PixelShaderCodeGeneratorContext* context;
    uint32_t result = CVorn4PixelShaderCodeGeneratorContext::Create(
        MakeStageSetup(*key_.shader), key_.shader->GetData().inputs, context);
    if (Succeeded(result)) {
        const CProgramBuildScope scope(
            EMetricsTimer::CompilePixelShader, ETraceEvent::CompilePixelShader);
        // The program takes the binding table before Build, and the entry count from its own copy.
        bindingTable_ = context->GetBindingTable();
        bindingTableEntryCount_ = bindingTable_.GetEntryCount();
        result = Build(*context);
    }
    SafeRelease(context);
    return result;
}

uint32_t CVorn6PixelShaderKernelProgram::WrapPrecompiledKernel(const SPrecompiledKernel& kernel) {
    // In a precompiled kernel's binding table, entry 0 is for the resource that it may read, and
    // the render targets follow.
    bindingTable_.renderTargets = 1;
    bindingTableEntryCount_ = kernel.bindingTableEntryCount;
    // Only the barycentric sets are taken over; the other fields of inputs_ keep their defaults.
    std::ranges::copy(kernel.barycentricModes, inputs_.barycentricModes.begin());
    uint32_t offset = 0;
    for (const EPixelWidth width : kPixelWidths) {
        // The lists of a precompiled kernel begin with the widest width.
        const size_t i = kPixelWidths.size() - 1 - static_cast<uint32_t>(width);
        // isStraightLine is not named here and so stays false, which makes IsSingleProgramFlow
        // answer false for a program with a precompiled kernel present.
        Kernel(width) = {.isPresent = kernel.hasWidth[i] != 0,
            .offset = offset,
            .size = kernel.kernelSizes[i],
            .dispatchStartRegister = kernel.startRegisters[i]};
        // Offsets grow from the narrowest width although the lists begin with the widest. With
        // sizes {0, 300, 200}, Simd8 lies at 0 with 200 bytes, Simd16 at 200 with 300, and Simd32
        // at 500 with none.
        offset += kernel.kernelSizes[i];
    }
    return WriteKernelBinary({static_cast<const uint8_t*>(kernel.code), kernel.codeSize});
}

bool CVorn6PixelShaderKernelProgram::IsPrecompiled() const {
    return key_.shader->GetPrecompiledKernel() != nullptr;
}

bool CVorn6PixelShaderKernelProgram::IsSingleProgramFlow() const {
    // Absent kernels are passed over, as their isStraightLine says nothing. One present kernel
    // that branches is enough for false.
    return std::ranges::all_of(kernels_,
        [](const SPixelKernel& kernel) { return kernel.isStraightLine || !kernel.isPresent; });
}

bool CVorn6PixelShaderKernelProgram::UsesDiscard() const {
    return key_.shader->GetInfo().usesDiscard;
}

bool CVorn6PixelShaderKernelProgram::WritesCoverage() const {
    return key_.shader->GetInfo().writesCoverage;
}

bool CVorn6PixelShaderKernelProgram::HasPayloadPerHalf() const {
    return key_.shader->GetInfo().hasPayloadPerHalf;
}

bool CVorn6PixelShaderKernelProgram::CanBePatchedTo(SSamplerSpecialization specialization) const {
    const SSamplerSpecialization& own = key_.specialization;
    // Once a patch has closed the comparison in the key, the saved code still has it open, so a
    // non-empty copy serves as well as an open key.
    return own.isValid && own.filter == specialization.filter &&
           IsComparison(specialization.comparison) &&
           (own.comparison == kOpenComparison || unpatchedCode_.GetSize());
}

// Rewrites the code before it touches the key: if memory runs out, the key keeps its old
// specialization. A specialization that is not valid changes the key alone.
uint32_t CVorn6PixelShaderKernelProgram::PatchSamplerComparison(
    SSamplerSpecialization specialization) {
    const SPixelKernel& last = kernels_.back();
    // The kernels lie in order of width, so the end of the last one is the end of them all, even
    // when it is absent with size 0. What follows them in the binary is neither saved nor patched.
    const uint32_t size = std::min(last.offset + last.size, GetKernelBinary().GetSize());
    if (specialization.isValid && size) {
        // Patching gives a function to the comparisons that the compiler has left open. Afterwards
        // they look like any other, so the next patch begins with the unpatched code again.
        uint8_t* const code = GetKernelBinary().GetLinearBuffer();
        // Must be asked before Resize, which gives the copy its size and would make each patch
        // look like a later one.
        const bool isFirstPatch = !unpatchedCode_.GetSize();
        if (!code || !unpatchedCode_.Resize(size))
            return kOutOfMemory;
        if (isFirstPatch)
            FastMemCopy(unpatchedCode_.begin(), code, size);
        else
            FastMemCopy(code, unpatchedCode_.begin(), size);
        // Each kernel is rewritten within its own range, and one that reaches beyond the saved
        // size is left as it is.
        for (const SPixelKernel& kernel : kernels_) {
            if (kernel.offset + kernel.size <= size)
                RewriteComparisonConditions(
                    {code + kernel.offset, kernel.size}, 0, specialization.comparison);
        }
    }
    key_.specialization = specialization;
    return kSuccess;
}

// Sets one breakpoint at the start of each present kernel, since any of the widths may be the one
// that runs.
void CVorn6PixelShaderKernelProgram::SetBreakpoints() {
    for (const SPixelKernel& kernel : kernels_) {
        if (kernel.isPresent)
            SetBreakpointAt(kernel.offset);
    }
}

} // namespace Dovr3D
