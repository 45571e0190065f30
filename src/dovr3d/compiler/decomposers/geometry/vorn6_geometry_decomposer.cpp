/*
 * Writes geometry kernels that bring their vertices to the URB in one of three ways. A static
 * kernel synchronises through FF_SYNC at its start, and writes each vertex with its final strip
 * bits. A direct one writes vertices at once, but completes each only when the next emit, a cut or
 * the end tells whether its strip goes on, and synchronises last. A buffered one keeps them in
 * scratch memory, and EndKernel replays them once their number is known. They share the header in
 * urbHeader, whose handle is replaced whenever a message allocates a new entry, and the counters
 * that BeginKernel clears.
 */
#include "dovr3d/compiler/decomposers/geometry/vorn6_geometry_decomposer.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/geometry/bit_set.h"
#include "dovr3d/compiler/lir/geometry/geometry_urb_write.h"
#include "dovr3d/shaders/geometry_shader.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EComparison;

namespace {

// Has to be a whole number of rows, as WriteUrb divides the index of a message's first vector by
// the vectors in a row. With two to a row, the second message starts at row 28 / 2 = 14.
constexpr uint32_t kVectorsPerMessage = 28;
constexpr uint32_t kVectorsPerRow = CUrbMessages::kVectorsPerRow;
// The topology stands above the strip bits: a triangle strip, 5 in hardware, gives 5 << 2 = 20
// before they are added.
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
    // Asks for room for as many vertices as may be emitted before the base class initialises. With
    // 2 header vectors, 3 outputs and a limit of 6, that is 5 * 6 = 30 vectors.
    if (IsBuffered())
        symbols_.scratch.extra = CountBufferedVectors() * pattern_.vertexLimit;
    return CVectorStageDecomposer::Initialize();
}

// The books are packed into two registers. emissionState has the control word of the present
// vertex in x, the vertices so far in y and the length of the strip in z. primitiveCount has the
// completed primitives in y, the streamed ones in z and the mark of a pending vertex in w; its x
// counts the vertices that ReplayVertices has read.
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

// ---- The URB. The kernel keeps the first vector of its messages' header: the entry's handle in x,
// the control word in z.

// The control word of a vertex. A point is a strip by itself.
uint32_t CVorn6_0GeometryShaderDecomposer::MakeControl(uint32_t stripBits) const {
    return FindOutputTopology(shader_.GetInfo().outputTopology)->hardware << kTopologyShift |
           (corners_ == 1 ? kStartsStrip | kEndsStrip : stripBits);
}

void CVorn6_0GeometryShaderDecomposer::SetControl(CVectorTranslation& t, Operand control) const {
    t.Alu(control.IsImmediate() ? MOV_I : IMOV, Part(symbols_.urbHeader.Get(), kZ), control);
}

SLirOperand CVorn6_0GeometryShaderDecomposer::JoinHeader(
    CVectorTranslation& t, Operand first) const {
    const SLirOperand header = t.WholeRegister(), low = t.Temporary(), high = t.Temporary();
    t.Copy(low, first);
    // A message header fills a whole register: the first half is the one given, the second comes
    // unchanged from the thread's own header.
    t.Copy(high, Reg(symbols_.threadHeader.Get() + 1));
    t.Join(ECommonOpcode::MULTIJOINREG, header, {low, high});
    return header;
}

void CVorn6_0GeometryShaderDecomposer::TakeHandle(CVectorTranslation& t, Operand answer) const {
    // Clears the top bit and keeps the others: an answer of 0x80000005 leaves 5 as the handle.
    t.Alu(UAND_I, Part(symbols_.urbHeader.Get(), kX), answer.Component(kX), Int(kHandleMask));
}

