#include "dovr3d/compiler/decomposers/vertex/vertex_decomposer.h"

#include <algorithm>
#include <array>

#include "dovr3d/compiler/backend/symbols/vertex_symbol_table.h"
#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/decomposers/vertex_header.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/urb/urb_access.h"
#include "dovr3d/compiler/lir/urb/urb_message_header.h"
#include "dovr3d/compiler/lir/urb/vertex_urb_write.h"
#include "dovr3d/compiler/translators/parallel/parallel_translator.h"
#include "dovr3d/shaders/vertex_shader.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kVectorsPerMessage = 14;
// Offsets in a vertex count rows.
constexpr uint32_t kVectorsPerRow = 2;

// The sources of one message: its vectors, a header and on generation 6 one for padding.
class CMessageSources {
public:
    void Add(uint32_t reg) { operands_[count_++] = Reg(reg); }
    void Add(std::span<const uint32_t> registers) {
        for (const uint32_t reg : registers)
            Add(reg);
    }
    uint32_t GetCount() const { return count_; }
    CLirOperands Get() const { return {operands_.data(), count_}; }

private:
    std::array<SLirOperand, kVectorsPerMessage + 1> operands_;
    uint32_t count_ = 0;
};

} // namespace

uint32_t CVorn6_0VertexShaderDecomposer::Create(
    const SDecomposerSetup& setup, const SKey& key, CVorn6_0VertexShaderDecomposer*& out) {
    out = nullptr;
    const uint32_t generation = setup.descriptor.renderCoreGeneration;
    if (generation < kGeneration6 || generation > kGeneration7_5 || !key.shader)
        return kInvalidRequest;
    return CreateObject(out, setup, key);
}

CVorn6_0VertexShaderDecomposer::CVorn6_0VertexShaderDecomposer(
    const SDecomposerSetup& setup, const SKey& key)
    : CStageDecomposer(setup, *key.shader, EChannelLayout::Parallel),
      symbols_(static_cast<const CVorn4VertexShaderSymbolTable&>(setup.symbols)),
      writesTrace_(key.writesTrace == 1 && !IsVorn6()) {}

uint32_t CVorn6_0VertexShaderDecomposer::Initialize() {
    CVorn4ChannelParallelShaderDecomposer* translator = nullptr;
    const uint32_t result = CVorn4ChannelParallelShaderDecomposer::Create(*this, translator);
    SetTranslator(translator);
    return result;
}

void CVorn6_0VertexShaderDecomposer::EmitPrologue(const CLirBuilder& b) {
    if (writesTrace_)
        EmitKernelTraceStart(b);
    EmitDefaultVectors(b, GetShaderData(), symbols_);
    EmitCallStackSetup(b);
    if (IsVorn6()) {
        StoreIndexedInputs(b);
        StoreDefaultOutputs(b);
    } else
        EmitLookupTables(b, GetShaderData(), symbols_);
}

void CVorn6_0VertexShaderDecomposer::StoreIndexedInputs(const CLirBuilder& b) const {
    for (const uint32_t reg : GetShaderData().inputs.GetDeclaredIndices()) {
        if (IsInputIndexed(reg)) {
            b.Move(ECommonOpcode::WRITEBLOCKSCRATCHREG_I, {},
                {Reg(symbols_.threadHeader.Get()), Reg(symbols_.inputs.Get(reg)), Int(reg)});
        }
    }
}

// What the shader leaves out of an output that an index may pick is the default there, too.
void CVorn6_0VertexShaderDecomposer::StoreDefaultOutputs(const CLirBuilder& b) {
    for (const uint32_t reg : GetShaderData().outputs.GetDeclaredIndices()) {
        if (!IsOutputIndexed(reg))
            continue;
        b.Move(ECommonOpcode::WRITEBLOCKSCRATCHREG_I, {},
            {Reg(symbols_.threadHeader.Get()), Reg(symbols_.outputs.Get(reg)),
                Int(symbols_.scratch.indexedInputs + reg)});
        AdvanceScratchSerial(EScratchArea::IndexedOutputs);
    }
}

SLirOperand CVorn6_0VertexShaderDecomposer::StageOutput(const CLirBuilder& b, uint32_t reg) const {
    const SLirOperand staged = Reg(symbols_.sources.Get(reg, 0));
    if (!IsVorn6() || !IsOutputIndexed(reg)) {
        b.Copy(staged, Reg(symbols_.outputs.Get(reg)));
    } else if (auto* read = b.Move(ECommonOpcode::READDUALSCRATCHREG_I, {staged},
                   {Reg(symbols_.threadHeader.Get()), Int(symbols_.scratch.indexedInputs + reg)})) {
        read->SetOutputWriteCount(GetScratchSerial(EScratchArea::IndexedOutputs));
    }
    return staged;
}

