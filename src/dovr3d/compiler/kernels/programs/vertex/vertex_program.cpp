/*
 * Compiles a vertex shader into a kernel that works on two vertices per thread, and keeps the
 * numbers that go with it: where the payload starts, how much of the URB is read and written, and
 * the size of the binding table. Initialize makes a context for the generation and runs Compile in
 * it. While compiling, CompileKernel calls back for the symbol table, and building that table also
 * sets the payload and URB numbers. The binding table is taken from the context only after the
 * kernel has compiled.
 */
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"

#include <algorithm>

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/codegen/vertex_context.h"
#include "dovr3d/compiler/backend/symbols/vertex_symbol_table.h"
#include "dovr3d/compiler/decomposers/vertex/vertex_decomposer.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/vector_registers.h"
#include "dovr3d/shaders/vertex_shader.h"

namespace Dovr3D {

namespace {

// A thread has a channel for each of the four components of two vertices.
constexpr uint32_t kSimdWidth = 8;
// The URB is read and written in rows of two vectors.
constexpr uint32_t kVectorsPerRow = 2;

} // namespace

uint32_t CVorn6VertexShaderKernelProgram::Create(
    const SProgramTarget& target, const SKey& key, CVorn6VertexShaderKernelProgram*& out) {
    out = nullptr;
    // A key without a shader is turned down here, since the other methods use key_.shader
    // unchecked.
    return key.shader && IsServed(target) ? CreateObject(out, target, key) : kOutOfMemory;
}

SKernelCompileFlags CVorn6VertexShaderKernelProgram::GetCompileFlags(uint32_t generation) {
    using F = SKernelCompileFlags;
    // These passes run for both kinds of target. Generation 6 adds the placing of message
    // payloads, later ones the coalescing of joins, for which the analysis of dominator siblings
    // is switched on as well.
    constexpr uint32_t kPasses = F::kCommonPasses | F::kCombineBufferLoads | F::kBypassTiedSources;
    if (generation == kGeneration6)
        return {.passes = kPasses | F::kPlaceMessagePayloads, .options = F::kAllOptions};
    return {.passes = kPasses | F::kCoalesceJoins,
        .options = F::kAllOptions,
        .analyses = F::kDominatorSiblings};
}

uint32_t CVorn6VertexShaderKernelProgram::Initialize() {
    CVorn4CodeGeneratorContext* context = nullptr;
    uint32_t result = CreateContext(context);
    if (Succeeded(result)) {
        // The timer and the trace event cover the compilation alone, not the making of the
        // context.
        const CProgramBuildScope scope(
            EMetricsTimer::CompileVertexShader, ETraceEvent::CompileVertexShader);
        result = Compile(*context);
    }
    SafeRelease(context);
    return result;
}

uint32_t CVorn6VertexShaderKernelProgram::CreateContext(CVorn4CodeGeneratorContext*& out) const {
    const SStageSetup setup = MakeStageSetup(*key_.shader);
    if (GetGeneration() == kGeneration6) {
        // Create wants a pointer of the exact class by reference, so a local takes the object
        // before it is passed on as the base class.
        CVorn6VertexShaderCodeGeneratorContext* context;
        const uint32_t result = CVorn6VertexShaderCodeGeneratorContext::Create(setup, context);
        out = context;
        return result;
    }
    CVorn7ChannelParallelCodeGeneratorContext* context;
    const uint32_t result = CVorn7ChannelParallelCodeGeneratorContext::Create(setup, context);
    // The mode can be set only on a context that was really made. It matches kSimdWidth, the eight
    // channels of a thread.
    if (Succeeded(result))
        context->SetSimd8Mode(true);
    out = context;
    return result;
}

uint32_t CVorn6VertexShaderKernelProgram::Compile(CVorn4CodeGeneratorContext& context) {
    using CSymbols = CVorn4VertexShaderSymbolTable;
    using CDecomposer = CVorn6_0VertexShaderDecomposer;
    const SKernelRequest request = {*key_.shader, GetCompileFlags(GetGeneration())};
    context.BeginKernel(GetKernelBinary(), EKernelKind::Vertex, kSimdWidth);
    SKernelOutcome outcome;
    // The decomposer is given the symbol table by reference, so the table must exist first. If it
    // cannot be made, its error is passed on and no decomposer is created.
    uint32_t result = CompileKernel<CSymbols, CDecomposer>(
        context, request, outcome, [&](CSymbols*& symbols, CDecomposer*& decomposer) {
            const uint32_t created = CreateSymbolTable(symbols);
            const SProgramTarget& target = GetTarget();
            return Succeeded(created) ? CDecomposer::Create({target.adapter, target.descriptor,
                                                                kSimdWidth, *symbols},
                                            key_, decomposer)
                                      : created;
        });
    if (Succeeded(result))
        result = RequireScratchSpace(outcome.scratchRegisters);
    // After a failure the binding table and its size stay as they were.
    if (!Succeeded(result))
        return result;

    bindingTable_ = context.GetBindingTable();
    ComputeBindingTableSize();
    result = FinishKernel(context, request);
    return Succeeded(result) ? FinishFunctionTables(context, *key_.shader) : result;
}

// The binding table has room for all constant buffers, whichever are declared.
void CVorn6VertexShaderKernelProgram::ComputeBindingTableSize() {
    const SShaderBindings bindings = GetShaderBindings(*key_.shader);
    // A shader that picks resources by an index may reach any of them, so it gets entries for all
    // and one more. Otherwise the count of the bindings is enough.
    const uint32_t resources =
        bindings.indexesResources ? SShaderData::kResourceCount + 1 : bindings.resources;
    // With 3 resources, no indexing and traceBuffers at 1, this makes 3 + 2 = 5 entries beside
    // those of the constant buffers.
    bindingTableEntryCount_ = resources + SShaderData::kConstantBufferCount +
                              bindings.indexesConstantBuffers + 2 * bindings.traceBuffers;
}

uint32_t CVorn6VertexShaderKernelProgram::CreateSymbolTable(CVorn4VertexShaderSymbolTable*& out) {
    const CVertexShader& shader = *key_.shader;
    uint32_t result = CVorn4VertexShaderSymbolTable::Create(1, CountDeclaredRegisters(shader), out);
    if (!Succeeded(result))
        return result;
    CVorn4VertexShaderSymbolTable& symbols = *out;
    // Payload registers are taken in the order in which the thread receives them: header, push
    // constants, inputs. The first payload register is noted right after the header, before the
    // constants move the count on.
    symbols.threadHeader.Set(symbols.TakePayloadRegisters());
    firstPayloadRegister_ = symbols.GetPayloadRegisterCount();
    LayoutPushConstants(shader, 0, symbols);
    LayoutInputs(symbols);
    result = LayoutCallStack(shader, 1, symbols);
    // A call stack that fails skips the vectors. The layouts below run all the same, but the error
    // is what the caller gets.
    if (Succeeded(result))
        result = LayoutShaderVectors(shader, GetGeneration(), symbols);
    symbols.vertexHeader.TakeAll(symbols);
    symbols.position.TakeAll(symbols);
    symbols.distances.TakeAll(symbols);
    LayoutStagingVectors(symbols);
    return result;
}

void CVorn6VertexShaderKernelProgram::LayoutInputs(CVorn4VertexShaderSymbolTable& symbols) {
    const SShaderData& data = key_.shader->GetData();
    const auto countRows = [](uint32_t vectors) {
        return (vectors + kVectorsPerRow - 1) / kVectorsPerRow;
    };
    // The hardware must read at least one row.
    inputReadLength_ = std::max(countRows(data.inputs.GetCount()), 1u);
    // Whole rows arrive, so five inputs take three rows and six registers, the last one unused. A
    // shader without inputs still takes two.
    uint32_t next = symbols.TakePayloadRegisters(inputReadLength_ * kVectorsPerRow);
    // Inputs are packed without gaps: if 0, 2 and 5 are declared, they lie in three registers in a
    // row.
    for (const uint32_t reg : data.inputs.GetDeclaredIndices())
        symbols.inputs.Set(next++, reg);
    // Scratch memory is laid out by index instead, gaps included: a highest input of 5 needs 6
    // vectors.
    if (GetGeneration() == kGeneration6 && data.inputs.HasIndexable())
        symbols.scratch.indexedInputs = data.inputs.GetHighestIndex() + 1;

    // A vertex's outputs overwrite its inputs in the URB, so the entry must have room for either.
    const uint32_t headerVectors = data.writesClipOrCullDistances ? 4 : 2;
    // The vertex header comes before the outputs. Five outputs without distances make 2 + 5 = 7
    // vectors, or 4 rows; with distances it is 9 vectors and 5 rows. If the inputs take more rows
    // than that, their count is used.
    outputEntryLength_ =
        std::max(countRows(headerVectors + data.outputs.GetCount()), inputReadLength_);
}

} // namespace Dovr3D
