/*
 * Compiles each geometry shader into its pair of kernels, lays out their registers and fills in
 * the dispatch state. Initialize picks the shaders, and CompilePair analyses one of them and runs
 * both of its kernels through one code generator context. CompileKernelInto has the symbol table
 * made on the way, and that layout hands out payload registers in the order of the calls. The
 * members pattern_ and plan_ describe the shader in hand: they are set first, because the context,
 * the layout and DescribeDispatch read them.
 */
#include "dovr3d/compiler/kernels/programs/geometry/geometry_program.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/codegen/geometry_context.h"
#include "dovr3d/compiler/decomposers/geometry/vorn6_geometry_decomposer.h"
#include "dovr3d/compiler/kernels/programs/geometry/pass_through_shader.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/vector_registers.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/shaders/stream_output.h"

namespace Dovr3D {

namespace {

// Entry and read lengths are counted in rows, registers in vectors.
constexpr uint32_t kVectorsPerRow = 2;
// Kernels of four channels number halves of registers.
constexpr uint32_t kHalves = 2;

// Rounds up: three vectors take (3 + 1) / 2 = 2 rows, and none take 0.
constexpr uint32_t CountRows(uint32_t vectors) {
    return (vectors + kVectorsPerRow - 1) / kVectorsPerRow;
}

// The inputs of all vertices follow each other.
SDeclaredRegisters CountRegisters(const CGeometryShader& shader) {
    SDeclaredRegisters declared = CountDeclaredRegisters(shader);
    // Four inputs for each of three vertices make 12.
    declared.inputs *= CountInputVertices(shader);
    return declared;
}

} // namespace

uint32_t CVorn6GeometryShaderKernelProgram::Create(
    const SProgramTarget& target, const SKey& key, CVorn6GeometryShaderKernelProgram*& out) {
    // Cleared first, so that a refused generation leaves null too.
    out = nullptr;
    return IsServed(target) ? CreateObject(out, target, key) : kUnsupportedGeneration;
}

CVorn6GeometryShaderKernelProgram::CVorn6GeometryShaderKernelProgram(
    const SProgramTarget& target, const SKey& key)
    : CGeometryKernelProgram(target), key_(key) {
    // The key's stream output wins over the one its shader brings. With neither, the pointer stays
    // null, as it does on later generations, and Initialize can then make no pass-through shaders.
    if (IsVorn6())
        streamOutput_ =
            key.streamOutput || !key.shader ? key.streamOutput : GetStreamOutput(*key.shader);
}

uint32_t CVorn6GeometryShaderKernelProgram::Initialize() {
    const CProgramBuildScope scope(
        EMetricsTimer::CompileGeometryShader, ETraceEvent::CompileGeometryShader);
    // One pair serves a shader whose vertices may be drawn. A shader that only streams out is not
    // compiled itself: it goes on to the pass-through shaders below.
    if (key_.shader && !OnlyStreamsOut(*key_.shader))
        return CompilePair(*key_.shader, kernels_[pairCount_++]);

    uint32_t result = streamOutput_ ? kSuccess : kInvalidRequest;
    // Pair n serves primitives of n + 1 corners, and GetEntry counts on this order.
    for (; Succeeded(result) && pairCount_ < kernels_.size(); ++pairCount_) {
        CGeometryShader* shader = nullptr;
        result = GeneratePassThroughShader(GetTarget(), *streamOutput_, pairCount_ + 1, shader);
        if (Succeeded(result))
            result = CompilePair(*shader, kernels_[pairCount_]);
        // The generator can fail after it has made the shader, so the release does not depend on
        // the result.
        SafeRelease(shader);
    }
    return result;
}

CVorn6KernelProgram::SEntry CVorn6GeometryShaderKernelProgram::GetEntry(
    uint32_t corners, bool isRasterized) const {
    // With a single pair the clamp leads each corner count to index 0; with three pairs, two
    // corners give index 1. Needs at least one pair, since the clamp's upper bound must not lie
    // below 1.
    return kernels_[std::clamp(corners, 1u, pairCount_) - 1][isRasterized];
}

void CVorn6GeometryShaderKernelProgram::SetBreakpoints() {
    // Pairs from pairCount_ on were not compiled and have no code to stop in.
    for (const CKernelPair& pair : std::span(kernels_).first(pairCount_)) {
        for (const SEntry& entry : pair)
            SetBreakpointAt(entry.kernelOffset);
    }
}

// ---- Compiling

uint32_t CVorn6GeometryShaderKernelProgram::CreateContext(
    const CGeometryShader& shader, CVorn4CodeGeneratorContext*& out) const {
    // Generation 6 has the kernel itself write the stream output, so its context must know the
    // buffers and declarations to bind. Without a stream output the bindings keep their defaults.
    if (IsVorn6()) {
        SStreamOutputBindings bindings;
        if (streamOutput_) {
            bindings = {true, streamOutput_->GetUsedBufferCount(),
                streamOutput_->GetRegisteredDeclarationCount()};
        }
        CVorn4GeometryShaderCodeGeneratorContext* context;
        const uint32_t result = CVorn4GeometryShaderCodeGeneratorContext::Create(
            MakeStageSetup(shader), bindings, context);
        // Handed over whatever the result, because CompilePair releases the context after a
        // failure too.
        out = context;
        return result;
    }
    CVorn7ChannelParallelCodeGeneratorContext* context;
    const uint32_t result =
        CVorn7ChannelParallelCodeGeneratorContext::Create(MakeStageSetup(shader), context);
    // Depends on plan_.dispatch, so the plan must be made before the context.
    if (Succeeded(result))
        context->SetSimd8Mode(!IsSingleProgramFlow());
    out = context;
    return result;
}

uint32_t CVorn6GeometryShaderKernelProgram::CompilePair(
    CGeometryShader& shader, CKernelPair& pair) {
    // Starts from an empty pattern, since the pass-through shaders go through this member one
    // after the other.
    uint32_t result = (pattern_ = {}).Analyze(shader);
    if (!Succeeded(result))
        return result;
    // The plan builds on the pattern just analysed. Generation 6 has no plan and takes no patches;
    // it refuses them here, before there is a context to release.
    if (!IsVorn6())
        plan_ = {shader, pattern_, GetTarget().adapter};
    else if (shader.GetInfo().inputPrimitive >= kFirstPatchPrimitive)
        return kInvalidRequest;

    CVorn4CodeGeneratorContext* context = nullptr;
    result = CreateContext(shader, context);
    for (uint32_t isRasterized = 0; isRasterized < pair.size() && Succeeded(result);
         ++isRasterized) {
        CKernelStream code;
        // Each kernel of the pair has its own set of function tables: set 1 for the one that only
        // streams out, set 0 for the other.
        context->SetFunctionTableSet(!isRasterized);
        result = CompileKernelInto(code, *context, shader, isRasterized);
        // Closes what CompileKernelInto began, after a failure too.
        context->EndKernel();
        // Must come between compiling and appending: the layout has just set the read offset and
        // length, and the size of the binary is the new kernel's offset only until its code is
        // added.
        pair[isRasterized] = {GetKernelBinary().GetSize(), inputReadOffset_, inputReadLength_};
        if (Succeeded(result))
            result = AppendKernel(code);
    }
    if (Succeeded(result)) {
        bindingTable_ = context->GetBindingTable();
        bindingTableEntryCount_ = bindingTable_.GetEntryCount();
        DescribeDispatch(shader);
        // The tables are finished once, when both kernels have been appended.
        result = FinishFunctionTables(*context, shader);
    }
    SafeRelease(context);
    return result;
}

uint32_t CVorn6GeometryShaderKernelProgram::CompileKernelInto(CKernelStream& code,
    CVorn4CodeGeneratorContext& context, CGeometryShader& shader, bool isRasterized) {
    const SKernelRequest request = {
        shader, CVorn6VertexShaderKernelProgram::GetCompileFlags(GetGeneration())};
    // On generation 6 this is the width of a default plan.
    const uint32_t width = plan_.GetSimdWidth();
    context.BeginKernel(code, EKernelKind::Geometry, width);

    SKernelOutcome outcome;
    // Shared by both generations: the type of `symbols` selects the overload of CreateSymbolTable,
    // and `more` carries what only one of the decomposers takes.
    const auto create = [&](auto*& symbols, auto*& decomposer, const auto&... more) {
        const uint32_t created = CreateSymbolTable(shader, symbols);
        if (!Succeeded(created))
            return created;
        // Passes on the set that CompilePair chose for this kernel.
        symbols->functionTableSet = context.GetFunctionTableSet();
        const SDecomposerSetup setup = {
            GetTarget().adapter, GetTarget().descriptor, width, *symbols};
        return CreateObject(decomposer, setup, shader, pattern_, isRasterized, more...);
    };
    uint32_t result =
        IsVorn6()
            ? CompileKernel<CVorn4GeometryShaderSymbolTable, CVorn6_0GeometryShaderDecomposer>(
                  context, request, outcome,
                  [&](auto*& symbols, auto*& decomposer) {
                      return create(symbols, decomposer, streamOutput_);
                  })
            : CompileKernel<CVorn7GeometryShaderSymbolTable, CVorn7_0GeometryShaderDecomposer>(
                  context, request, outcome, [&](auto*& symbols, auto*& decomposer) {
                      return create(symbols, decomposer, plan_, shader.GetKernelTraceMode() == 1);
                  });
    // The number of scratch registers is known only after CompileKernel has filled in the outcome.
    if (Succeeded(result))
        result = RequireScratchSpace(outcome.scratchRegisters);
    return Succeeded(result) ? FinishKernel(context, request) : result;
}

void CVorn6GeometryShaderKernelProgram::DescribeDispatch(const CGeometryShader& shader) {
    // A bit for the code of each input primitive without adjacent vertices.
    constexpr uint32_t kWithoutAdjacency = 1 << 1 | 1 << 2 | 1 << 5 | 1 << 6;
    // Translates EGeometryDispatch into the hardware's numbering, where 1 and 2 change places.
    constexpr uint32_t kHardwareModes[] = {0, 2, 1};
    const uint32_t primitive = shader.GetInfo().inputPrimitive;
    const SShaderData& data = shader.GetData();

    // Two vectors come on top of the declared outputs, or four with clip or cull distances. Five
    // outputs thus take 7 vectors and 4 rows, or 9 vectors and 5 rows.
    outputEntryLength_ =
        CountRows(data.outputs.GetCount() + (data.writesClipOrCullDistances ? 4 : 2));
    dispatch_.reordersVertices = true;
    // The range test comes first, as it keeps large patch codes out of the shift. The mask is 102:
    // code 2 gives 102 >> 2 = 25, an odd number, and sets the flag; code 3 gives 12 and does not.
    dispatch_.dropsAdjacency =
        primitive < kFirstPatchPrimitive && kWithoutAdjacency >> primitive & 1;
    dispatch_.readsStreamOutputIndex = streamOutput_;
    dispatch_.pullsInputs = dispatch_.needsUrbTail = plan_.pullsInputs;
    dispatch_.controlsStreams = plan_.controlFormat == EControlDataFormat::Streams;
    dispatch_.controlDataSize = plan_.controlDataSize;
    dispatch_.outputVertexSizes = {
        GetVorn7VertexSize(shader, false), GetVorn7VertexSize(shader, true)};
    dispatch_.dispatchMode = kHardwareModes[static_cast<uint32_t>(plan_.dispatch)];
    // A mask with the single bit 4 gives stream 2. With no stream or several there is no single
    // answer, and 0 stands.
    dispatch_.defaultStream =
        std::has_single_bit(pattern_.streams) ? std::countr_zero(pattern_.streams) : 0;
}

// ---- Registers

uint32_t CVorn6GeometryShaderKernelProgram::CreateSymbolTable(
    const CGeometryShader& shader, CVorn4GeometryShaderSymbolTable*& out) {
    const SDeclaredRegisters declared = CountRegisters(shader);
    uint32_t result = CVorn4GeometryShaderSymbolTable::Create(kHalves, declared, out);
    if (!Succeeded(result))
        return result;
    CVorn4GeometryShaderSymbolTable& symbols = *out;
    // Each call takes the registers behind the previous ones, so the order here has to match the
    // payload the thread receives. A register taken too early or too late shifts all that follow.
    symbols.threadHeader.Set(symbols.TakePayloadRegisters(kHalves));
    if (streamOutput_)
        symbols.streamOutputPayload.Set(symbols.TakePayloadRegisters(kHalves));
    // An index computed at run time can reach the inputs of each vertex, so scratch gets room for
    // the whole count, which already includes all vertices.
    if (shader.GetData().inputs.HasIndexable() || shader.HasRelativeInputIndexing())
        symbols.scratch.indexedInputs = declared.inputs;
    result = LayoutRegisters(shader, symbols);

    for (CRegister* reg : {&symbols.urbHeader, &symbols.primitiveCount, &symbols.emissionState,
             &symbols.streamOutputLimit})
        reg->TakeAll(symbols);
    symbols.vertexWindow.TakeAll(symbols);
    symbols.cuts.TakeAll(symbols);
    symbols.streamOutputIndices.TakeAll(symbols);
    return result;
}

uint32_t CVorn6GeometryShaderKernelProgram::CreateSymbolTable(
    const CGeometryShader& shader, CVorn7GeometryShaderSymbolTable*& out) {
    // How many of the compiler's registers make up one of the hardware's: two for a kernel of four
    // channels, else one.
    const uint32_t whole = IsSingleProgramFlow() ? kHalves : 1;
    uint32_t result = CVorn7GeometryShaderSymbolTable::Create(whole, CountRegisters(shader),
        CountInputVertices(shader), plan_.dispatch, plan_.pullsInputs, out);
    if (!Succeeded(result))
        return result;
    CVorn7GeometryShaderSymbolTable& symbols = *out;
    symbols.threadHeader.Set(symbols.TakePayloadRegisters(whole));
    // Taken only if the shader reads the primitive's number; otherwise the next part of the
    // payload moves up.
    if (shader.GetData().readsPrimitiveId)
        symbols.secondHeader.Set(symbols.TakePayloadRegisters(whole));
    // The handles belong to the stage's own part, so they are taken before LayoutRegisters notes
    // where the constants begin.
    for (uint32_t i = 0; i < symbols.inputHandles.GetCount(); ++i)
        symbols.inputHandles.Set(symbols.TakePayloadRegisters(), i);
    result = LayoutRegisters(shader, symbols);

    // Virtual registers, not payload: the kernel fills them itself.
    symbols.instanceHeader.Set(symbols.TakeVirtualRegisters(whole));
    symbols.vertexCount.TakeAll(symbols);
    symbols.controlData.TakeAll(symbols);
    return result;
}

uint32_t CVorn6GeometryShaderKernelProgram::LayoutRegisters(
    const CGeometryShader& shader, CVorn4ChannelParallelShaderSymbolTable& symbols) {
    const uint32_t whole = symbols.GetRegistersPerValue();
    // Read before the constants are taken, and converted to the hardware's count: four halves make
    // register 2.
    dispatch_.firstPayloadRegister = symbols.GetPayloadRegisterCount() / whole;
    LayoutPushConstants(shader, 0, symbols, whole);
    LayoutInputs(shader, symbols);
    uint32_t result = LayoutCallStack(shader, whole, symbols);
    if (Succeeded(result))
        result = LayoutShaderVectors(shader, GetGeneration(), symbols);
    symbols.primitiveId.TakeAll(symbols);
    LayoutStagingVectors(symbols);
    return result;
}

void CVorn6GeometryShaderKernelProgram::LayoutInputs(
    const CGeometryShader& shader, CVorn4ChannelParallelShaderSymbolTable& symbols) {
    const CShaderInputDecl& inputs = shader.GetData().inputs;
    inputReadOffset_ = GetInputVertexOffset(shader);
    // The hardware must read at least one row, unless it leaves all reading to the kernel.
    inputReadLength_ = plan_.pullsInputs ? 0 : std::max(CountRows(inputs.GetCount()), 1u);
    // A read length of 0 skips the loop, so a kernel that pulls its inputs gives them no payload
    // registers.
    for (uint32_t vertex = 0; inputReadLength_ && vertex < CountInputVertices(shader); ++vertex) {
        // Here the index counts rows: with a read length of 3, row 1 of vertex 2 is input 2 * 3 +
        // 1 = 7.
        if (plan_.dispatch == EGeometryDispatch::TwoInstances) {
            // Two instances share their inputs, so a register holds a whole row.
            for (uint32_t row = 0; row < inputReadLength_; ++row)
                symbols.inputs.Set(symbols.TakePayloadRegisters(), vertex * inputReadLength_ + row);
            continue;
        }
        // Each vertex starts on a whole row, and its declared inputs are packed without gaps,
        // while the symbols keep the shader's numbers. With inputs 0, 2 and 3 a vertex takes 4
        // registers: those of vertex 1 become symbols 4, 6 and 7, and the fourth stays unused.
        uint32_t next = symbols.TakePayloadRegisters(inputReadLength_ * kVectorsPerRow);
        for (const uint32_t reg : inputs.GetDeclaredIndices())
            symbols.inputs.Set(next++, vertex * (inputs.GetHighestIndex() + 1) + reg);
    }
}

} // namespace Dovr3D
