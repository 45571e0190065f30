#include "dovr3d/compiler/decomposers/geometry/vorn6_geometry_decomposer.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/geometry/bit_set.h"
#include "dovr3d/compiler/lir/geometry/geometry_urb_write.h"
#include "dovr3d/compiler/translators/block_writer.h"
#include "dovr3d/shaders/geometry_shader.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EComparison;

namespace {

constexpr uint32_t kVectorsPerMessage = 28;
constexpr uint32_t kVectorsPerRow = 2;
constexpr uint32_t kTopologyShift = 2;
constexpr uint32_t kHandleMask = 0x7FFFFFFF;
constexpr uint32_t kCutRegisters = 8;
constexpr SUrbWrite kFinishVertex = {.completes = true, .isUsed = true, .allocates = true};

} // namespace

CVorn6_0GeometryShaderDecomposer::CVorn6_0GeometryShaderDecomposer(const SDecomposerSetup& setup,
    CGeometryShader& shader, const SEmitPattern& pattern, bool isRasterized,
    const CStreamOutput* streamOutput)
    : CGeometryShaderDecomposer(setup, shader, pattern, isRasterized),
      symbols_(static_cast<CVorn4GeometryShaderSymbolTable&>(setup.symbols)),
      streamOutput_(streamOutput), corners_(CountOutputCorners(shader)) {}

uint32_t CVorn6_0GeometryShaderDecomposer::Initialize() {
    if (IsBuffered())
        symbols_.scratch.extra = CountBufferedVectors() * pattern_.vertexLimit;
    return CGeometryShaderDecomposer::Initialize();
}

SLirOperand CVorn6_0GeometryShaderDecomposer::Control() const {
    return Part(symbols_.emissionState.Get(), kX);
}
SLirOperand CVorn6_0GeometryShaderDecomposer::VertexCount() const {
    return Part(symbols_.emissionState.Get(), kY);
}
SLirOperand CVorn6_0GeometryShaderDecomposer::StripLength() const {
    return Part(symbols_.emissionState.Get(), kZ);
}
SLirOperand CVorn6_0GeometryShaderDecomposer::PrimitiveCount() const {
    return Part(symbols_.primitiveCount.Get(), kY);
}
SLirOperand CVorn6_0GeometryShaderDecomposer::StreamedCount() const {
    return Part(symbols_.primitiveCount.Get(), kZ);
}
SLirOperand CVorn6_0GeometryShaderDecomposer::IsPending() const {
    return Part(symbols_.primitiveCount.Get(), kW);
}

// ---- The URB. Of a message's header the kernel keeps the first vector: the entry's handle in x,
// the control word in z.

// A point is a strip by itself.
uint32_t CVorn6_0GeometryShaderDecomposer::MakeControl(uint32_t stripBits) const {
    return FindOutputTopology(shader_.GetInfo().outputTopology)->hardware << kTopologyShift |
           (corners_ == 1 ? kStartsStrip | kEndsStrip : stripBits);
}

void CVorn6_0GeometryShaderDecomposer::SetControl(Builder b, Operand control) const {
    b.Alu(control.IsImmediate() ? MOV_I : IMOV, Part(symbols_.urbHeader.Get(), kZ), control);
}

SLirOperand CVorn6_0GeometryShaderDecomposer::JoinHeader(Builder b, Operand first) const {
    const SLirOperand header = NewWhole(), low = NewVector(), high = NewVector();
    b.Copy(low, first);
    b.Copy(high, Reg(symbols_.threadHeader.Get() + 1));
    b.Join(ECommonOpcode::MULTIJOINREG, header, {low, high});
    return header;
}

void CVorn6_0GeometryShaderDecomposer::TakeHandle(Builder b, Operand answer) const {
    b.Alu(UAND_I, Part(symbols_.urbHeader.Get(), kX), answer.Component(kX), Int(kHandleMask));
}

