/*
 * Carries a shader through translation, optimisation, emission and finishing for a single kernel.
 * LayoutIndexedArrays reserves scratch registers in the symbol table, and AttemptKernel reports
 * the scratch total of the table that its decomposer holds. AttemptKernel emits into the context,
 * and ScheduleKernel or FinishKernel then works on what the context holds, so both need an attempt
 * that fitted and succeeded.
 */
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/il/declared_extent.h"
#include "dovr3d/shaders/shader.h"
#include "services/metrics/metrics_recording.h"

namespace Dovr3D {

namespace {

// A kernel with a second function does not count, even when its main function is one block.
bool IsStraightLine(CVorn4KernelFunctionList& kernel) {
    return kernel.GetFunctions().GetSize() == 1 &&
           kernel.GetMainFunction()->GetGraph().GetBlocks().GetSize() == 1;
}

} // namespace

CProgramBuildScope::CProgramBuildScope(EMetricsTimer timer, ETraceEvent event)
    : timer_(timer), trace_(event) {
    MetricsStartTimer(timer_);
}

// The timer stops first; the trace and the float environment end afterwards, as members are
// destroyed after this body.
CProgramBuildScope::~CProgramBuildScope() {
    MetricsStopTimer(timer_);
}

SDeclaredRegisters CountDeclaredRegisters(const CShader& shader) {
    const SShaderData& data = shader.GetData();
    return {.temporaries = CountUpToHighest(data.temporaries),
        .inputs = CountUpToHighest(data.inputs),
        .outputs = CountUpToHighest(data.outputs),
        .indexedArrays = CountUpToHighest(data.indexedTemporaries)};
}

uint32_t LayoutIndexedArrays(
    const CShader& shader, uint32_t elementSize, CVorn4ShaderSymbolTable& symbols) {
    // The limit holds for all arrays together. Sizes are taken in 64 bits, so neither the product
    // nor the sum wraps before the check, and the casts behind it lose nothing. An array of 100
    // elements at 2 registers an element adds 200.
    constexpr uint64_t kMostRegisters = 1 << 20;
    const CShaderIndexedTemporaryArrayDecl& arrays = shader.GetData().indexedTemporaries;
    for (const uint32_t array : arrays.GetDeclaredIndices()) {
        const uint64_t size = uint64_t{arrays.GetRecord(array).size} * elementSize;
        if (symbols.scratch.indexedArrays + size > kMostRegisters)
            return kInvalidRequest;
        symbols.SetIndexedArrayScratchSize(array, static_cast<uint32_t>(size));
        symbols.scratch.indexedArrays += static_cast<uint32_t>(size);
    }
    return kSuccess;
}

uint32_t AttemptKernel(CVorn4CodeGeneratorContext& context, const SKernelRequest& request,
    CVorn4ShaderDecomposer& decomposer, SKernelOutcome& outcome, bool& wantsRebuild) {
    outcome = {.isRebuilt = request.isRebuilt};
    CVorn4KernelFunctionList* kernel;
    uint32_t result = CVorn4KernelFunctionList::Create(
        context.GetPlatformDescriptor(), &request.shader, request.flags, decomposer, kernel);
    if (!Succeeded(result))
        return result;

    const SKernelCaps& caps = context.GetKernelCaps();
    const uint32_t ceiling =
        request.registerCeiling ? request.registerCeiling : caps.generalRegisterCount;
    CVorn4KernelFunctionList::SCompileOutput output;
    result = kernel->Compile({.messageRegisters = &context.GetRegisterAllocator(),
                                 .mustFinish = request.mustFinish,
                                 .isRebuilt = request.isRebuilt,
                                 .decomposer = &decomposer,
                                 .symbols = &decomposer.GetSymbolTable(),
                                 .caps = &caps,
                                 .adapter = &context.GetAdapterFlags(),
                                 .registerCeiling = ceiling,
                                 .registerStep = caps.registerStep,
                                 .secondClassRegisters = caps.flagRegisterCount,
                                 .stage = request.shader.GetStage(),
                                 .dispatchWidth = request.dispatchWidth},
        output);
    // Set whether or not the kernel fits, so a caller can see how many registers it would have
    // taken.
    outcome.firstBudget = output.firstBudget;
    if (Succeeded(result) && output.needsRebuild) {
        // A rebuilt kernel is not rebuilt again, so CompileKernel makes two attempts at most.
        wantsRebuild = output.mayRebuild && !request.isRebuilt;
        // An optional kernel that does not fit answers success with fits left false. One that must
        // finish gets an error, unless another attempt follows.
        if (request.mustFinish && !wantsRebuild)
            result = kInvalidRequest;
    } else if (Succeeded(result)) {
        // Set before the code is emitted, so a caller has to look at the result as well: EmitCode
        // may still fail.
        outcome.fits = true;
        outcome.isStraightLine = IsStraightLine(*kernel);
        outcome.scratchRegisters = decomposer.GetSymbolTable().scratch.GetTotal();
        outcome.registersUsed = output.registersUsed;
        if (request.shader.GetStage() == EShaderStage::Compute)
            outcome.barrierRegister = kernel->FindWrittenRegister(0);
        result = kernel->EmitCode(context);
    }
    // Reached on success and failure alike once Create has given a list. What the outcome needs
    // from the kernel was taken out before.
    SafeRelease(kernel);
    return result;
}

uint32_t ScheduleKernel(
    CVorn4CodeGeneratorContext& context, const SKernelRequest& request, uint32_t* cycleRatio) {
    // Each step works on what the one before has left in the context, and the first failure skips
    // the rest.
    uint32_t result = context.ResolveLabels();
    if (Succeeded(result))
        result = context.SetDependencyControl();
    if (Succeeded(result))
        result = context.ScheduleInstructions(&request.shader, request.flags, cycleRatio);
    return result;
}

uint32_t FinishKernel(
    CVorn4CodeGeneratorContext& context, const SKernelRequest& request, uint32_t* cycleRatio) {
    // A failure in scheduling is passed on as it is, and compaction is then left out.
    const uint32_t result = ScheduleKernel(context, request, cycleRatio);
    return Succeeded(result) ? context.CompactInstructions() : result;
}

uint32_t FinishFunctionTables(const CVorn4CodeGeneratorContext& context, const CShader& shader) {
    const SShaderData& data = shader.GetSharedData();
    return context.BuildFunctionTables(data.interfaces, data.functionTables, data.functionBodies);
}

} // namespace Dovr3D
