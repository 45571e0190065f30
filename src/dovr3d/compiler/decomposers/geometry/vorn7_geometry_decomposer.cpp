/*
 * Plans how the threads of a geometry shader are dispatched and then builds the kernel that fills
 * their URB entries. The plan comes first, because the number of objects in a thread, the way
 * inputs are read and the size of the control data shape all the code after it. At run time the
 * beginning clears the counters, each emitted vertex goes behind the control data at a fixed or a
 * counted offset, and cuts and streams are gathered on the way. The control data are written last,
 * in the message that also brings the vertex count and ends the thread. Static kernels know
 * offsets, counts and control data in advance; dynamic ones keep them in registers.
 */
#include "dovr3d/compiler/decomposers/geometry/vorn7_geometry_decomposer.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/lir/geometry/control_data.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EComparison;
using enum CUrbMessages::EElement;
using EUrbOpcode = EVorn7ParallelOpcode;

namespace {

constexpr uint32_t kVectorsPerRow = CUrbMessages::kVectorsPerRow;
constexpr uint32_t kBitsPerRow = 256;
// The arrays of control vectors have this size, so a plan may have 8 rows at most. These are 2048
// bits, or 1024 vertices at two bits each.
constexpr uint32_t kMostControlVectors = 16;
constexpr uint32_t kMostInputRegisters = 64;
constexpr uint32_t kMostVerticesOfTwoPrimitives = 16;

constexpr uint32_t RoundUpToEven(uint32_t count) {
    return count + count % 2;
}

// A builder whose failures stay with it. The trace uses it: a kernel without one still draws.
CLirBuilder WithOwnResult(const CLirBuilder& b) {
    return {b.GetList(), b.GetDescriptor(), b.GetForm()};
}

} // namespace

SVorn7GeometryPlan::SVorn7GeometryPlan(
    const CGeometryShader& shader, const SEmitPattern& pattern, CAdapterFlags adapter) {
    using enum EGeometryDispatch;
    const SGeometryShaderInfo& info = shader.GetInfo();
    const SShaderData& data = shader.GetData();
    const uint32_t vertices = CountInputVertices(shader);
    const uint32_t vectors = vertices * RoundUpToEven(data.inputs.GetCount());

    // Instances come first, whatever the number of vertices; the limit of 16 vertices only decides
    // between one primitive and two.
    dispatch = data.hasInstanceId || info.instanceCount > 1 ? TwoInstances
               : vertices > kMostVerticesOfTwoPrimitives    ? Primitive
                                                            : TwoPrimitives;
    // Overrides the choice for instances too. It must stand before the inputs are counted, since
    // that count depends on the dispatch.
    if (data.readsPrimitiveId && adapter.IsSet(EAdapterFlag::PrimitiveIdOfOnePrimitive))
        dispatch = Primitive;
    // Only patches can have their inputs pulled; other primitives fall back to one primitive for
    // each thread. Two patches of 8 vertices with 5 inputs would need 2 * 8 * 5 = 80 registers,
    // more than 64, so their inputs are pulled.
    if (info.inputPrimitive >= kFirstPatchPrimitive) {
        const uint32_t needed =
            dispatch == TwoPrimitives ? 2 * vertices * data.inputs.GetCount() : vectors;
        pullsInputs = needed > kMostInputRegisters;
    } else if (dispatch == TwoPrimitives && vectors > kMostInputRegisters) {
        // The inputs of a single primitive take half the registers.
        dispatch = Primitive;
    }
    inputOffset = GetInputVertexOffset(shader);

    // Points have no strips to cut, and only they can name streams, so the two formats exclude
    // each other.
    const bool hasPoints = CountOutputCorners(shader) == 1;
    if (hasPoints && std::popcount(pattern.streams) > 1)
        controlFormat = EControlDataFormat::Streams;
    else if (!hasPoints && pattern.hasCuts)
        controlFormat = EControlDataFormat::Cuts;
    // The values of the enumeration serve as bits for each vertex: None is 0, Cuts 1 and Streams
    // 2. Their order must not change.
    const uint32_t bitsEach = static_cast<uint32_t>(controlFormat);
    const uint32_t bits =
        bitsEach * (pattern.isDynamic ? pattern.vertexLimit : pattern.vertexCount);
    // Rounds up to whole rows: 300 vertices with cuts need 300 bits and so 2 rows. Without a
    // format there are no bits and no rows. A dynamic kernel reserves room for its limit, as its
    // real count is known only at the end.
    controlDataSize = (bits + kBitsPerRow - 1) / kBitsPerRow;
}

