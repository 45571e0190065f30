/*
 * Analyses the emits and cuts of a geometry shader, and translates them for the decomposers
 * derived from this one. SEmitPattern::Analyze runs first and walks the shader's instructions,
 * counting vertices and primitives and marking cuts. DecomposeInstruction then follows that
 * pattern: it drops the vertices beyond the limit and passes the others to the virtual EmitVertex
 * and CutPrimitive. GatherVertex serves those with the vectors of a vertex, the header before the
 * outputs.
 */
#include "dovr3d/compiler/decomposers/geometry/geometry_decomposer.h"

#include <algorithm>

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "dovr3d/shaders/patch_declarations.h"

namespace Dovr3D {

using enum EParallelOpcode;

namespace {

constexpr uint32_t kMostOutputs = 32;
constexpr uint32_t kLastSlice = 2047;

constexpr bool Emits(EShaderOpcode opcode) {
    // Relies on the order of the enum, in which the opcodes that emit stand together.
    return opcode >= EShaderOpcode::Emit && opcode <= EShaderOpcode::EmitCutStream;
}
constexpr bool Cuts(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    return opcode == Cut || opcode == CutStream || opcode == EmitCut || opcode == EmitCutStream;
}
constexpr bool NamesStream(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    return opcode == CutStream || opcode == EmitStream || opcode == EmitCutStream;
}

uint32_t GetStream(const CShaderInstruction& instruction) {
    // The remainder keeps the number within 0 to 3, so Analyze sets one of the four lowest bits of
    // its stream mask.
    return NamesStream(instruction.GetOpcode()) ? instruction.GetStreamIndex() % 4 : 0;
}

} // namespace

const SOutputTopology* FindOutputTopology(uint32_t declared) {
    // In this order: points; lists and strips of lines, and of triangles; polygons; two kinds of
    // rectangles.
    static constexpr SOutputTopology kTopologies[] = {{0, 1, 1}, {2, 2, 2}, {4, 3, 2}, {10, 4, 3},
        {12, 5, 3}, {19, 14, 3}, {20, 15, 3}, {21, 15, 3}};
    const auto* found = std::ranges::find(kTopologies, declared, &SOutputTopology::declared);
    return found != std::end(kTopologies) ? found : nullptr;
}

uint32_t CountInputVertices(const CGeometryShader& shader) {
    // Indexed by the primitive's code, 0 to 6. Codes from 7 on are patches, and count their
    // control points from one: 7 has 1 vertex and 9 has 3.
    constexpr uint32_t kVertices[kFirstPatchPrimitive] = {1, 2, 3, 4, 6, 4, 3};
    const uint32_t code = shader.GetInfo().inputPrimitive;
    if (code < kFirstPatchPrimitive)
        return kVertices[code];
    return code - kFirstPatchPrimitive < kMostControlPoints ? code - kFirstPatchPrimitive + 1 : 0;
}

uint32_t CountOutputCorners(const CGeometryShader& shader) {
    const SOutputTopology* topology = FindOutputTopology(shader.GetInfo().outputTopology);
    return topology ? topology->corners : 0;
}

// A vertex of the stage before has a row of distances if that stage puts any out.
uint32_t GetInputVertexOffset(const CGeometryShader& shader) {
    const CShaderInputDecl& inputs = shader.GetData().inputs;
    for (const uint32_t reg : inputs.GetDeclaredIndices()) {
        for (const EShaderUsage usage : inputs.GetRecord(reg).usages) {
            // Distances take up one more row before the inputs, so these begin at row 2 instead of
            // 1.
            if (usage == EShaderUsage::ClipDistance || usage == EShaderUsage::CullDistance)
                return 2;
        }
    }
    return 1;
}

// ---- The pattern

uint32_t SEmitPattern::Analyze(const CGeometryShader& shader) {
    const SGeometryShaderInfo& info = shader.GetInfo();
    const uint32_t corners = CountOutputCorners(shader);
    // The maximum has to fit the array of cut bits, which has one for each of 1024 vertices.
    if (!corners || !CountInputVertices(shader) || !shader.GetMainFunction() ||
        info.maxOutputVertexCount > kMostGeometryVertices ||
        shader.GetData().outputs.GetHighestIndex() >= kMostOutputs)
        return kInvalidRequest;
    // A maximum of 2 cannot complete a triangle of 3 corners, so the limit becomes 0 and its emits
    // are dropped.
    vertexLimit = info.maxOutputVertexCount >= corners ? info.maxOutputVertexCount : 0;
    isDynamic = info.emitsInFlowControl;

    return shader.ForEachInstruction(
        [&](const CShaderFunction& function, const CShaderInstruction& instruction) {
            const EShaderOpcode opcode = instruction.GetOpcode();
            if (!Emits(opcode) && !Cuts(opcode))
                return;
            // A function may be called any number of times, so an emit or cut outside the main one
            // cannot be counted here.
            isDynamic |= &function != shader.GetMainFunction();
            streams |= 1u << GetStream(instruction);
            // The emit goes first: an instruction that does both cuts behind its own vertex.
            if (Emits(opcode))
                AddEmit(corners);
            if (Cuts(opcode))
                AddCut();
        });
}

void SEmitPattern::AddEmit(uint32_t corners) {
    if (vertexCount == vertexLimit)
        return;
    ++vertexCount;
    // From the last corner on, each vertex of a strip completes a primitive: 5 vertices of a
    // triangle strip reach lengths 3, 4 and 5, and make 3 primitives.
    primitiveCount += ++stripLength_ >= corners;
}

void SEmitPattern::AddCut() {
    hasCuts = true;
    stripLength_ = 0;
    // Marks the latest vertex that was counted; before the first there is nothing to mark. After
    // 33 vertices the cut sets bit 0 of word 1, as 32 / 32 is 1 with no remainder.
    if (vertexCount)
        cuts[(vertexCount - 1) / 32] |= 1u << (vertexCount - 1) % 32;
}

// ---- The decomposer

CGeometryShaderDecomposer::CGeometryShaderDecomposer(const SDecomposerSetup& setup,
    CGeometryShader& shader, const SEmitPattern& pattern, bool isRasterized, bool pullsInputs)
    : CVectorStageDecomposer(setup, shader, pullsInputs), shader_(shader), pattern_(pattern),
      isRasterized_(isRasterized) {}

uint32_t CGeometryShaderDecomposer::GetInputVertexCount() const {
    return CountInputVertices(shader_);
}

uint32_t CGeometryShaderDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    // The thread has ended, so the rest of the main function is left out. Other functions are
    // still translated.
    if (hasEnded_ && IsMainFunction())
        return kSuccess;
    const EShaderOpcode opcode = instruction.GetOpcode();
    if (!Emits(opcode) && !Cuts(opcode))
        return CStageDecomposer::DecomposeInstruction(instruction, list);

