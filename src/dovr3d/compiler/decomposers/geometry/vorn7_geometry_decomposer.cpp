#include "dovr3d/compiler/decomposers/geometry/vorn7_geometry_decomposer.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/lir/geometry/control_data.h"
#include "dovr3d/compiler/lir/hull/control_point_handle.h"
#include "dovr3d/compiler/translators/parallel/parallel_translator.h"
#include "dovr3d/compiler/translators/parallel/register_address.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EComparison;
using enum CUrbMessages::EElement;
using EUrbOpcode = EVorn7ParallelOpcode;

namespace {

constexpr uint32_t kRegistersPerMessage = 14;
constexpr uint32_t kVectorsPerRow = 2;
constexpr uint32_t kBitsPerRow = 256;
constexpr uint32_t kMostControlVectors = 16;
constexpr uint32_t kMostInputRegisters = 64;
constexpr uint32_t kMostVerticesOfTwoPrimitives = 16;

constexpr uint32_t RoundUpToEven(uint32_t count) {
    return count + count % 2;
}

// For the trace: a kernel without it still draws.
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

    dispatch = data.hasInstanceId || info.instanceCount > 1 ? TwoInstances
               : vertices > kMostVerticesOfTwoPrimitives    ? Primitive
                                                            : TwoPrimitives;
    if (data.readsPrimitiveId && adapter.IsSet(EAdapterFlag::PrimitiveIdOfOnePrimitive))
        dispatch = Primitive;
    if (info.inputPrimitive >= kFirstPatchPrimitive) {
        const uint32_t needed =
            dispatch == TwoPrimitives ? 2 * vertices * data.inputs.GetCount() : vectors;
        pullsInputs = needed > kMostInputRegisters;
    } else if (dispatch == TwoPrimitives && vectors > kMostInputRegisters) {
        // Those of one primitive take half the registers.
        dispatch = Primitive;
    }
    inputOffset = GetInputVertexOffset(shader);

    const bool hasPoints = CountOutputCorners(shader) == 1;
    if (hasPoints && std::popcount(pattern.streams) > 1)
        controlFormat = EControlDataFormat::Streams;
    else if (!hasPoints && pattern.hasCuts)
        controlFormat = EControlDataFormat::Cuts;
    const uint32_t bitsEach = static_cast<uint32_t>(controlFormat);
    const uint32_t bits =
        bitsEach * (pattern.isDynamic ? pattern.vertexLimit : pattern.vertexCount);
    controlDataSize = (bits + kBitsPerRow - 1) / kBitsPerRow;
}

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
    : CGeometryShaderDecomposer(setup, shader, pattern, isRasterized),
      symbols_(static_cast<CVorn7GeometryShaderSymbolTable&>(setup.symbols)), plan_(plan),
      writesTrace_(writesTrace) {}

// ---- Headers

SLirOperand CVorn7_0GeometryShaderDecomposer::MakeHeader(Builder b) const {
    // Above each handle stands the number of the instance.
    SLirOperand header = Urb(b).WithField(ThreadHeader(), {.element = kCounts});
    for (const uint32_t handle : {kFirstHandle, kSecondHandle})
        header = Urb(b).WithField(header, {.element = handle, .firstBit = 27, .bitCount = 5});
    return Urb(b).WithChannels(header);
}

SLirOperand CVorn7_0GeometryShaderDecomposer::MakeLastHeader(Builder b) const {
    const SLirOperand header = MakeHeader(b);
    if (!pattern_.isDynamic)
        return Urb(b).WithField(
            header, {.element = kCounts, .value = emittedCount_ << 16 | emittedCount_});
    return Urb(b).WithValues(header, VertexCount(), {.element = kCounts, .bitCount = 16},
        {.element = kCounts, .firstBit = 16, .bitCount = 16});
}

// ---- Beginning and end