// A rasterized vertex has 2 vectors before its outputs, or 4 with clip or cull distances. Three
// outputs without distances make 5 vectors, padded to 6. A size of 1 is not padded, which is how
// HasSingleVector recognizes it; a vertex without any vectors gets this size as well.
uint32_t GetVorn7VertexSize(const CGeometryShader& shader, bool isRasterized) {
    const SShaderData& data = shader.GetData();
    const uint32_t vectors = data.outputs.GetCount() + (!isRasterized                       ? 0
                                                           : data.writesClipOrCullDistances ? 4
                                                                                            : 2);
    return vectors <= 1 ? 1 : RoundUpToEven(vectors);
}

CVorn7_0GeometryShaderDecomposer::CVorn7_0GeometryShaderDecomposer(const SDecomposerSetup& setup,
    CGeometryShader& shader, const SEmitPattern& pattern, bool isRasterized,
    const SVorn7GeometryPlan& plan, bool writesTrace)
    : CGeometryShaderDecomposer(setup, shader, pattern, isRasterized, plan.pullsInputs),
      symbols_(static_cast<CVorn7GeometryShaderSymbolTable&>(setup.symbols)), plan_(plan),
      writesTrace_(writesTrace) {}

// ---- Headers

SLirOperand CVorn7_0GeometryShaderDecomposer::MakeHeader(CVectorTranslation& t) const {
    // The number of the instance, which stands above each handle, is cleared.
    SLirOperand header = Urb(t).WithField(t.Header(), {.element = kCounts});
    // Clears bits 27 to 31 of both handles and keeps the lower 27.
    for (const uint32_t handle : {kFirstHandle, kSecondHandle})
        header = Urb(t).WithField(header, {.element = handle, .firstBit = 27, .bitCount = 5});
    return Urb(t).WithChannels(header);
}

SLirOperand CVorn7_0GeometryShaderDecomposer::MakeLastHeader(CVectorTranslation& t) const {
    const SLirOperand header = MakeHeader(t);
    // The count goes into both halves of the element, one for each object: 3 vertices give
    // 0x00030003. A dynamic kernel fills the halves from its counter instead.
    if (!pattern_.isDynamic)
        return Urb(t).WithField(
            header, {.element = kCounts, .value = emittedCount_ << 16 | emittedCount_});
    return Urb(t).WithValues(header, VertexCount(), {.element = kCounts, .bitCount = 16},
        {.element = kCounts, .firstBit = 16, .bitCount = 16});
}

// ---- Beginning and end

void CVorn7_0GeometryShaderDecomposer::BeginKernel(CVectorTranslation& t) {
    if (writesTrace_)
        EmitKernelTraceStart(WithOwnResult(t));
    if (GetShaderData().readsPrimitiveId)
        t.Alu(
            IMOV, Reg(symbols_.primitiveId.Get()), Reg(symbols_.secondHeader.Get()).Component(kX));
    EmitDefaultVectors(t, GetShaderData(), symbols_);
    // One register has the vertex count in X, the place of the instance counter in Y and the
    // offset in W. It must be cleared as a whole before the next lines set its parts.
    Set(t, Reg(symbols_.vertexCount.Get()), 0);
    Set(t, UrbOffset(), GetFirstVertexOffset());
    // FinishInputReads uses the counter only for more than one thread, which takes more than one
    // instance.
    if (plan_.pullsInputs && shader_.GetInfo().instanceCount > 1)
        BuildInstanceCounter(t);

    // Must start from zero, because vertices of stream 0 and vertices without a cut after them are
    // never marked.
    if (HasComputedControlData()) {
        std::array<SLirOperand, kMostControlVectors> parts;
        for (uint32_t i = 0; i < CountControlVectors(); ++i)
            Set(t, parts[i] = t.Temporary(), 0);
        t.Join(ECommonOpcode::MULTIJOINREG, Reg(symbols_.controlData.Get(0)),
            {parts.data(), CountControlVectors()});
    }
    EmitCallStackSetup(t);
    EmitLookupTables(t, GetShaderData(), symbols_);
}