void CVorn6_0GeometryShaderDecomposer::WriteUrb(
    Builder b, std::span<const SLirOperand> vectors, const SUrbWrite& write) const {
    uint32_t first = 0;
    do {
        const uint32_t count = std::min<uint32_t>(vectors.size() - first, kVectorsPerMessage);
        const SUrbWrite part =
            first + count == vectors.size() ? write : SUrbWrite{.isUsed = write.isUsed};
        std::array<SLirOperand, kVectorsPerMessage + 1> sources;
        std::ranges::copy(vectors.subspan(first, count), sources.begin());
        sources[count] = JoinHeader(b, Reg(symbols_.urbHeader.Get()));

        const SLirOperand answer = NewWhole();
        b.Add<CVorn4GSURBInstruction>({&answer, part.allocates}, {sources.data(), count + 1},
            EUrbWriteOpcode::URB_WRITE, count,
            SVorn6UrbMessage{.responseLength = part.allocates,
                .globalOffset = first / kVectorsPerRow,
                .endOfThread = part.endsThread,
                .complete = part.completes,
                .used = part.isUsed,
                .allocate = part.allocates});
        if (part.allocates)
            TakeHandle(b, FirstVectorOf(b, answer));
        first += count;
    } while (first < vectors.size());
}

// The header counts the primitives that are drawn in y, and in x those that are streamed out, with
// their vertices above them.
void CVorn6_0GeometryShaderDecomposer::EmitFfSync(Builder b) const {
    const SLirOperand counts = NewVector(), vertices = NewVector();
    if (!pattern_.isDynamic)
        Set(b, PrimitiveCount(), pattern_.primitiveCount);
    b.Copy(counts, Reg(symbols_.urbHeader.Get()));
    if (isRasterized_ || !shader_.GetInfo().isGenerated)
        b.Alu(IMOV, counts.Masked(1 << kY), PrimitiveCount());
    if (streamOutput_) {
        b.Alu(UMUL_I_16BITRESULT, vertices, PrimitiveCount(), Int(corners_));
        b.Alu(SHL_I, vertices, vertices, Int(16));
        b.Alu(OR, counts.Masked(1 << kX), vertices, PrimitiveCount());
    }

    const SLirOperand answer = NewWhole(), first = NewVector(), second = NewVector();
    b.Add<CVorn4GSURBInstruction>({answer}, {JoinHeader(b, counts)}, EUrbWriteOpcode::FF_SYNC, 0u,
        SVorn6UrbMessage{.responseLength = 1, .allocate = isRasterized_});
    b.Split(ECommonOpcode::SIMDSPLITREG, {first, second}, answer);
    if (isRasterized_)
        TakeHandle(b, first);
    if (streamOutput_)
        TakeStreamOutputIndices(b, first, second);
}

void CVorn6_0GeometryShaderDecomposer::EndThread(
    Builder b, std::span<const SLirOperand> vectors, SUrbWrite write) {
    if (streamOutput_) {
        const SLirOperand control = Part(symbols_.urbHeader.Get(), kZ);
        b.Alu(OR, control, control, StreamedCount());
    }
    write.endsThread = true;
    WriteUrb(b, vectors, write);
    KeepThreadHeader(b);
    hasEnded_ = true;
}

// ---- Beginning and end

void CVorn6_0GeometryShaderDecomposer::EmitPrologue(Builder b) {
    EmitDefaultVectors(b, GetShaderData(), symbols_);
    if (GetShaderData().readsPrimitiveId)
        b.Alu(IMOV, Reg(symbols_.primitiveId.Get()), ThreadHeader().Component(kY));
    b.Copy(Reg(symbols_.urbHeader.Get()), ThreadHeader());
    SetControl(b, Int(MakeControl(kStartsStrip)));
    StoreIndexedInputs(b);
    StoreDefaultOutputs(b);
    EmitCallStackSetup(b);

    Set(b, Reg(symbols_.primitiveCount.Get()), 0);
    Set(b, Reg(symbols_.emissionState.Get()), 0);
    Set(b, Control(), MakeControl(kStartsStrip));
    if (streamOutput_)
        EmitStreamOutputSetup(b);

    if (IsBuffered()) {
        std::array<SLirOperand, kCutRegisters> parts;
        for (SLirOperand& part : parts)
            Set(b, part = NewVector(), 0);
        b.Join(ECommonOpcode::MULTIJOINREG, Reg(symbols_.cuts.Get(0)), parts);
    } else if (IsDirect()) {
        WriteUrb(b, {}, {.allocates = true});
    } else if (!pattern_.isDynamic && pattern_.vertexCount && (isRasterized_ || streamOutput_)) {
        EmitFfSync(b);
    }
}

void CVorn6_0GeometryShaderDecomposer::StoreIndexedInputs(Builder b) const {
    const uint32_t perVertex = GetHighestInputIndex() + 1;
    for (uint32_t place = 0; place < symbols_.scratch.indexedInputs; ++place) {
        if (GetShaderData().inputs.IsDeclared(place % perVertex)) {
            b.Move(ECommonOpcode::WRITEDUALSCRATCHREG_I, {},
                {ThreadHeader(), Reg(symbols_.inputs.Get(place)), Int(place)});
        }
    }
}