void CVorn6_0GeometryShaderDecomposer::WriteUrb(
    CVectorTranslation& t, std::span<const SLirOperand> vectors, const SUrbWrite& write) const {
    CutIntoMessages(vectors, kVectorsPerMessage, [&](auto part, uint32_t first, bool isLast) {
        // Completing, allocating and ending the thread wait for the last message, so that the
        // entry is not given up while vectors are still to come. With no vectors at all, a message
        // just carries these flags.
        const SUrbWrite own = isLast ? write : SUrbWrite{.isUsed = write.isUsed};
        const uint32_t count = part.size();
        std::array<SLirOperand, kVectorsPerMessage + 1> sources;
        std::ranges::copy(part, sources.begin());
        sources[count] = JoinHeader(t, Reg(symbols_.urbHeader.Get()));

        const SLirOperand answer = t.WholeRegister();
        t.Add<CVorn4GSURBInstruction>({&answer, own.allocates}, {sources.data(), count + 1},
            EUrbWriteOpcode::URB_WRITE, count,
            SVorn6UrbMessage{.responseLength = own.allocates,
                .globalOffset = first / kVectorsPerRow,
                .endOfThread = own.endsThread,
                .complete = own.completes,
                .used = own.isUsed,
                .allocate = own.allocates});
        // The writes that follow go to the new entry, so its handle has to be in the header before
        // them.
        if (own.allocates)
            TakeHandle(t, t.VectorOf(answer));
    });
}

// The header brings the number of primitives that are drawn in y, and in x the number of those that
// are streamed out, with the number of their vertices above it.
void CVorn6_0GeometryShaderDecomposer::EmitFfSync(CVectorTranslation& t) const {
    const SLirOperand counts = t.Temporary(), vertices = t.Temporary();
    // In a static kernel nothing counts primitives at run time, so the number found by the
    // analysis is put in here.
    if (!pattern_.isDynamic)
        Set(t, PrimitiveCount(), pattern_.primitiveCount);
    t.Copy(counts, Reg(symbols_.urbHeader.Get()));
    if (isRasterized_ || !shader_.GetInfo().isGenerated)
        t.Alu(IMOV, counts.Masked(1 << kY), PrimitiveCount());
    if (streamOutput_) {
        // For 4 triangles there are 4 * 3 = 12 vertices, so x becomes 12 << 16 | 4, or 0xC0004.
        t.Alu(UMUL_I_16BITRESULT, vertices, PrimitiveCount(), Int(corners_));
        t.Alu(SHL_I, vertices, vertices, Int(16));
        t.Alu(OR, counts.Masked(1 << kX), vertices, PrimitiveCount());
    }

    const SLirOperand answer = t.WholeRegister(), first = t.Temporary(), second = t.Temporary();
    t.Add<CVorn4GSURBInstruction>({answer}, {JoinHeader(t, counts)}, EUrbWriteOpcode::FF_SYNC, 0u,
        SVorn6UrbMessage{.responseLength = 1, .allocate = isRasterized_});
    t.Split(ECommonOpcode::SIMDSPLITREG, {first, second}, answer);
    // An entry was asked for only if vertices are drawn, so only then does the answer bring a
    // handle.
    if (isRasterized_)
        TakeHandle(t, first);
    if (streamOutput_)
        TakeStreamOutputIndices(t, first, second);
}

void CVorn6_0GeometryShaderDecomposer::EndThread(
    CVectorTranslation& t, std::span<const SLirOperand> vectors, SUrbWrite write) {
    if (streamOutput_) {
        const SLirOperand control = Part(symbols_.urbHeader.Get(), kZ);
        // Joins the streamed count to the control word already in the header. A caller therefore
        // sets that word before this, since SetControl would overwrite the count.
        t.Alu(OR, control, control, StreamedCount());
    }
    write.endsThread = true;
    WriteUrb(t, vectors, write);
    KeepThreadHeader(t);
    // Stops the translation of the main function, and keeps EndKernel from ending the thread
    // twice.
    hasEnded_ = true;
}

// ---- Beginning and end