// The control data must come last: their final message ends the thread, so neither the release of
// the inputs nor the trace could follow it.
void CVorn7_0GeometryShaderDecomposer::EndKernel(CVectorTranslation& t) {
    if (plan_.pullsInputs)
        FinishInputReads(t);
    if (writesTrace_)
        EmitKernelTraceEnd(WithOwnResult(t));
    WriteControlData(t);
}

// ---- Vertices

uint32_t CVorn7_0GeometryShaderDecomposer::GetFirstVertexOffset() const {
    // The vertices begin behind the control data. One row of these gives an offset of 1, or of 2
    // if offsets count vectors.
    return plan_.controlDataSize * (HasSingleVector() ? kVectorsPerRow : 1);
}

// Sizes above 1 are even, so the division leaves no rest: 6 vectors are 3 rows.
uint32_t CVorn7_0GeometryShaderDecomposer::GetVertexStep() const {
    return HasSingleVector() ? 1 : GetVorn7VertexSize(shader_, isRasterized_) / kVectorsPerRow;
}

void CVorn7_0GeometryShaderDecomposer::WriteRows(CVectorTranslation& t, Operand header,
    std::span<const SLirOperand> vectors, const SUrbAccessOptions& options) const {
    // Each message starts where the one before ended: a part that begins at vector 8 lies 4 rows
    // further on. Only the last part may end the thread and release the entry, and it takes the
    // header with the vertex count in place of the one passed in.
    CutIntoMessages(vectors, Urb(t).GetCapacity(), [&](auto part, uint32_t first, bool isLast) {
        SUrbAccessOptions own = options;
        own.globalOffset += first / kVectorsPerRow;
        own.endsThread = own.releasesEntry = options.endsThread && isLast;
        Urb(t).WriteRows(own.endsThread ? MakeLastHeader(t) : header, part, own);
    });
}

void CVorn7_0GeometryShaderDecomposer::EmitVertex(CVectorTranslation& t, uint32_t stream) {
    const bool isDynamic = pattern_.isDynamic;
    // Vertices beyond the limit are neither written nor counted, so they can't run past the room
    // that the entry has for them.
    if (isDynamic)
        If(t, VertexCount(), Less, Int(pattern_.vertexLimit));
    const CVertexVectors vertex = GatherVertex(t);
    SLirOperand header = MakeHeader(t);
    if (isDynamic)
        header = Urb(t).WithOffsets(header, UrbOffset());
    // With one row of control data and a step of 3, the third vertex of a static kernel is at 1 +
    // 2 * 3 = 7. In a dynamic kernel the header has the offsets instead, as each object may have
    // emitted a different number.
    const uint32_t offset =
        isDynamic ? 0 : GetFirstVertexOffset() + emittedCount_ * GetVertexStep();
    const SUrbAccessOptions place = {.globalOffset = offset, .hasObjectOffsets = isDynamic};
    if (vertex.Get().size() == 1)
        Urb(t).WriteVector(header, vertex.Get()[0], place);
    else if (!vertex.Get().empty())
        WriteRows(t, header, vertex.Get(), place);

    if (!isDynamic) {
        // Sixteen vertices share a word: vertex 17 in stream 2 sets word 1 to 2 << 2 = 8. The
        // entry is only added to, so it relies on the array starting at zero.
        streams_[emittedCount_ / 16] |= stream << 2 * (emittedCount_ % 16);
        return;
    }
    // Must come before the count goes up, while it is still the number of this vertex. Stream 0
    // needs no mark, since the control data start at zero.
    if (plan_.controlFormat == EControlDataFormat::Streams && stream)
        ChangeControlData(t, VertexCount(), stream);
    Increment(t, VertexCount());
    Increment(t, UrbOffset(), GetVertexStep());
    t.GetBlocks().EndIf(t);
}

// ---- Control data

bool CVorn7_0GeometryShaderDecomposer::HasComputedControlData() const {
    // A fixed pattern of cuts is known in advance even if the number of vertices is not, so such a
    // dynamic kernel writes constants like a static one.
    const bool isFixed =
        plan_.controlFormat == EControlDataFormat::Cuts && shader_.GetInfo().hasFixedCutPattern;
    return pattern_.isDynamic && plan_.controlDataSize && !isFixed;
}