void CVorn7_0GeometryShaderDecomposer::EmitPrologue(Builder b) {
    if (writesTrace_)
        EmitKernelTraceStart(WithOwnResult(b));
    if (GetShaderData().readsPrimitiveId)
        b.Alu(
            IMOV, Reg(symbols_.primitiveId.Get()), Reg(symbols_.secondHeader.Get()).Component(kX));
    EmitDefaultVectors(b, GetShaderData(), symbols_);
    Set(b, Reg(symbols_.vertexCount.Get()), 0);
    Set(b, UrbOffset(), GetFirstVertexOffset());
    if (plan_.pullsInputs && shader_.GetInfo().instanceCount > 1)
        BuildInstanceCounter(b);

    if (HasComputedControlData()) {
        std::array<SLirOperand, kMostControlVectors> parts;
        for (uint32_t i = 0; i < CountControlVectors(); ++i)
            Set(b, parts[i] = NewVector(), 0);
        b.Join(ECommonOpcode::MULTIJOINREG, Reg(symbols_.controlData.Get(0)),
            {parts.data(), CountControlVectors()});
    }
    EmitCallStackSetup(b);
    EmitLookupTables(b, GetShaderData(), symbols_);
}

void CVorn7_0GeometryShaderDecomposer::EmitEpilogue(Builder b) {
    if (plan_.pullsInputs)
        FinishInputReads(b);
    if (writesTrace_)
        EmitKernelTraceEnd(WithOwnResult(b));
    WriteControlData(b);
}

// ---- Vertices

uint32_t CVorn7_0GeometryShaderDecomposer::GetFirstVertexOffset() const {
    return plan_.controlDataSize * (HasSingleVector() ? kVectorsPerRow : 1);
}

uint32_t CVorn7_0GeometryShaderDecomposer::GetVertexStep() const {
    return HasSingleVector() ? 1 : GetVorn7VertexSize(shader_, isRasterized_) / kVectorsPerRow;
}

void CVorn7_0GeometryShaderDecomposer::WriteRows(Builder b, Operand header,
    std::span<const SLirOperand> vectors, uint32_t offset, ERows rows) const {
    const uint32_t perMessage = kRegistersPerMessage * symbols_.GetRegistersPerValue();
    uint32_t first = 0;
    do {
        const uint32_t count = std::min<uint32_t>(vectors.size() - first, perMessage);
        const bool endsThread = rows == ERows::Last && first + count == vectors.size();
        std::array<SLirOperand, 1 + 2 * kRegistersPerMessage> sources = {
            endsThread ? MakeLastHeader(b) : header};
        std::ranges::copy(vectors.subspan(first, count), sources.begin() + 1);
        b.Add<CVorn7CPURBAccessInstruction>({}, {sources.data(), 1 + count},
            EUrbOpcode::URB_WRITE_HWORD, GetSimdWidth(),
            SUrbAccessOptions{.valueCount = count,
                .globalOffset = offset + first / kVectorsPerRow,
                .hasObjectOffsets = rows == ERows::AtHeadersOffsets,
                .endsThread = endsThread,
                .releasesEntry = endsThread});
        first += count;
    } while (first < vectors.size());
}

void CVorn7_0GeometryShaderDecomposer::EmitVertex(Builder b, uint32_t stream) {
    const bool isDynamic = pattern_.isDynamic;
    if (isDynamic)
        If(b, VertexCount(), Less, Int(pattern_.vertexLimit));
    const CVertex vertex = GatherVertex(b);
    SLirOperand header = MakeHeader(b);
    if (isDynamic)
        header = Urb(b).WithOffsets(header, UrbOffset());
    const uint32_t offset =
        isDynamic ? 0 : GetFirstVertexOffset() + emittedCount_ * GetVertexStep();

    if (vertex.Get().size() == 1) {
        b.Add<CVorn7CPURBAccessInstruction>({}, {header, vertex.Get()[0]},
            EUrbOpcode::URB_WRITE_OWORD, GetSimdWidth(),
            SUrbAccessOptions{.globalOffset = offset, .hasObjectOffsets = isDynamic});
    } else if (!vertex.Get().empty()) {
        WriteRows(
            b, header, vertex.Get(), offset, isDynamic ? ERows::AtHeadersOffsets : ERows::Plain);
    }

    if (!isDynamic) {
        streams_[emittedCount_ / 16] |= stream << 2 * (emittedCount_ % 16);
        return;
    }
    if (plan_.controlFormat == EControlDataFormat::Streams && stream)
        ChangeControlData(b, VertexCount(), stream);
    Increment(b, VertexCount());
    Increment(b, UrbOffset(), GetVertexStep());
    EndIf(b);
}