void CVorn6_0GeometryShaderDecomposer::BeginKernel(CVectorTranslation& t) {
    EmitDefaultVectors(t, GetShaderData(), symbols_);
    if (GetShaderData().readsPrimitiveId)
        t.Alu(IMOV, Reg(symbols_.primitiveId.Get()), t.Header().Component(kY));
    t.Copy(Reg(symbols_.urbHeader.Get()), t.Header());
    SetControl(t, Int(MakeControl(kStartsStrip)));
    StoreIndexedInputs(t);
    StoreDefaultOutputs(t);
    EmitCallStackSetup(t);

    Set(t, Reg(symbols_.primitiveCount.Get()), 0);
    // Clears the whole register, so it has to come before the control word is put into its x.
    Set(t, Reg(symbols_.emissionState.Get()), 0);
    Set(t, Control(), MakeControl(kStartsStrip));
    if (streamOutput_)
        EmitStreamOutputSetup(t);

    // SETBITSET only adds bits, so the set must start out empty.
    if (IsBuffered()) {
        std::array<SLirOperand, kCutRegisters> parts;
        for (SLirOperand& part : parts)
            Set(t, part = t.Temporary(), 0);
        t.Join(ECommonOpcode::MULTIJOINREG, Reg(symbols_.cuts.Get(0)), parts);
    } else if (IsDirect()) {
        // FF_SYNC comes last in this kind of kernel, so an empty message fetches the entry for the
        // first vertex.
        WriteUrb(t, {}, {.allocates = true});
    } else if (!pattern_.isDynamic && pattern_.vertexCount && (isRasterized_ || streamOutput_)) {
        EmitFfSync(t);
    }
}

void CVorn6_0GeometryShaderDecomposer::StoreIndexedInputs(CVectorTranslation& t) const {
    const uint32_t perVertex = GetHighestInputIndex() + 1;
    for (uint32_t place = 0; place < symbols_.scratch.indexedInputs; ++place) {
        // Inputs lie vertex after vertex. If the highest register is 3, each vertex takes 4
        // places, and place 6 is register 2 of vertex 1. Registers that are not declared keep
        // their place but are not stored.
        if (GetShaderData().inputs.IsDeclared(place % perVertex)) {
            t.Move(ECommonOpcode::WRITEDUALSCRATCHREG_I, {},
                {t.Header(), Reg(symbols_.inputs.Get(place)), Int(place)});
        }
    }
}

void CVorn6_0GeometryShaderDecomposer::EndKernel(CVectorTranslation& t) {
    // A static kernel that reached the vertex limit has ended the thread with its last vertex.
    if (hasEnded_)
        return;
    if (IsDirect())
        EndDirectOutput(t);
    else if (IsBuffered())
        ReplayVertices(t);
    // The last message gives back the entry that was taken for a vertex which never came.
    const bool hasSynchronised =
        (isRasterized_ || streamOutput_) && (pattern_.isDynamic || pattern_.vertexCount);
    EndThread(t, {}, {.completes = hasSynchronised});
}

// ---- Emits and cuts

void CVorn6_0GeometryShaderDecomposer::EmitVertex(CVectorTranslation& t, uint32_t) {
    // Vertices that are neither drawn nor streamed out have no use, so no code is written for
    // them.
    if (!isRasterized_ && !streamOutput_)
        return;
    if (!pattern_.isDynamic)
        return EmitStaticVertex(t);

    // Drops, at run time, the vertices beyond the limit. This also keeps buffered ones within the
    // scratch space that Initialize asked for.
    If(t, VertexCount(), Less, Int(pattern_.vertexLimit));
    if (IsBuffered()) {
        EmitBufferedVertexWrite(t);
    } else {
        // A vertex still pending here was not cut, so its strip goes on and it is completed
        // without the end bit. This must come before the new write, as it fetches the entry which
        // that write fills.
        If(t, IsPending(), NotEqual, Int(0));
        CompletePendingVertex(t, false, kFinishVertex);
        t.GetBlocks().EndIf(t);
        WriteUrb(t, GatherVertex(t).Get(), {.isUsed = true});
        Set(t, IsPending(), 1);
    }
    // Counted after the write, because a buffered vertex is placed by the number of those before
    // it.
    CountVertex(t);
    t.GetBlocks().EndIf(t);
}

void CVorn6_0GeometryShaderDecomposer::CutPrimitive(CVectorTranslation& t) {
    Set(t, StripLength(), 0);
    if (IsDirect()) {
        // The pending vertex turns out to be the last of its strip. Without one, the entry in hand
        // stays for the next vertex.
        If(t, IsPending(), NotEqual, Int(0));
        CompletePendingVertex(t, true, kFinishVertex);
        Set(t, IsPending(), 0);
        t.GetBlocks().EndIf(t);
    } else if (IsBuffered()) {
        // Before the first vertex there is nothing to mark, and the count less one would wrap
        // around. A cut after the third vertex sets bit 2.
        If(t, VertexCount(), NotEqual, Int(0));
        t.Add<CVorn4GSDataContainerInstruction>({Reg(symbols_.cuts.Get(0))},
            {Plus(t, VertexCount(), -1)}, EUrbWriteOpcode::SETBITSET, kSimdWidth);
        t.GetBlocks().EndIf(t);
    }
}

