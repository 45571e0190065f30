/*
 * Compiles a domain shader into a single kernel of fixed width and records what the hardware must
 * push and how long an output entry is. Initialize opens the context and passes it to Compile,
 * which has CreateSymbolTable lay out the registers while the kernel is being compiled. The
 * payload goes in a fixed order: header, patch payload, pushed constants, then the rows of the
 * patch; virtual registers follow. There is no second width to fall back on, so a failure at any
 * stage ends the build.
 */
#include "dovr3d/compiler/kernels/programs/domain/domain_program.h"

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/symbols/domain_symbol_table.h"
#include "dovr3d/compiler/decomposers/domain/domain_decomposer.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/vector_registers.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/shaders/domain_shader.h"

namespace Dovr3D {

using CProgram = CVorn7DomainShaderKernelProgram;
using CSymbols = CVorn7DomainShaderSymbolTable;
using CDecomposer = CVorn7DomainShaderDecomposer;

uint32_t CProgram::Create(const SProgramTarget& target, const SKey& key, CProgram*& out) {
    out = nullptr;
    // Generation 6 is turned away even if IsServed accepts the target, and this is tested before
    // the shader is looked at.
    if (!IsServed(target) || target.descriptor.renderCoreGeneration == kGeneration6)
        return kUnsupportedGeneration;
    return key.shader && key.shader->IsFinalized() ? CreateObject(out, target, *key.shader)
                                                   : kInvalidRequest;
}

uint32_t CProgram::Initialize() {
    const CProgramBuildScope scope(
        EMetricsTimer::CompileDomainShader, ETraceEvent::CompileDomainShader);
    CVorn7ChannelParallelCodeGeneratorContext* context = nullptr;
    uint32_t result =
        CVorn7ChannelParallelCodeGeneratorContext::Create(MakeStageSetup(shader_), context);
    if (Succeeded(result)) {
        // The mode has to be set before Compile begins the kernel.
        context->SetSimd8Mode(true);
        result = Compile(*context);
    }
    SafeRelease(context);
    return result;
}

uint32_t CProgram::Compile(CVorn4CodeGeneratorContext& context) {
    const SKernelRequest request = {
        shader_, CVorn6VertexShaderKernelProgram::GetCompileFlags(GetGeneration())};
    context.BeginKernel(GetKernelBinary(), EKernelKind::Domain, CDecomposer::kSimdWidth);
    SKernelOutcome outcome;
    uint32_t result = CompileKernel<CSymbols, CDecomposer>(
        context, request, outcome, [&](CSymbols*& symbols, CDecomposer*& decomposer) {
            const uint32_t created = CreateSymbolTable(symbols);
            if (!Succeeded(created))
                return created;
            const SDecomposerSetup setup = {
                GetTarget().adapter, GetTarget().descriptor, CDecomposer::kSimdWidth, *symbols};
            return CreateObject(decomposer, setup, shader_);
        });
    // The need for scratch memory is known only after compilation, from the outcome.
    if (Succeeded(result))
        result = RequireScratchSpace(outcome.scratchRegisters);
    if (!Succeeded(result))
        return result;

    const SShaderData& data = shader_.GetData();
    const uint32_t vectors = data.outputs.GetCount() + (data.writesClipOrCullDistances ? 4 : 2);
    // The added 1 rounds up when a row holds two vectors: 5 outputs and 2 further vectors make 7,
    // which then take 4 rows.
    outputEntryLength_ = (vectors + 1) / SPatchLayout::kVectorsPerRow;
    bindingTable_ = context.GetBindingTable();
    bindingTableEntryCount_ = bindingTable_.GetEntryCount();
    result = FinishKernel(context, request);
    return Succeeded(result) ? FinishFunctionTables(context, shader_) : result;
}

uint32_t CProgram::CreateSymbolTable(CSymbols*& out) {
    const SPatchLayout patch = GetPatchLayout(shader_);
    SDeclaredRegisters declared = CountDeclaredRegisters(shader_);
    // Inputs are counted in rows over all control points, so 2 rows for each of 4 points make 8.
    // Both counts must be replaced before Create, because LayoutPatch later pushes as many rows as
    // the table has.
    declared.inputs = patch.rowsPerPoint * shader_.GetInfo().controlPointCount;
    declared.patchConstants = patch.constantRows;
    uint32_t result = CSymbols::Create(1, declared, out);
    if (!Succeeded(result))
        return result;
    CSymbols& symbols = *out;
    symbols.threadHeader.Set(symbols.TakePayloadRegisters());
    symbols.patchPayload.Set(symbols.TakePayloadRegisters());
    // Pushed data starts behind the header and the patch payload, so this is read before the
    // constants are laid out.
    dispatch_.firstPayloadRegister = symbols.GetPayloadRegisterCount();
    LayoutPushConstants(shader_, 0, symbols);
    // The patch must follow the constants and precede everything that takes virtual registers, as
    // its rows belong to the payload.
    LayoutPatch(symbols);
    result = LayoutCallStack(shader_, 1, symbols);
    // A failure here does not cut the layout short: the remaining registers are still taken, and
    // the result is answered at the end.
    if (Succeeded(result))
        result = LayoutShaderVectors(shader_, GetGeneration(), symbols);
    for (CRegister* reg :
        {&symbols.systemValue, &symbols.primitiveId, &symbols.vertexHeader, &symbols.position})
        reg->TakeAll(symbols);
    symbols.distances.TakeAll(symbols);
    LayoutStagingVectors(symbols);
    return result;
}

// The hardware pushes one stretch of the patch's entry, a row into each register.
void CProgram::LayoutPatch(CSymbols& symbols) {
    const uint32_t first = symbols.GetPayloadRegisterCount();
    const auto push = [&](CRegisterMap<>& rows) {
        for (uint32_t row = 0; row < rows.GetCount(); ++row)
            rows.Set(symbols.TakePayloadRegisters(), row);
    };
    // Patch constants come before the control points in the entry. If the shader reads none, the
    // offset moves past their rows, so that the stretch begins at the control points.
    inputReadOffset_ = SPatchLayout::kHeaderRows;
    if (shader_.GetInfo().patchConstantReads.GetCount())
        push(symbols.patchConstants);
    else
        inputReadOffset_ += symbols.patchConstants.GetCount();
    // Control points that the shader pulls itself take no payload. When they are pushed, they
    // directly follow the constants, which keeps the stretch unbroken.
    if (shader_.GetData().controlPointInputs.GetCount() && !shader_.PullsControlPoints())
        push(symbols.inputs);
    // The length is what the two pushes added: 3 constant rows and 8 input rows give 11, and it is
    // 0 when neither was pushed.
    inputReadLength_ = symbols.GetPayloadRegisterCount() - first;
}

} // namespace Dovr3D
