// Which widths a pixel shader gets. Eight pixels always work; each wider kernel is tried only when
// the narrower one came out well, and dropped when anything hinders it: too few registers, or a
// jump that is too long.

#include <algorithm>
#include <cassert>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/decomposers/pixel/interpolation_mode.h"
#include "dovr3d/compiler/decomposers/pixel/pixel_decomposer.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/il/block_nesting.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {

struct CVorn6PixelShaderKernelProgram::SBuild {
    CVorn4CodeGeneratorContext& context;
    // Whether the last kernel was rebuilt: what was too much for one width is too much for the
    // wider ones.
    bool isRebuilt = false;
    // About the kernel that was compiled last: how many values were alive at once, and how good its
    // schedule became.
    uint32_t firstBudget = 0;
    uint32_t cycleRatio = 0;
};

namespace {

using enum EShaderOpcode;

constexpr uint32_t kRowWidth = 16;

constexpr EKernelKind GetKernelKind(EPixelWidth width) {
    return width == EPixelWidth::Simd8    ? EKernelKind::Pixel8
           : width == EPixelWidth::Simd16 ? EKernelKind::Pixel16
                                          : EKernelKind::Pixel32;
}

// Generation 6 sends these samples for eight pixels at a time, which it cannot do inside a block.
constexpr bool IsSampledInHalves(EShaderOpcode opcode, bool hasChromaKeys) {
    return opcode == SampleGradient || IsBetween(opcode, SampleCompareLodZero, SampleCompareLod) ||
           opcode == SampleCompareBiasProjected || opcode == SampleCompareLodProjected ||
           opcode == SampleKill ||
           (hasChromaKeys && (opcode == Sample || opcode == SampleProjected));
}

bool HasNarrowInstructions(const CShaderInstructionList& instructions, bool hasChromaKeys) {
    SBlockNesting nesting;
    for (uint32_t i = 0; i < instructions.GetInstructionCount(); ++i) {
        const EShaderOpcode opcode = instructions.GetOpcode(i);
        nesting.Follow(opcode);
        if (opcode == Call || (!nesting.IsOutsideAll() && IsSampledInHalves(opcode, hasChromaKeys)))
            return true;
    }
    return false;
}

// Whether cube maps are sampled with gradients, which are projected for one row alone.
bool SamplesCubesWithGradients(const CShader& shader) {
    const CShaderInstructionList& instructions = *shader.GetMainFunction()->GetInstructions();
    CShaderInstruction sample;
    for (uint32_t i = 0; i < instructions.GetInstructionCount(); ++i) {
        if (instructions.GetOpcode(i) != SampleGradient)
            continue;
        instructions.GetInstruction(i, sample);
        const uint32_t resource = sample.GetSourceOperand(GetResourceSlot(SampleGradient)).number;
        if (shader.GetData().resources.GetRecord(resource).dimension >=
            EResourceDimension::TextureCube)
            return true;
    }
    return false;
}

} // namespace

uint32_t CVorn6PixelShaderKernelProgram::Build(CVorn4CodeGeneratorContext& context) {
    if (!key_.shader->GetMainFunction())
        return kInvalidRequest;
    uint32_t result = AnalyzeInputs(key_, GetTarget().adapter, inputs_);
    // Shaders that clear have a kernel for sixteen pixels only, as their messages are for that
    // many.
    const bool isClear = key_.shader->GetInfo().kind != EPixelShaderKind::Ordinary;
    SBuild build = {context};
    if (Succeeded(result) && !isClear)
        result = CompileWidth(build, EPixelWidth::Simd8, true);
    if (Succeeded(result) && AllowsSimd16())
        result = CompileWidth(build, EPixelWidth::Simd16, isClear);
    if (Succeeded(result) && !isClear && AllowsSimd32(build))
        result = CompileWidth(build, EPixelWidth::Simd32, false);
    if (!Succeeded(result))
        return result;

    uint32_t size = 0;
    for (SPixelKernel& kernel : kernels_) {
        kernel.offset = size;
        size += kernel.size;
    }
    return size ? FinishFunctionTables(context, *key_.shader) : kInvalidRequest;
}