uint32_t CVorn7_0GeometryShaderDecomposer::GetStaticControlWord(uint32_t word) const {
    // Sets bits 2, 5, 8 and so on, a cut after every third vertex. As 32 is no multiple of 3, the
    // pattern shifts from word to word: the second begins with vertex 32, the third with vertex
    // 65, and after 96 vertices it repeats.
    constexpr uint32_t kEveryThird[] = {0x24924924, 0x49249249, 0x92492492};
    if (plan_.controlFormat == EControlDataFormat::Streams)
        return streams_[word];
    return shader_.GetInfo().hasFixedCutPattern ? kEveryThird[word % 3] : pattern_.cuts[word];
}

void CVorn7_0GeometryShaderDecomposer::ChangeControlData(
    CVectorTranslation& t, Operand vertex, uint32_t stream) const {
    t.Add<CVorn7GSURBHeaderInstruction>({Reg(symbols_.controlData.Get(0))}, {vertex},
        plan_.controlFormat == EControlDataFormat::Streams
            ? EVorn7GeometryOpcode::URB_HEADER_SET_SID
            : EVorn7GeometryOpcode::URB_HEADER_SET_CUT,
        GetSimdWidth(), CountControlVectors(), stream);
}

void CVorn7_0GeometryShaderDecomposer::CutPrimitive(CVectorTranslation& t) {
    // Static kernels and fixed patterns have their cuts from GetStaticControlWord, and points have
    // none.
    if (plan_.controlFormat != EControlDataFormat::Cuts || !HasComputedControlData())
        return;
    // The cut belongs to the last vertex emitted, whose number is the count less 1: after 3
    // vertices it marks vertex 2. Before the first vertex there is none to mark, and the number
    // would be negative.
    If(t, VertexCount(), NotEqual, Int(0));
    ChangeControlData(t, Plus(t, VertexCount(), -1), 0);
    t.GetBlocks().EndIf(t);
}

// Ends the thread, even when there are no control data.
void CVorn7_0GeometryShaderDecomposer::WriteControlData(CVectorTranslation& t) {
    std::array<SLirOperand, kMostControlVectors> all;
    const std::span<SLirOperand> vectors(all.data(), CountControlVectors());
    std::ranges::generate(vectors, [&] { return t.Temporary(); });
    if (HasComputedControlData()) {
        t.Split(ECommonOpcode::CHANNELSPLITREG, {vectors.data(), vectors.size()},
            Reg(symbols_.controlData.Get(0)));
    } else {
        for (uint32_t i = 0; i < vectors.size(); ++i) {
            // Fills the whole vector with its first word, then sets only the components that
            // differ. Words 0, 0, 0, 4 thus take two moves and not four.
            Set(t, vectors[i], GetStaticControlWord(4 * i));
            for (uint32_t component = kY; component <= kW; ++component) {
                const uint32_t word = GetStaticControlWord(4 * i + component);
                if (word != GetStaticControlWord(4 * i))
                    Set(t, vectors[i].Masked(1 << component), word);
            }
        }
    }
    // The control data begin at row 0, in front of the vertices.
    WriteRows(t, MakeHeader(t), vectors, {.endsThread = true});
}

// ---- Pulled inputs

SLirOperand CVorn7_0GeometryShaderDecomposer::ReadInputVertex(CVectorTranslation& t,
    uint32_t vertex, Operand vertexIndex, uint32_t vector, Operand vectorIndex,
    bool releases) const {
    const SLirOperand header =
        Urb(t).WithInputHandle(MakeHeader(t), Reg(symbols_.inputHandles.Get(0)), vertexIndex,
            {.registerCount = symbols_.inputHandles.GetCount(),
                .input = vertex,
                .hasOneForEachObject = plan_.dispatch == EGeometryDispatch::TwoPrimitives});
    // With an index, the constant part is added to it and the fixed offset is 0; without one, the
    // constant is the offset itself. Index 3 and vector 2 read vector 5.
    const bool isIndexed = !vectorIndex.IsNone();
    return Urb(t).ReadVector(header, isIndexed ? 0 : vector,
        isIndexed ? Plus(t, vectorIndex, vector) : kNoOperand, releases);
}