void CVorn6_0GeometryShaderDecomposer::EmitStaticVertex(CVectorTranslation& t) {
    const bool isLast = emittedCount_ + 1 == pattern_.vertexCount;
    const bool startsStrip = ++stripLength_ == 1;
    // The last vertex closes its strip even if no cut follows it.
    const bool endsStrip = isLast || pattern_.IsCut(emittedCount_);
    const CVertexVectors vertex = GatherVertex(t);
    if (streamOutput_) {
        // The window takes in the new vertex first, since a primitive that it completes includes
        // it.
        ShiftWindow(t, vertex);
        if (stripLength_ >= corners_)
            EmitStreamOutputPrimitive(t, Int(stripLength_), isLast);
    }
    // Reset after the streaming above, which still needs the length, and before the return below,
    // so that kernels which only stream also begin a new strip.
    if (endsStrip)
        stripLength_ = 0;
    if (!isRasterized_)
        return;

    SetControl(
        t, Int(MakeControl((startsStrip ? kStartsStrip : 0) | (endsStrip ? kEndsStrip : 0))));
    // At the limit no later emit is translated, so this write can end the thread as well. With
    // fewer vertices EndKernel sends the end, and each write fetches another entry.
    if (emittedCount_ + 1 == pattern_.vertexLimit)
        EndThread(t, vertex.Get(), {.completes = true, .isUsed = true});
    else
        WriteUrb(t, vertex.Get(), kFinishVertex);
}

void CVorn6_0GeometryShaderDecomposer::CountVertex(CVectorTranslation& t) const {
    Increment(t, VertexCount());
    Increment(t, StripLength());
    // Tests the length after it was raised: a line strip of 4 vertices reaches 2, 3 and 4, which
    // counts 3 primitives.
    t.If(Test(t, StripLength(), GreaterEqual, Int(corners_)))
        .Alu(UADD_I, PrimitiveCount(), PrimitiveCount(), Int(1));
}

// ---- Vertices that are written at once

void CVorn6_0GeometryShaderDecomposer::CompletePendingVertex(
    CVectorTranslation& t, bool endsStrip, const SUrbWrite& write) const {
    // The end bit joins whatever the control word already says about the start, so a strip of a
    // single vertex carries both.
    if (endsStrip)
        t.Alu(UOR_I, Control(), Control(), Int(kEndsStrip));
    SetControl(t, Control());
    WriteUrb(t, {}, write);
    // The word now belongs to the next vertex, which starts a strip exactly when this one ended
    // its own.
    Set(t, Control(), MakeControl(endsStrip ? kStartsStrip : 0));
}

void CVorn6_0GeometryShaderDecomposer::EndDirectOutput(CVectorTranslation& t) const {
    If(t, IsPending(), NotEqual, Int(0));
    CompletePendingVertex(t, true, {.completes = true, .isUsed = true});
    t.GetBlocks().Else(t);
    // The entry in hand was never filled, so it is completed without being marked as used.
    WriteUrb(t, {}, {.completes = true});
    t.GetBlocks().EndIf(t);
    // The number of primitives is final only here, after the last emit.
    EmitFfSync(t);
}

// ---- Vertices that wait in scratch memory

uint32_t CVorn6_0GeometryShaderDecomposer::CountBufferedVectors() const {
    return CountHeaderVectors() + GetOutputCount();
}

SLirOperand CVorn6_0GeometryShaderDecomposer::LocateBufferedVertex(
    CVectorTranslation& t, Operand number) const {
    // Buffered vertices follow the indexed inputs and outputs in scratch memory. With 5 vectors
    // each, vertex 2 begins 10 places after them.
    const SLirOperand place = t.Value(UMUL_I_16BITRESULT, number, Int(CountBufferedVectors()));
    return Plus(t, place, symbols_.scratch.indexedInputs + symbols_.scratch.indexedOutputs);
}

