/*
 * Puts the code around a translated vertex shader. Before the body it sets defaults and the call
 * stack, then fills scratch slots on generation 6 or lookup tables on later ones. After the body
 * it gathers the vertex and sends it to the URB. The default kernel has no shader body and sends
 * just a header and a position. Both ways end in EmitURBWrite, whose last message ends the thread.
 */
#include "dovr3d/compiler/decomposers/vertex/vertex_decomposer.h"

#include <algorithm>
#include <array>

#include "dovr3d/compiler/backend/symbols/vertex_symbol_table.h"
#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/decomposers/vertex_header.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/urb/vertex_urb_write.h"
#include "dovr3d/shaders/vertex_shader.h"

namespace Dovr3D {

namespace {

// This is even, so each message but the last holds whole rows and the division by kVectorsPerRow
// is exact: the second message starts at vector 14, which is row 7.
constexpr uint32_t kVectorsPerMessage = 14;
constexpr uint32_t kVectorsPerRow = CUrbMessages::kVectorsPerRow;

} // namespace

uint32_t CVorn6_0VertexShaderDecomposer::Create(
    const SDecomposerSetup& setup, const SKey& key, CVorn6_0VertexShaderDecomposer*& out) {
    out = nullptr;
    const uint32_t generation = setup.descriptor.renderCoreGeneration;
    // The constructor dereferences the shader, so a null one must be turned away here. On this
    // path `out` stays null.
    if (generation < kGeneration6 || generation > kGeneration7_5 || !key.shader)
        return kInvalidRequest;
    return CreateObject(out, setup, key);
}

CVorn6_0VertexShaderDecomposer::CVorn6_0VertexShaderDecomposer(
    const SDecomposerSetup& setup, const SKey& key)
    : CVectorStageDecomposer(setup, *key.shader),
      symbols_(static_cast<const CVorn4VertexShaderSymbolTable&>(setup.symbols)),
      writesTrace_(key.writesTrace == 1 && !IsVorn6()) {}

void CVorn6_0VertexShaderDecomposer::BeginKernel(CVectorTranslation& t) {
    if (writesTrace_)
        EmitKernelTraceStart(t);
    // This must come before StoreDefaultOutputs, which copies the output registers to scratch
    // memory as they stand.
    EmitDefaultVectors(t, GetShaderData(), symbols_);
    EmitCallStackSetup(t);
    if (IsVorn6()) {
        StoreIndexedInputs(t);
        StoreDefaultOutputs(t);
    } else {
        EmitLookupTables(t, GetShaderData(), symbols_);
    }
}

// An input's slot is its register number, so the slots of unindexed inputs are left unwritten.
void CVorn6_0VertexShaderDecomposer::StoreIndexedInputs(const CLirBuilder& b) const {
    for (const uint32_t reg : GetShaderData().inputs.GetDeclaredIndices()) {
        if (IsInputIndexed(reg)) {
            b.Move(ECommonOpcode::WRITEBLOCKSCRATCHREG_I, {},
                {Reg(symbols_.threadHeader.Get()), Reg(symbols_.inputs.Get(reg)), Int(reg)});
        }
    }
}

void CVorn6_0VertexShaderDecomposer::EndKernel(CVectorTranslation& t) {
    // CVertexVectors::Add doesn't check its bounds. A highest index below kMostOutputs means that
    // the declared outputs fit beside the four header vectors.
    if (!t.Require(GetHighestOutputIndex() < CVertexVectors::kMostOutputs))
        return;
    const auto readOutput = [&](uint32_t reg) { return ReadOutput(t, reg); };
    // The span points into the temporary that BuildVertex answers, which lives just until this
    // statement ends; don't keep the span in a variable.
    EmitURBWrite(t, BuildVertex(t, GetShaderData(), symbols_, readOutput).Get());
    KeepThreadHeader(t);
}

uint32_t CVorn6_0VertexShaderDecomposer::DecomposeDefaultKernel(CVorn4LIRInstructionList& list) {
    const uint32_t result = Translate(list, [&](CVectorTranslation& t) {
        const SLirOperand position = Reg(symbols_.position.Get());
        const SLirOperand depths = Reg(symbols_.sources.Get(1, 0));
        t.Move(ECommonOpcode::REPLICATEVECTOR, {depths}, {t.Header()});
        // Multiplying by w makes up for the later division by it: with w = 2 and a depth of 0.5, z
        // becomes 1, and 1 / 2 is 0.5 again.
        t.Alu(EParallelOpcode::FMUL, position.Masked(MaskOf(kZ)), position.Component(kW),
            depths.Component(kZ));
        EmitURBWrite(t, std::array{Reg(symbols_.vertexHeader.Get()), position});
    });
    if (Succeeded(result))
        CompleteInstructions(list);
    return result;
}

void CVorn6_0VertexShaderDecomposer::EmitURBWrite(
    CVectorTranslation& t, std::span<const SLirOperand> vectors) const {
    if (!IsVorn6()) {
        // The field covers bits 8 to 31, so 0xFF sets bits 8 to 15 and clears those above. It is
        // set in the thread header itself, once, before the vectors are cut into messages.
        constexpr SUrbHeaderField kAllChannelsOfBothVertices = {.element = CUrbMessages::kChannels,
            .firstBit = CUrbMessages::kFirstChannelBit,
            .bitCount = 32 - CUrbMessages::kFirstChannelBit,
            .value = CUrbMessages::kBothVectors};
        t.Add<CVorn7CPURBMessageHeaderInstruction>({t.Header()}, {t.Header()},
            EVorn7ParallelOpcode::URB_MESSAGE_HEADER_SET_IMM_VALUE, GetSimdWidth(),
            kAllChannelsOfBothVertices);
    }
    CutIntoMessages(vectors, kVectorsPerMessage, [&](auto part, uint32_t first, bool isLast) {
        const uint32_t row = first / kVectorsPerRow;
        if (IsVorn6())
            return EmitVorn6Message(t, part, row, isLast);
        // The trace must end before the last message is sent, because that message ends the thread
        // and nothing after it would run.
        if (isLast && writesTrace_)
            EmitKernelTraceEnd(t);
        Urb(t).WriteRows(
            t.Header(), part, {.globalOffset = row, .endsThread = isLast, .releasesEntry = isLast});
    });
}

void CVorn6_0VertexShaderDecomposer::EmitVorn6Message(
    const CLirBuilder& b, std::span<const SLirOperand> vectors, uint32_t row, bool isLast) const {
    // What a message is made of: the vectors, padding if need be, and the header at the end.
    std::array<SLirOperand, kVectorsPerMessage + 1> sources;
    auto end = std::ranges::copy(vectors, sources.begin()).out;
    // An odd count is padded with a zero vector to fill the last row. Only 13 vectors or fewer can
    // be odd here, so padding and header still fit into the 15 places.
    if (vectors.size() % kVectorsPerRow) {
        *end = Reg(symbols_.indices.Get(0, 0));
        b.Alu(EParallelOpcode::MOV_I, *end++, Int(0));
    }
    // Taken before the header is added, so it counts vectors and padding alone: 5 vectors give 6.
    const uint32_t count = end - sources.begin();
    *end++ = Reg(symbols_.threadHeader.Get());
    b.Add<CVorn4VSWriteURBInstruction>({}, {sources.begin(), end}, count, row, isLast);
}

} // namespace Dovr3D