SLirOperand CVorn7_0GeometryShaderDecomposer::PullInput(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CShaderInputDecl& inputs = GetShaderData().inputs;
    // The plan counts the offset in rows, while reads count vectors.
    const uint32_t first = plan_.inputOffset * kVectorsPerRow, reg = address.GetFlatNumber();
    SLirOperand picked = t.ReadElement(address.first, reg, inputs.GetHighestIndex() + 1);
    if (!picked.IsNone() && NeedsInputLookup(GetShaderData()))
        picked = t.LookUp(symbols_.inputLookup, picked);
    const SLirOperand vertex =
        t.ReadElement(address.second, address.second.offset, GetInputVertexCount());
    // A fixed register is found by the number of declared inputs below it: if 0, 2 and 5 are
    // declared, input 5 is the third, at first + 2. An indexed one brings its place in picked, so
    // nothing is added for it here. A relative vertex likewise passes 0 as its fixed number and is
    // found by its index.
    return ReadInputVertex(t, address.second.isRelative ? 0 : address.second.offset, vertex,
        first + (picked.IsNone() ? inputs.CountDeclaredBelow(reg) : 0), picked, false);
}

// The threads of a primitive's instances count themselves in a doubleword of the URB, whose handle
// and place the payload brings.
void CVorn7_0GeometryShaderDecomposer::BuildInstanceCounter(CVectorTranslation& t) const {
    constexpr uint32_t kPlaceShift = 21, kPlaceMask = 0x3FF8;
    const SLirOperand counter = t.Header().Component(kZ);
    const SLirOperand place = Part(symbols_.vertexCount.Get(), kY);
    t.Add<CVorn7CPURBMessageHeaderInstruction>({Reg(symbols_.instanceHeader.Get())},
        {Urb(t).WithField(t.Header(), {.element = kCounts}), counter},
        EUrbOpcode::URB_MESSAGE_HEADER_SET_DYN_VALUE, GetSimdWidth(),
        SUrbHeaderField{.element = kFirstHandle});
    // Moves the bits from 24 up to bit 3 and clears those below, so the place is a multiple of 8:
    // a top byte of 5 becomes 40.
    t.Alu(SHR_I, place, counter, Int(kPlaceShift));
    t.Alu(UAND_I, place, place, Int(kPlaceMask));
}

// The last thread that reads the inputs gives their entries back.
void CVorn7_0GeometryShaderDecomposer::FinishInputReads(CVectorTranslation& t) const {
    const uint32_t instances = shader_.GetInfo().instanceCount;
    // Two instances share a thread, and an odd one has a thread to itself: 5 instances run in 3
    // threads.
    const uint32_t threads =
        plan_.dispatch == EGeometryDispatch::TwoInstances ? (instances + 1) / 2 : instances;
    const SLirOperand counter[] = {
        Reg(symbols_.instanceHeader.Get()), Part(symbols_.vertexCount.Get(), kY)};
    // The answer is the count before this thread added itself, so of 3 threads the last one gets 2
    // and alone goes on. A single thread needs no counter and releases the inputs at once.
    if (threads > 1) {
        const SLirOperand before = t.WholeRegister();
        t.Add<CVorn7CPURBAccessInstruction>(
            {before}, counter, EUrbOpcode::URB_ATOMIC_INC, GetSimdWidth(), SUrbAccessOptions{});
        If(t, t.VectorOf(before).Component(kX), GreaterEqual, Int(threads - 1));
    }
    // Reads vector 0 of each vertex only to release its entry; the value is not used. No input may
    // be read after this.
    for (uint32_t vertex = 0; vertex < GetInputVertexCount(); ++vertex)
        ReadInputVertex(t, vertex, kNoOperand, 0, kNoOperand, true);
    // Still within the condition, so only the last thread touches the counter here, after it has
    // released the inputs.
    if (threads > 1) {
        t.Add<CVorn7CPURBAccessInstruction>(
            {}, counter, EUrbOpcode::URB_ATOMIC_MOV, GetSimdWidth(), SUrbAccessOptions{});
        t.GetBlocks().EndIf(t);
    }
}

} // namespace Dovr3D