// ---- Control data

bool CVorn7_0GeometryShaderDecomposer::HasComputedControlData() const {
    const bool isFixed =
        plan_.controlFormat == EControlDataFormat::Cuts && shader_.GetInfo().hasFixedCutPattern;
    return pattern_.isDynamic && plan_.controlDataSize && !isFixed;
}

uint32_t CVorn7_0GeometryShaderDecomposer::GetStaticControlWord(uint32_t word) const {
    constexpr uint32_t kEveryThird[] = {0x24924924, 0x49249249, 0x92492492};
    if (plan_.controlFormat == EControlDataFormat::Streams)
        return streams_[word];
    return shader_.GetInfo().hasFixedCutPattern ? kEveryThird[word % 3] : pattern_.cuts[word];
}

void CVorn7_0GeometryShaderDecomposer::ChangeControlData(
    Builder b, Operand vertex, uint32_t stream) const {
    b.Add<CVorn7GSURBHeaderInstruction>({Reg(symbols_.controlData.Get(0))}, {vertex},
        plan_.controlFormat == EControlDataFormat::Streams
            ? EVorn7GeometryOpcode::URB_HEADER_SET_SID
            : EVorn7GeometryOpcode::URB_HEADER_SET_CUT,
        GetSimdWidth(), CountControlVectors(), stream);
}

void CVorn7_0GeometryShaderDecomposer::CutPrimitive(Builder b) {
    if (plan_.controlFormat != EControlDataFormat::Cuts || !HasComputedControlData())
        return;
    If(b, VertexCount(), NotEqual, Int(0));
    ChangeControlData(b, Plus(b, VertexCount(), -1), 0);
    EndIf(b);
}

// Ends the thread, also when there are none.
void CVorn7_0GeometryShaderDecomposer::WriteControlData(Builder b) {
    std::array<SLirOperand, kMostControlVectors> all;
    const std::span<SLirOperand> vectors(all.data(), CountControlVectors());
    std::ranges::generate(vectors, [&] { return NewVector(); });
    if (HasComputedControlData()) {
        b.Split(ECommonOpcode::CHANNELSPLITREG, {vectors.data(), vectors.size()},
            Reg(symbols_.controlData.Get(0)));
    } else {
        for (uint32_t i = 0; i < vectors.size(); ++i) {
            Set(b, vectors[i], GetStaticControlWord(4 * i));
            for (uint32_t component = kY; component <= kW; ++component) {
                const uint32_t word = GetStaticControlWord(4 * i + component);
                if (word != GetStaticControlWord(4 * i))
                    Set(b, vectors[i].Masked(1 << component), word);
            }
        }
    }
    WriteRows(b, MakeHeader(b), vectors, 0, ERows::Last);
}

// ---- Pulled inputs

SLirOperand CVorn7_0GeometryShaderDecomposer::ReadInputVertex(Builder b, uint32_t vertex,
    Operand vertexIndex, uint32_t vector, Operand vectorIndex, bool releases) const {
    const SLirOperand header = NewWhole();
    const SLirOperand sources[] = {MakeHeader(b), Reg(symbols_.inputHandles.Get(0)), vertexIndex};
    b.Add<CVorn7CPICPHandleInstruction>({header}, {sources, vertexIndex.IsNone() ? 2u : 3u},
        vertexIndex.IsNone() ? EUrbOpcode::SET_ICP_HANDLE : EUrbOpcode::SET_ICP_HANDLE_DYN,
        GetSimdWidth(),
        SInputHandleOptions{.registerCount = symbols_.inputHandles.GetCount(),
            .input = vertex,
            .hasOneForEachObject = plan_.dispatch == EGeometryDispatch::TwoPrimitives});
    const bool isIndexed = !vectorIndex.IsNone();
    const SLirOperand answer = Urb(b).ReadVector(header, isIndexed ? 0 : vector,
        isIndexed ? Plus(b, vectorIndex, vector) : kNoOperand, releases);
    return FirstVectorOf(b, answer);
}