void CVorn6_0GeometryShaderDecomposer::StoreDefaultOutputs(Builder b) {
    for (const uint32_t reg : GetShaderData().outputs.GetDeclaredIndices()) {
        if (!IsOutputIndexed(reg))
            continue;
        b.Move(ECommonOpcode::WRITEDUALSCRATCHREG_I, {},
            {ThreadHeader(), Reg(symbols_.outputs.Get(reg)),
                Int(symbols_.scratch.indexedInputs + reg)});
        AdvanceScratchSerial(EScratchArea::IndexedOutputs);
    }
}

void CVorn6_0GeometryShaderDecomposer::EmitEpilogue(Builder b) {
    if (hasEnded_)
        return;
    if (IsDirect())
        EndDirectOutput(b);
    else if (IsBuffered())
        ReplayVertices(b);
    // It gives back the entry that was taken for a vertex which never came.
    const bool hasSynchronised =
        (isRasterized_ || streamOutput_) && (pattern_.isDynamic || pattern_.vertexCount);
    EndThread(b, {}, {.completes = hasSynchronised});
}

// ---- Emits and cuts

void CVorn6_0GeometryShaderDecomposer::EmitVertex(Builder b, uint32_t) {
    if (!isRasterized_ && !streamOutput_)
        return;
    if (!pattern_.isDynamic)
        return EmitStaticVertex(b);

    If(b, VertexCount(), Less, Int(pattern_.vertexLimit));
    if (IsBuffered()) {
        EmitBufferedVertexWrite(b);
    } else {
        If(b, IsPending(), NotEqual, Int(0));
        CompletePendingVertex(b, false, kFinishVertex);
        EndIf(b);
        WriteUrb(b, GatherVertex(b).Get(), {.isUsed = true});
        Set(b, IsPending(), 1);
    }
    CountVertex(b);
    EndIf(b);
}

void CVorn6_0GeometryShaderDecomposer::CutPrimitive(Builder b) {
    Set(b, StripLength(), 0);
    if (IsDirect()) {
        If(b, IsPending(), NotEqual, Int(0));
        CompletePendingVertex(b, true, kFinishVertex);
        Set(b, IsPending(), 0);
        EndIf(b);
    } else if (IsBuffered()) {
        If(b, VertexCount(), NotEqual, Int(0));
        b.Add<CVorn4GSDataContainerInstruction>({Reg(symbols_.cuts.Get(0))},
            {Plus(b, VertexCount(), -1)}, EUrbWriteOpcode::SETBITSET, kSimdWidth);
        EndIf(b);
    }
}

void CVorn6_0GeometryShaderDecomposer::EmitStaticVertex(Builder b) {
    const bool isLast = emittedCount_ + 1 == pattern_.vertexCount;
    const bool startsStrip = ++stripLength_ == 1;
    const bool endsStrip = isLast || pattern_.IsCut(emittedCount_);
    const CVertex vertex = GatherVertex(b);
    if (streamOutput_) {
        ShiftWindow(b, vertex);
        if (stripLength_ >= corners_)
            EmitStreamOutputPrimitive(b, Int(stripLength_), isLast);
    }
    if (endsStrip)
        stripLength_ = 0;
    if (!isRasterized_)
        return;

    SetControl(
        b, Int(MakeControl((startsStrip ? kStartsStrip : 0) | (endsStrip ? kEndsStrip : 0))));
    if (emittedCount_ + 1 == pattern_.vertexLimit)
        EndThread(b, vertex.Get(), {.completes = true, .isUsed = true});
    else
        WriteUrb(b, vertex.Get(), kFinishVertex);
}

void CVorn6_0GeometryShaderDecomposer::CountVertex(Builder b) const {
    Increment(b, VertexCount());
    Increment(b, StripLength());
    b.If(Test(b, StripLength(), GreaterEqual, Int(corners_)))
        .Alu(UADD_I, PrimitiveCount(), PrimitiveCount(), Int(1));
}

// ---- Vertices that are written at once

void CVorn6_0GeometryShaderDecomposer::CompletePendingVertex(
    Builder b, bool endsStrip, const SUrbWrite& write) const {
    if (endsStrip)
        b.Alu(UOR_I, Control(), Control(), Int(kEndsStrip));
    SetControl(b, Control());
    WriteUrb(b, {}, write);
    Set(b, Control(), MakeControl(endsStrip ? kStartsStrip : 0));
}

