// Where operands lie on every generation: in registers, in constant buffers, and in scratch memory
// those that an index may pick.

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum ECommonOpcode;
using enum EParallelOpcode;

namespace {

// Converts a number of registers to vectors, in which scratch memory counts. A register there has
// one vector for each vertex.
SLirOperand ToVectors(CVectorTranslation& t, const SLirOperand& registers) {
    // With a whole count of 1, a register holds the vectors of two vertices, so register 5 begins
    // at vector 10; otherwise the number stays 5.
    return t.Value(SHL_I, registers, Int(t.GetWholeCount() == 1 ? 1 : 0));
}

// Reads from scratch memory. `index` is none for a place that is known beforehand.
CVorn4CommonDataMovementInstruction* ReadScratch(
    CVectorTranslation& t, const SLirOperand& whole, uint32_t offset, const SLirOperand& index) {
    const CLirBuilder b = t.RegisterCount(t.GetWholeCount());
    return index.IsNone() ? b.Move(READDUALSCRATCHREG_I, {whole}, {t.Header(), Int(offset)})
                          : b.Move(READDUALSCRATCHREG, {whole}, {t.Header(), index, Int(offset)});
}

} // namespace

// Checks the address against the declaration before its element is used. A fixed element must lie
// below the size, so an array of 4 takes offsets 0 to 3. With an index register only an empty
// array is refused, as the element is not known until the kernel runs. A failure goes into the
// translation's result.
CVorn4ChannelParallelShaderDecomposer::SArray CVorn4ChannelParallelShaderDecomposer::FindArray(
    CVectorTranslation& t, const SRegisterAddress& address) const {
    const SIndexedTempDeclType& array =
        stage_.GetShaderData().indexedTemporaries.GetRecord(address.number);
    // The offset that is added to an index register may well be negative.
    t.Require(address.first.isRelative ? array.size != 0 : address.first.offset < array.size);
    return {array.size, array.isInRegisters};
}

// A result of none leads to Fetch or Store. Elements of arrays and outputs that an index may pick
// take that way even if this access has a fixed number, because fixed and relative accesses must
// meet in the same place.
SLirOperand CVorn4ChannelParallelShaderDecomposer::FindRegister(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    if (address.IsRelative())
        return kNoOperand;
    const uint32_t reg = address.GetFlatNumber();
    switch (address.type) {
    case ERegisterType::Temporary:
        return address.first.hasOffset ? kNoOperand : t.Declared(symbols.temporaries.Get(reg));
    case ERegisterType::Input:
        // The registers repeat for each vertex up to the highest input index. If that is 3, input
        // 1 of vertex 2 is entry 1 + 2 * 4 = 9.
        return t.Declared(
            symbols.inputs.Get(reg + address.second.offset * (stage_.GetHighestInputIndex() + 1)));
    case ERegisterType::Output:
        return stage_.IsOutputIndexed(reg) ? kNoOperand : t.Declared(symbols.outputs.Get(reg));
    default:
        return kNoOperand;
    }
}

struct CVorn4ChannelParallelShaderDecomposer::SScratchPlace {
    EScratchArea area;
    uint32_t offset;     // in registers
    SLirOperand index{}; // in vectors; none for a place that is known
};

CVorn4ChannelParallelShaderDecomposer::SScratchPlace
CVorn4ChannelParallelShaderDecomposer::FindInScratch(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    SScratchPlace place;
    uint32_t element, count;
    if (address.type == ERegisterType::Output) {
        place = {EScratchArea::IndexedOutputs, symbols.scratch.indexedInputs};
        element = address.GetFlatNumber();
        count = symbols.scratch.indexedOutputs;
    } else {
        t.Require(address.type == ERegisterType::Temporary);
        place = {
            EScratchArea::IndexedTemporaries, symbols.GetIndexedArrayScratchOffset(address.number)};
        element = address.first.offset;
        count = FindArray(t, address).size;
    }
    // With an index register, ReadElement takes the fixed element into the index, so adding it to
    // the offset too would count it twice. Without one, element 3 of an array that starts at
    // register 10 is at offset 13.
    if (address.first.isRelative)
        place.index = ToVectors(t, t.ReadElement(address.first, element, count));
    else
        place.offset += element;
    return place;
}