void CVorn6_0GeometryShaderDecomposer::EmitBufferedVertexWrite(CVectorTranslation& t) {
    const SLirOperand place = LocateBufferedVertex(t, VertexCount());
    const CVertexVectors vertex = GatherVertex(t);
    for (uint32_t i = 0; i < vertex.Get().size(); ++i) {
        t.Move(
            ECommonOpcode::WRITEDUALSCRATCHREG, {}, {t.Header(), place, vertex.Get()[i], Int(i)});
    }
    // ReadBufferedVertex stamps its reads with this serial, so it moves on with each vertex
    // written.
    AdvanceScratchSerial(EScratchArea::IndexedTemporaries);
}

CVertexVectors CVorn6_0GeometryShaderDecomposer::ReadBufferedVertex(
    CVectorTranslation& t, Operand number) const {
    const SLirOperand place = LocateBufferedVertex(t, number);
    CVertexVectors vertex;
    for (uint32_t i = 0; i < CountBufferedVectors(); ++i) {
        const SLirOperand whole = t.WholeRegister();
        if (auto* read =
                t.RegisterCount(t.GetWholeCount())
                    .Move(ECommonOpcode::READDUALSCRATCHREG, {whole}, {t.Header(), place, Int(i)}))
            read->SetArrayWriteCount(GetScratchSerial(EScratchArea::IndexedTemporaries));
        vertex.Add(t.VectorOf(whole));
    }
    return vertex;
}

// Reads the buffered vertices back in order, from the counter that BeginKernel set to 0.
void CVorn6_0GeometryShaderDecomposer::ReplayVertices(CVectorTranslation& t) const {
    const SLirOperand number = Part(symbols_.primitiveCount.Get(), kX);
    If(t, VertexCount(), NotEqual, Int(0));
    EmitFfSync(t);
    // The emits left the length of the last strip here; the replay measures every strip anew.
    Set(t, StripLength(), 0);
    t.GetBlocks().Loop(t, CBlockWriter::EBlock::Loop, false);
    t.GetBlocks().Break(t, Test(t, number, GreaterEqual, VertexCount()));

    const CVertexVectors vertex = ReadBufferedVertex(t, number);
    ShiftWindow(t, vertex);
    Increment(t, StripLength());
    If(t, StripLength(), GreaterEqual, Int(corners_));
    // Nobody knows yet whether a later primitive finds room, so each primitive waits for its
    // writes.
    EmitStreamOutputPrimitive(t, StripLength(), true);
    t.GetBlocks().EndIf(t);

    const SLirOperand endsStrip = t.Temporary().Component(kX);
    // Looks up the cut by the vertex's own index, so it has to come before the counter is raised.
    t.Add<CVorn4GSDataContainerInstruction>(
        {endsStrip}, {number, Reg(symbols_.cuts.Get(0))}, EUrbWriteOpcode::GETBITSET, kSimdWidth);
    Increment(t, number);
    // The raised counter equals the count at the last vertex, which ends its strip with or without
    // a cut: of 5 vertices, index 4 becomes 5.
    t.If(Test(t, number, Equal, VertexCount())).Alu(MOV_I, endsStrip, Int(1));
    // The condition holds for the one instruction chained to it, so each use writes the test
    // again.
    const auto whereStripEnds = [&] { return t.If(Test(t, endsStrip, NotEqual, Int(0))); };
    // Comes after the primitive was streamed out, which needs the full length.
    whereStripEnds().Alu(MOV_I, StripLength(), Int(0));
    if (isRasterized_) {
        whereStripEnds().Alu(UOR_I, Control(), Control(), Int(kEndsStrip));
        SetControl(t, Control());
        WriteUrb(t, vertex.Get(), kFinishVertex);
        // Prepares the word for the next vertex: first as one within a strip, then, if this vertex
        // ended its strip, as the start of a new one.
        Set(t, Control(), MakeControl(0));
        whereStripEnds().Alu(MOV_I, Control(), Int(MakeControl(kStartsStrip)));
    }
    t.GetBlocks().BeginLoopEnd(t, CBlockWriter::EBlock::Loop);
    t.GetBlocks().EndLoop(t);
    t.GetBlocks().EndIf(t);
}

} // namespace Dovr3D