    return Translate(list, [&](CVectorTranslation& t) {
        // A dynamic kernel checks the limit itself as it runs, so code is left out here only when
        // the limit is 0. A static one stops at the count that Analyze found.
        if (Emits(opcode) &&
            (pattern_.isDynamic ? pattern_.vertexLimit : emittedCount_ < pattern_.vertexCount)) {
            EmitVertex(t, GetStream(instruction));
            // Raised after EmitVertex, which reads it as the index of the present vertex.
            emittedCount_ += !pattern_.isDynamic;
        }
        // Only a dynamic kernel needs code for its cuts. Those of a static one stand in its
        // pattern.
        if (Cuts(opcode) && pattern_.isDynamic)
            CutPrimitive(t);
    });
}

// ---- Vertices

uint32_t CGeometryShaderDecomposer::CountHeaderVectors() const {
    // Must agree with what AddVertexHeader adds, as the registers taken there are counted by this.
    return !isRasterized_ ? 0 : GetShaderData().writesClipOrCullDistances ? 4 : 2;
}

void CGeometryShaderDecomposer::AddVertexHeader(
    CVectorTranslation& t, CVertexVectors& vertex) const {
    std::array<uint32_t, 4> all;
    const std::span<uint32_t> registers(all.data(), CountHeaderVectors());
    t.GetSymbols().TakeVirtualRegisters(registers);
    const SVertexHeaderOutputs outputs(GetShaderData().outputs);
    const auto readComponent = [&](const SVertexHeaderOutputs::SComponent& output) {
        return ReadOutput(t, output.reg).Component(output.component);
    };
    BuildVertexHeader(t, outputs, registers, [&](uint32_t reg) { return ReadOutput(t, reg); });

    if (outputs.slice) {
        // Holds the slice, as a signed number, within 0 to 2047: -3 becomes 0 and 5000 becomes
        // 2047.
        const SLirOperand least = t.Value(MOV_I, Int(0)), most = t.Value(MOV_I, Int(kLastSlice));
        t.Alu(IMIN, Part(registers[0], kY), t.Value(IMAX, readComponent(*outputs.slice), least),
            most);
    }
    if (outputs.viewport)
        t.Alu(IMOV, Part(registers[0], kZ), readComponent(*outputs.viewport));
    for (const uint32_t reg : registers)
        vertex.Add(Reg(reg));
}

CVertexVectors CGeometryShaderDecomposer::GatherVertex(CVectorTranslation& t) const {
    CVertexVectors vertex;
    if (isRasterized_)
        AddVertexHeader(t, vertex);
    for (const uint32_t reg : GetShaderData().outputs.GetDeclaredIndices())
        vertex.Add(ReadOutput(t, reg));
    return vertex;
}

// ---- Bookkeeping

void CGeometryShaderDecomposer::If(
    CVectorTranslation& t, Operand first, EComparison comparison, Operand second) {
    // On generation 6 the block takes the comparison and both operands; elsewhere a separate
    // compare makes the flag that it tests.
    if (t.IsGeneration6())
        t.GetBlocks().If(t, ESourceDataType::Unsigned, comparison, first, second);
    else
        t.GetBlocks().If(t, Test(t, first, comparison, second));
}

} // namespace Dovr3D