SLirOperand CVorn4ChannelParallelShaderDecomposer::Fetch(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const CVorn4ChannelParallelShaderSymbolTable& symbols = GetSymbols();
    switch (address.type) {
    case ERegisterType::Temporary:
    case ERegisterType::Output: {
        const SScratchPlace place = FindInScratch(t, address);
        const SLirOperand whole = t.WholeRegister();
        // The read carries the serial of its area. Store advances that, so reads on either side of
        // a store can be told apart even if their operands are equal.
        if (auto* read = ReadScratch(t, whole, place.offset, place.index)) {
            if (place.area == EScratchArea::IndexedOutputs)
                read->SetOutputWriteCount(stage_.GetScratchSerial(place.area));
            else
                read->SetArrayWriteCount(stage_.GetScratchSerial(place.area));
        }
        return t.VectorOf(whole);
    }
    case ERegisterType::Input:
        return FetchInput(t, address);
    case ERegisterType::ConstantBuffer:
        // A buffer picked by an index is refused here; the derived translator handles that case
        // itself and passes the buffer's index to LoadConstant.
        return address.second.isRelative ? t.Refuse() : LoadConstant(t, address, kNoOperand);
    case ERegisterType::DirectConstant: {
        const SLirOperand reg = t.Declared(symbols.directConstants.Get(address.number));
        // When a register serves two vertices, both must read the same half of it: constant 5
        // takes the second half, constant 4 the first.
        return t.GetWholeCount() == 1 ? t.ReplicateHalf(reg, address.number % 2) : reg;
    }
    case ERegisterType::PrimitiveId:
        return t.Declared(symbols.primitiveId.Get()).Component(kX);
    default:
        return t.Refuse();
    }
}

// The inputs begin the scratch memory, vertex after vertex.
SLirOperand CVorn4ChannelParallelShaderDecomposer::FetchInput(
    CVectorTranslation& t, const SRegisterAddress& address) {
    const uint32_t perVertex = stage_.GetHighestInputIndex() + 1;
    const uint32_t reg = address.GetFlatNumber(), vertex = address.second.offset;
    const SLirOperand index = t.AddVertices(t.ReadElement(address.first, reg, perVertex),
        t.ReadElement(address.second, vertex, stage_.GetInputVertexCount()), perVertex);
    const SLirOperand whole = t.WholeRegister();
    // Only the fixed parts go into the offset, since the index already has the others. With 6
    // registers for each vertex, a fixed vertex 2 and a relative register give 12. No write count
    // is set, because Store reaches only temporaries and outputs.
    const uint32_t known =
        (address.first.isRelative ? 0 : reg) + (address.second.isRelative ? 0 : vertex * perVertex);
    ReadScratch(t, whole, known, ToVectors(t, index));
    return t.VectorOf(whole);
}

SLirOperand CVorn4ChannelParallelShaderDecomposer::LoadConstant(
    CVectorTranslation& t, const SRegisterAddress& address, SLirOperand buffer) {
    const bool hasTwoVertices = t.GetWholeCount() == 1;
    SLirOperand index;
    // Loads of neighbouring blocks can be merged into one message. In a branch that gains little,
    // as few of them are needed.
    ECommonOpcode opcode =
        blocks_.GetIfDepth() && hasTwoVertices ? LOADDUALCONSTANT_I : LOADBLOCKCONSTANT_I;
    if (address.first.isRelative) {
        index = t.ReadIndex(address.first);
        const bool usesSampler =
            hasTwoVertices && !t.IsGeneration6() && t.Has(EAdapterFlag::SamplerConstantLoad);
        opcode = usesSampler ? LOADDUALCONSTANT_SAMPLER : LOADDUALCONSTANT;
    }

    const SLirOperand whole = t.WholeRegister();
    auto* load = t.Move(opcode,
        {.registerCount = t.GetWholeCount(), .hasDynamicSurfaceIndex = !buffer.IsNone()}, {whole},
        {});
    if (!load)
        return whole;
    std::array<SLirOperand, 4> sources;
    uint32_t count = 0;
    // Whether a header is needed is asked of the finished load, so the sources are gathered after
    // it. Their order is fixed, and those that are none leave no gap.
    for (const SLirOperand& source : {load->HasMessageHeader() ? t.Header() : kNoOperand, index,
             buffer, Int(address.first.offset)}) {
        if (!source.IsNone())
            sources[count++] = source;
    }
    t.Fill(*load, {}, {sources.data(), count});
    load->SetConstantBuffer(address.number);
    // A block load brings one vector for both vertices, so both have to read the same half.
    return opcode == LOADBLOCKCONSTANT_I && hasTwoVertices ? t.ReplicateHalf(whole)
                                                           : t.VectorOf(whole);
}

void CVorn4ChannelParallelShaderDecomposer::Store(
    CVectorTranslation& t, const SRegisterAddress& address, SLirOperand value) {
    const SScratchPlace place = FindInScratch(t, address);
    const bool isOutput = place.area == EScratchArea::IndexedOutputs;
    const SLirOperand offset = Int(place.offset);
    if (place.index.IsNone()) {
        t.Move(isOutput ? WRITEBLOCKSCRATCHREG_I : WRITEDUALSCRATCHREG_I, {},
            {t.Header(), value, offset});
    } else if (isOutput && t.GetWholeCount() > 1) {
        // The value comes before the index here, but after it in the dual form below. With the
        // orders mixed up, the index would be stored as data.
        t.Move(WRITEBLOCKSCRATCHREG, {}, {t.Header(), value, place.index, offset});
    } else {
        t.Move(WRITEDUALSCRATCHREG, {}, {t.Header(), place.index, value, offset});
    }
    stage_.AdvanceScratchSerial(place.area);
}

} // namespace Dovr3D