uint32_t CVorn7_0GeometryShaderDecomposer::EmitInputAttributeFetch(
    const CShaderInstruction& instruction, uint32_t source, CVorn4LIRInstructionList& list) {
    CVectorTranslation t(*translator_, instruction, list);
    const SRegisterAddress address = SRegisterAddress::OfSource(instruction, source);
    const CShaderInputDecl& inputs = GetShaderData().inputs;
    const uint32_t first = plan_.inputOffset * kVectorsPerRow, reg = address.GetFlatNumber();
    SLirOperand picked = t.ReadElement(address.first, reg, inputs.GetHighestIndex() + 1);
    if (!picked.IsNone() && NeedsInputLookup(GetShaderData()))
        picked = t.LookUp(symbols_.inputLookup, picked);
    const SLirOperand vertex =
        t.ReadElement(address.second, address.second.offset, GetInputVertexCount());
    t.Copy(Reg(symbols_.sources.Get(source, 0)),
        ReadInputVertex(t, address.second.isRelative ? 0 : address.second.offset, vertex,
            first + (picked.IsNone() ? inputs.CountDeclaredBelow(reg) : 0), picked, false));
    return t.GetResult();
}

// The instances of a primitive count themselves in a doubleword of the URB, whose handle and place
// the payload brings.
void CVorn7_0GeometryShaderDecomposer::BuildInstanceCounter(Builder b) const {
    constexpr uint32_t kPlaceShift = 21, kPlaceMask = 0x3FF8;
    const SLirOperand counter = ThreadHeader().Component(kZ);
    const SLirOperand place = Part(symbols_.vertexCount.Get(), kY);
    b.Add<CVorn7CPURBMessageHeaderInstruction>({Reg(symbols_.instanceHeader.Get())},
        {Urb(b).WithField(ThreadHeader(), {.element = kCounts}), counter},
        EUrbOpcode::URB_MESSAGE_HEADER_SET_DYN_VALUE, GetSimdWidth(),
        SUrbHeaderField{.element = kFirstHandle});
    b.Alu(SHR_I, place, counter, Int(kPlaceShift));
    b.Alu(UAND_I, place, place, Int(kPlaceMask));
}

// The inputs are given back by the last thread that reads them.
void CVorn7_0GeometryShaderDecomposer::FinishInputReads(Builder b) const {
    const uint32_t instances = shader_.GetInfo().instanceCount;
    const uint32_t threads =
        plan_.dispatch == EGeometryDispatch::TwoInstances ? (instances + 1) / 2 : instances;
    const SLirOperand counter[] = {
        Reg(symbols_.instanceHeader.Get()), Part(symbols_.vertexCount.Get(), kY)};
    if (threads > 1) {
        const SLirOperand before = NewWhole();
        b.Add<CVorn7CPURBAccessInstruction>(
            {before}, counter, EUrbOpcode::URB_ATOMIC_INC, GetSimdWidth(), SUrbAccessOptions{});
        If(b, FirstVectorOf(b, before).Component(kX), GreaterEqual, Int(threads - 1));
    }
    for (uint32_t vertex = 0; vertex < GetInputVertexCount(); ++vertex)
        ReadInputVertex(b, vertex, kNoOperand, 0, kNoOperand, true);
    if (threads > 1) {
        b.Add<CVorn7CPURBAccessInstruction>(
            {}, counter, EUrbOpcode::URB_ATOMIC_MOV, GetSimdWidth(), SUrbAccessOptions{});
        EndIf(b);
    }
}

} // namespace Dovr3D