void CVorn6_0VertexShaderDecomposer::EmitEpilogue(const CLirBuilder& b) {
    constexpr uint32_t kMostOutputs = CVorn4VertexShaderSymbolTable::kSources;
    const SShaderData& data = GetShaderData();
    if (!b.Report(GetHighestOutputIndex() < kMostOutputs ? kSuccess : kInvalidRequest))
        return;

    std::array<uint32_t, 4 + kMostOutputs> vectors = {symbols_.vertexHeader.Get(),
        symbols_.position.Get(), symbols_.distances.Get(0), symbols_.distances.Get(1)};
    uint32_t count = data.writesClipOrCullDistances ? 4 : 2;
    BuildVertexHeader(b, SVertexHeaderOutputs(data.outputs), {vectors.data(), count},
        [&](uint32_t reg) { return StageOutput(b, reg); });
    for (const uint32_t reg : data.outputs.GetDeclaredIndices())
        vectors[count++] = StageOutput(b, reg).GetRegister();
    EmitURBWrite(b, {vectors.data(), count});
    KeepThreadHeader(b);
}

uint32_t CVorn6_0VertexShaderDecomposer::DecomposeDefaultKernel(CVorn4LIRInstructionList& list) {
    enum { kZ = 2, kW = 3 };
    uint32_t result = kSuccess;
    const CLirBuilder b = MakeBuilder(list, result);
    const SLirOperand position = Reg(symbols_.position.Get());
    const SLirOperand depths = Reg(symbols_.sources.Get(1, 0));
    b.Move(ECommonOpcode::REPLICATEVECTOR, {depths}, {Reg(symbols_.threadHeader.Get())});
    b.Alu(EParallelOpcode::FMUL, position.Masked(1 << kZ), position.Component(kW),
        depths.Component(kZ));
    EmitURBWrite(b, std::array{symbols_.vertexHeader.Get(), position.GetRegister()});
    if (Succeeded(result))
        CompleteInstructions(list);
    return result;
}

void CVorn6_0VertexShaderDecomposer::EmitURBWrite(
    const CLirBuilder& b, std::span<const uint32_t> vectors) {
    if (!IsVorn6()) {
        constexpr SUrbHeaderField kAllChannelsOfBothVertices = {
            .element = 5, .firstBit = 8, .bitCount = 24, .value = 0xFF};
        const SLirOperand header = Reg(symbols_.threadHeader.Get());
        b.Add<CVorn7CPURBMessageHeaderInstruction>({header}, {header},
            EVorn7ParallelOpcode::URB_MESSAGE_HEADER_SET_IMM_VALUE, GetSimdWidth(),
            kAllChannelsOfBothVertices);
    }
    for (uint32_t first = 0; first < vectors.size(); first += kVectorsPerMessage) {
        const bool isLast = first + kVectorsPerMessage >= vectors.size();
        const auto part = vectors.subspan(first, isLast ? std::dynamic_extent : kVectorsPerMessage);
        if (IsVorn6())
            EmitVorn6Message(b, part, first / kVectorsPerRow, isLast);
        else
            EmitVorn7Message(b, part, first / kVectorsPerRow, isLast);
    }
}

void CVorn6_0VertexShaderDecomposer::EmitVorn6Message(
    const CLirBuilder& b, std::span<const uint32_t> vectors, uint32_t offset, bool isLast) const {
    CMessageSources sources;
    sources.Add(vectors);
    if (vectors.size() % kVectorsPerRow) {
        const uint32_t padding = symbols_.indices.Get(0, 0);
        b.Alu(EParallelOpcode::MOV_I, Reg(padding), Int(0));
        sources.Add(padding);
    }
    const uint32_t count = sources.GetCount();
    sources.Add(symbols_.threadHeader.Get());
    b.Add<CVorn4VSWriteURBInstruction>({}, sources.Get(), count, offset, isLast);
}

void CVorn6_0VertexShaderDecomposer::EmitVorn7Message(
    const CLirBuilder& b, std::span<const uint32_t> vectors, uint32_t offset, bool isLast) {
    if (isLast && writesTrace_)
        EmitKernelTraceEnd(b);
    CMessageSources sources;
    sources.Add(symbols_.threadHeader.Get());
    sources.Add(vectors);
    b.Add<CVorn7CPURBAccessInstruction>({}, sources.Get(), EVorn7ParallelOpcode::URB_WRITE_HWORD,
        GetSimdWidth(),
        SUrbAccessOptions{.valueCount = static_cast<uint32_t>(vectors.size()),
            .globalOffset = offset,
            .endsThread = isLast,
            .releasesEntry = isLast});
}

} // namespace Dovr3D