void CVorn6_0GeometryShaderDecomposer::EndDirectOutput(Builder b) const {
    If(b, IsPending(), NotEqual, Int(0));
    CompletePendingVertex(b, true, {.completes = true, .isUsed = true});
    Else(b);
    WriteUrb(b, {}, {.completes = true});
    EndIf(b);
    EmitFfSync(b);
}

// ---- Vertices that wait in scratch memory

uint32_t CVorn6_0GeometryShaderDecomposer::CountBufferedVectors() const {
    return CountHeaderVectors() + GetOutputCount();
}

SLirOperand CVorn6_0GeometryShaderDecomposer::LocateBufferedVertex(
    Builder b, Operand number) const {
    const SLirOperand place = NewVector();
    b.Alu(UMUL_I_16BITRESULT, place, number, Int(CountBufferedVectors()));
    return Plus(b, place, symbols_.scratch.indexedInputs + symbols_.scratch.indexedOutputs);
}

void CVorn6_0GeometryShaderDecomposer::EmitBufferedVertexWrite(Builder b) {
    const SLirOperand place = LocateBufferedVertex(b, VertexCount());
    const CVertex vertex = GatherVertex(b);
    for (uint32_t i = 0; i < vertex.Get().size(); ++i) {
        b.Move(ECommonOpcode::WRITEDUALSCRATCHREG, {},
            {ThreadHeader(), place, vertex.Get()[i], Int(i)});
    }
    AdvanceScratchSerial(EScratchArea::IndexedTemporaries);
}

CGeometryShaderDecomposer::CVertex CVorn6_0GeometryShaderDecomposer::ReadBufferedVertex(
    Builder b, Operand number) const {
    const SLirOperand place = LocateBufferedVertex(b, number);
    CVertex vertex;
    for (uint32_t i = 0; i < CountBufferedVectors(); ++i) {
        const SLirOperand whole = NewWhole();
        if (auto* read = b.RegisterCount(symbols_.GetRegistersPerValue())
                             .Move(ECommonOpcode::READDUALSCRATCHREG, {whole},
                                 {ThreadHeader(), place, Int(i)}))
            read->SetArrayWriteCount(GetScratchSerial(EScratchArea::IndexedTemporaries));
        vertex.Add(FirstVectorOf(b, whole));
    }
    return vertex;
}

void CVorn6_0GeometryShaderDecomposer::ReplayVertices(Builder b) const {
    const SLirOperand number = Part(symbols_.primitiveCount.Get(), kX);
    If(b, VertexCount(), NotEqual, Int(0));
    EmitFfSync(b);
    Set(b, StripLength(), 0);
    GetBlocks().Loop(b, CBlockWriter::EBlock::Loop, false);
    GetBlocks().Break(b, Test(b, number, GreaterEqual, VertexCount()));

    const CVertex vertex = ReadBufferedVertex(b, number);
    ShiftWindow(b, vertex);
    Increment(b, StripLength());
    If(b, StripLength(), GreaterEqual, Int(corners_));
    // Whether a later primitive finds room is not known yet, so each waits for its writes.
    EmitStreamOutputPrimitive(b, StripLength(), true);
    EndIf(b);

    const SLirOperand endsStrip = NewVector().Component(kX);
    b.Add<CVorn4GSDataContainerInstruction>(
        {endsStrip}, {number, Reg(symbols_.cuts.Get(0))}, EUrbWriteOpcode::GETBITSET, kSimdWidth);
    Increment(b, number);
    b.If(Test(b, number, Equal, VertexCount())).Alu(MOV_I, endsStrip, Int(1));
    const auto whereStripEnds = [&] { return b.If(Test(b, endsStrip, NotEqual, Int(0))); };
    whereStripEnds().Alu(MOV_I, StripLength(), Int(0));
    if (isRasterized_) {
        whereStripEnds().Alu(UOR_I, Control(), Control(), Int(kEndsStrip));
        SetControl(b, Control());
        WriteUrb(b, vertex.Get(), kFinishVertex);
        Set(b, Control(), MakeControl(0));
        whereStripEnds().Alu(MOV_I, Control(), Int(MakeControl(kStartsStrip)));
    }
    GetBlocks().BeginLoopEnd(b, CBlockWriter::EBlock::Loop);
    GetBlocks().EndLoop(b);
    EndIf(b);
}

} // namespace Dovr3D