bool CVorn6PixelShaderKernelProgram::AllowsSimd16() const {
    // No kernel for sixteen pixels is made if it had to keep in memory what eight pixels have in
    // registers: it would be slower.
    const CShaderInputDecl& inputs = key_.shader->GetData().inputs;
    if (GetKernel(EPixelWidth::Simd8).scratchRegisters ||
        (inputs.HasIndexable() && !AreIndexedInputsInScratch(inputs, 8)))
        return false;
    return GetGeneration() != kGeneration6 ||
           !HasNarrowInstructions(
               *key_.shader->GetMainFunction()->GetInstructions(), key_.chromaKeySamplers != 0);
}

bool CVorn6PixelShaderKernelProgram::AllowsSimd32(const SBuild& build) const {
    const SKernelCaps& caps = GetTarget().caps;
    const SPixelKernel& narrower = GetKernel(EPixelWidth::Simd16);
    // A kernel for thirty-two pixels pays only where the narrower one waits for longer than other
    // threads can fill.
    return GetGeneration() == kGeneration6 && narrower.isPresent && !narrower.scratchRegisters &&
           !key_.shader->GetData().hasFlowControl &&
           2 * build.firstBudget <= caps.generalRegisterCount &&
           build.cycleRatio >= 2 * caps.threadsPerExecutionUnit &&
           !SamplesCubesWithGradients(*key_.shader);
}

uint32_t CVorn6PixelShaderKernelProgram::CompileWidth(
    SBuild& build, EPixelWidth width, bool mustFinish) {
    using CSymbols = CVorn4PixelShaderSymbolTable;
    using CDecomposer = CVorn6_0PixelShaderDecomposer;
    const uint32_t pixels = GetPixelCount(width);
    const SKernelRequest request = {.shader = *key_.shader,
        .flags = GetCompileFlags(GetGeneration()),
        .mustFinish = mustFinish,
        .dispatchWidth = pixels,
        .isRebuilt = build.isRebuilt};
    const uint32_t begin = GetKernelBinary().GetSize();
    CKernelStream code;
    build.context.SetFunctionTableSet(static_cast<uint32_t>(width));
    build.context.BeginKernel(code, GetKernelKind(width), pixels);
    // On generation 7 the pipeline's state says how doubles are computed.
    build.context.SetDoublePrecisionControl(GetGeneration() == kGeneration7);

    SKernelOutcome outcome;
    uint32_t result = CompileKernel<CSymbols, CDecomposer>(
        build.context, request, outcome, [&](CSymbols*& symbols, CDecomposer*& decomposer) {
            const uint32_t created = CreateSymbolTable(width, symbols);
            const SProgramTarget& target = GetTarget();
            return Succeeded(created)
                       ? CDecomposer::Create({target.adapter, target.descriptor,
                                                 std::min(pixels, kRowWidth), *symbols},
                             key_, decomposer)
                       : created;
        });
    // The same shader has come this far as a narrower kernel. Whether this one fits is asked below;
    // a pass that refuses it is mistaken.
    assert(mustFinish || Succeeded(result) || result == kOutOfMemory);
    build.isRebuilt = outcome.isRebuilt;
    build.firstBudget = outcome.firstBudget;

    // The largest scratch size that the hardware can be told in steps.
    constexpr uint64_t kMostInSteps = 16 * 1024;
    uint32_t scratchSize = 0;
    if (Succeeded(result)) {
        const bool isAccepted =
            outcome.fits &&
            FindScratchSpaceSize(outcome.scratchRegisters, kMostInSteps, scratchSize) &&
            !(width == EPixelWidth::Simd32 && scratchSize);
        result =
            isAccepted ? FinishKernel(build.context, request, &build.cycleRatio) : kInvalidRequest;
    }
    if (Succeeded(result))
        result = AppendKernel(code);
    if (Succeeded(result)) {
        Kernel(width).isPresent = true;
        Kernel(width).size = GetKernelBinary().GetSize() - begin;
        Kernel(width).isStraightLine = outcome.isStraightLine;
        Kernel(width).scratchRegisters = outcome.scratchRegisters;
        scratchSpaceSize_ = std::max(scratchSpaceSize_, scratchSize);
    } else {
        build.context.DropKernel();
    }
    build.context.EndKernel();
    return FinishOffer(result, mustFinish);
}

} // namespace Dovr3D
