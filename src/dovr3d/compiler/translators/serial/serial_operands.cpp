/*
 * Emits the code that reads and writes the operands of shader instructions. ReadSource and
 * ReadDestination choose a way by register type and answer the operand that holds the value: the
 * variable's own registers, or the caller's staging registers once filled. Temporaries, inputs and
 * outputs first pass FindInScratch, which sends indexed ones to scratch memory, and
 * WriteDestination decides in the same way, so reads and writes agree on the place. Dynamic
 * indices of buffers, resources and samplers must be one value for all channels. ReadSharedValue
 * prepares them, and reads of constants pick them up through the emitter.
 */
#include "dovr3d/compiler/translators/serial/serial_operands.h"

#include <bit>
#include <optional>

#include "dovr3d/compiler/backend/symbols/compute_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/lir/common/cycle_counter.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/translators/register_address.h"
#include "dovr3d/compiler/translators/serial/serial_emitter.h"
#include "dovr3d/shaders/shader_data.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;
using enum ECommonOpcode;

namespace {

using Operand = const SLirOperand&;
using EScratchArea = CVorn4ShaderDecomposer::EScratchArea;

constexpr uint32_t kComponents = 4;

// Declared ahead because reading is recursive: an index may itself be an element of an indexed
// array, whose own index ReadIndex has to read first.
SLirOperand ReadVariable(
    CSerialEmitter& e, const SRegisterAddress& address, uint32_t component, Operand staging);

// With an offset the index is an element of an indexed array.
SLirOperand ReadIndex(CSerialEmitter& e, const SRegisterIndex& index) {
    if (!e.Require(index.relative.GetType() == ERegisterType::Temporary))
        return kNoOperand;
    return ReadVariable(e, SRegisterAddress::OfIndexRegister(index.relative, index.relativeOffset),
        index.relative.GetSelector(kX), e.NewValue());
}

// ---- Scratch memory: it holds an element component by component, and these row by row of channels

bool HasOwnScratchHeader(const SSerialContext& context) {
    // Holds for stages other than pixel from after generation 6 on. Their header needs its offset
    // element cleared, and may have to come from the saved copy, as GetScratchHeader decides.
    return !context.IsPixelStage() && context.stage.GetGeneration() != kGeneration6;
}

// Scattered messages add element 2 of their header to every address.
SLirOperand PrepareScratchHeader(CSerialEmitter& e) {
    constexpr uint32_t kOffsetElement = 2;
    const SLirOperand header = Reg(GetScratchHeader(e.GetContext()));
    if (!HasOwnScratchHeader(e.GetContext()))
        return header;
    // The cleared header is a copy in a new register, so the original keeps its element 2. The
    // mask is off because the header belongs to the message: a channel that does not run must not
    // keep the element from being cleared.
    const SLirOperand cleared = e.NewRegisters(1);
    e.GetBuilder()
        .With({.flags = kNoMask})
        .Compute(REPLACE_SUBREG, {cleared}, {header, Int(kOffsetElement), Int(0)});
    return cleared;
}

// Where an element lies in scratch memory, or `count` of them among which an index picks.
struct SScratchPlace {
    // The area of scratch memory. None for inputs, which are written only once.
    std::optional<EScratchArea> area;
    // Counted in registers, down to the component and the row of channels.
    uint32_t firstRegister;
    uint32_t count;
};

// The registers that one component takes for the whole dispatch: two rows of two halves make 4.
uint32_t GetComponentSize(const CSerialEmitter& e) {
    return e.GetSymbols().rows.GetCount() * e.GetSymbols().GetHalfCount();
}

// With two rows of two halves, element 1 and component 2 lie at (1 * 4 + 2) * 4 = 24 for the first
// row and at 26 for the second.
uint32_t GetScratchOffset(const CSerialEmitter& e, uint32_t element, uint32_t component) {
    return (element * kComponents + component) * GetComponentSize(e) +
           e.GetRow() * e.GetSymbols().GetHalfCount();
}

// Which of `count` elements the operand names. Whatever the application computes for the index, the
// answer lies among them.
SLirOperand ReadElement(CSerialEmitter& e, const SRegisterAddress& address, uint32_t count) {
    // In an array of temporaries the fixed part counts from the array's start. For inputs and
    // outputs it is the register's number in the file.
    const uint32_t first =
        address.type == ERegisterType::Temporary ? address.first.offset : address.GetFlatNumber();
    const SLirOperand index = ReadIndex(e, address.first);
    // The minimum is unsigned, so a negative sum counts as a huge one and ends at the last
    // element. With 8 elements and a fixed part of 2, index 3 gives 5, while index -5 gives -3 and
    // so 7. The count must not be 0, or the limit itself would wrap around.
    return e.Alu(UMIN, first ? e.Alu(IADD, index, Int(first)) : index, Int(count - 1));
}

// Answers none for an operand that has registers of the kernel.
std::optional<SScratchPlace> FindInScratch(
    CSerialEmitter& e, const SRegisterAddress& address, uint32_t component) {
    const CVorn4ChannelSerialShaderSymbolTable& symbols = e.GetSymbols();
    std::optional<EScratchArea> area;
    uint32_t begin = 0, element = address.GetFlatNumber(), count = 0;
    // A temporary with an index belongs to an array, even if that index is fixed. The array's size
    // is kept in registers, so 64 of them hold 4 elements when a component takes 4.
    if (address.type == ERegisterType::Temporary && address.first.IsGiven()) {
        area = EScratchArea::IndexedTemporaries;
        begin = symbols.GetIndexedArrayScratchOffset(address.number);
        element = address.first.offset;
        count = symbols.GetIndexedArrayScratchSize(address.number) /
                (kComponents * GetComponentSize(e));
    } else if (address.type == ERegisterType::Output &&
               (address.first.isRelative || e.GetStage().IsOutputIndexed(element))) {
        // An output that the stage marks as indexed lives in scratch memory for direct accesses
        // too, or these would miss what indexed ones wrote. The outputs lie behind the indexed
        // inputs, so the size of those is where they begin.
        area = EScratchArea::IndexedOutputs;
        begin = symbols.scratch.indexedInputs;
        count = symbols.scratch.indexedOutputs ? symbols.outputs.GetCount() : 0;
    } else if (address.type == ERegisterType::Input && address.first.isRelative) {
        // Inputs lie at the start, so begin stays 0. An input with a fixed number does not come
        // here and is read from its registers.
        count = symbols.scratch.indexedInputs ? symbols.inputs.GetCount() : 0;
    } else {
        return std::nullopt;
    }
    // An index register may bring any offset back among the elements.
    e.Require(address.first.isRelative ? count != 0 : element < count);
    // With a relative index the place is that of element 0, and GetChannelOffsets adds the element
    // for each channel.
    return {{area, begin + GetScratchOffset(e, address.first.isRelative ? 0 : element, component),
        count}};
}

// A row's values lie one after another, so a channel's number is also the distance of its value in
// doublewords.
SLirOperand NumberChannels(CSerialEmitter& e) {
    const SLirOperand numbers = e.NewValue();
    e.GetBuilder().Move(IRAMP_I, {numbers}, {});
    return numbers;
}

// Where each channel's value lies, in doublewords from the place on.
SLirOperand GetChannelOffsets(
    CSerialEmitter& e, const SScratchPlace& place, const SRegisterAddress& address) {
    constexpr uint32_t kChannelsOfRegister = 8;
    const SLirOperand channels = NumberChannels(e);
    if (!address.first.isRelative)
        return channels;
    // In doublewords. Two rows of two halves give 4 * 4 * 8 = 128, so the shift is 7, and channel
    // 5 of element 3 reads at 3 * 128 + 5 = 389. The shift stands in for a multiplication and
    // needs a power of two.
    const uint32_t elementSize = kComponents * GetComponentSize(e) * kChannelsOfRegister;
    const SLirOperand element = ReadElement(e, address, place.count);
    return e.Alu(IADD, e.Alu(SHL, element, Int(std::countr_zero(elementSize))), channels);
}

void ReadScratch(CSerialEmitter& e, const SScratchPlace& place, const SRegisterAddress& address,
    Operand destination) {
    const SLirOperand offsets = GetChannelOffsets(e, place, address);
    auto* read = e.GetBuilder().Move(READSCATTEREDSCRATCHREG, {destination},
        {PrepareScratchHeader(e), offsets, Int(place.firstRegister)});
    if (!read || !place.area)
        return;
    // The read notes how many writes its area has had, which tells a read before a write from one
    // of the same place after it.
    const uint32_t writes = e.GetStage().GetScratchSerial(*place.area);
    if (place.area == EScratchArea::IndexedOutputs)
        read->SetOutputWriteCount(writes);
    else
        read->SetArrayWriteCount(writes);
}

void WriteScratch(
    CSerialEmitter& e, const SScratchPlace& place, const SRegisterAddress& address, Operand value) {
    const SLirOperand offsets = GetChannelOffsets(e, place, address);
    e.GetBuilder().Move(WRITESCATTEREDSCRATCHREG, {},
        {PrepareScratchHeader(e), offsets, value, Int(place.firstRegister)});
    // Advanced after the write, so that later reads carry a new count. The place must have an
    // area; it does, as WriteDestination lets through temporaries and outputs alone.
    e.GetStage().AdvanceScratchSerial(*place.area);
}

// ---- Temporaries, inputs and outputs

// kNoOperand for a component of an input or output that the stage has not declared.
SLirOperand FindRegisters(CSerialEmitter& e, const SRegisterAddress& address, uint32_t component) {
    const CVorn4ChannelSerialShaderSymbolTable& symbols = e.GetSymbols();
    const uint32_t number = address.GetFlatNumber();
    if (address.type == ERegisterType::Temporary) {
        const SLirOperand registers = e.InRow([&](uint32_t row, uint32_t half) {
            return symbols.GetTemporary(number, component, row, half);
        });
        // Register 0 means that none was assigned. For a temporary that fails the translation,
        // whereas for inputs and outputs it is an ordinary case: ReadVariable then gives 0 and
        // WriteDestination drops the value.
        e.Require(registers.GetRegister() != 0);
        return registers;
    }
    const auto& file = address.type == ERegisterType::Input ? symbols.inputs : symbols.outputs;
    e.Require(number < file.GetCount());
    const SLirOperand registers = e.InRow(
        [&](uint32_t row, uint32_t half) { return file.Get(number, component, row, half); });
    return registers.GetRegister() ? registers : kNoOperand;
}

SLirOperand ReadZero(CSerialEmitter& e, Operand staging) {
    e.Move(staging, Int(0));
    return staging;
}

// Staging is filled for scratch memory and for undeclared components. Otherwise the answer is the
// variable's own registers, without a copy, so callers must go on with the answer and not with
// staging.
SLirOperand ReadVariable(
    CSerialEmitter& e, const SRegisterAddress& address, uint32_t component, Operand staging) {
    if (const auto place = FindInScratch(e, address, component)) {
        ReadScratch(e, *place, address, staging);
        return staging;
    }
    const SLirOperand registers = FindRegisters(e, address, component);
    return registers.IsNone() ? ReadZero(e, staging) : registers;
}

// Eight channels reach the inputs in their registers, through a table with a word for each.
SLirOperand LookUpInput(
    CSerialEmitter& e, const SRegisterAddress& address, uint32_t component, Operand staging) {
    constexpr uint32_t kMostInputs = 32;
    constexpr uint32_t kWordsOfRegister = 16;
    enum { Index, Table, Offset, FirstInput };
    const CVorn4ShaderDecomposer& stage = e.GetStage();
    const uint32_t last = stage.GetLastIndexedInput();
    // Keeps the inputs within the array below.
    if (!e.Require(last < kMostInputs))
        return staging;

    // The three operands of the address stand in front and the inputs follow without gaps. The
    // table is thus built from the tail of the array, and the load takes all of it.
    std::array<SLirOperand, FirstInput + kMostInputs> sources;
    uint32_t count = 0;
    // Inputs that are not indexed are left out, so there may be fewer sources than last + 1. The
    // clamp of the index still uses last + 1, as it works on the inputs' numbers.
    for (uint32_t input = 0; input <= last; ++input) {
        if (stage.IsInputIndexed(input)) {
            sources[FirstInput + count++] =
                ReadVariable(e, {ERegisterType::Input, input}, component, e.NewValue());
        }
    }
    e.Require(count != 0);
    // With input 17 as the last, the table takes 17 / 16 + 1 = 2 registers.
    const SDataMovementOptions options = {
        .inputCount = count, .tableRegisterCount = last / kWordsOfRegister + 1};
    // Both offsets are in bytes: an entry of the table is a word, hence the shift by 1, and a
    // channel's value is a doubleword, hence the shift by 2.
    sources[Index] = e.Alu(SHL, ReadElement(e, address, last + 1), Int(1));
    sources[Table] = e.NewRegisters(options.tableRegisterCount);
    sources[Offset] = e.Alu(SHL, NumberChannels(e), Int(2));
    const CLirBuilder& b = e.GetBuilder();
    // The table must be written before the load, which looks the inputs up in it.
    b.Move(INPUTLOOKUPTABLE, options, {sources[Table]}, {&sources[FirstInput], count});
    b.Move(LOADINDIRECTINPUT, options, {staging}, {sources.data(), FirstInput + count});
    return staging;
}

// ---- Constants

SLirOperand Replicate(CSerialEmitter& e, Operand reg, uint32_t element, Operand staging) {
    e.GetBuilder().Move(REPLICATECOMPONENT, {staging}, {reg.Element(element)});
    return staging;
}

SLirOperand ReadDirectConstant(
    CSerialEmitter& e, uint32_t number, uint32_t component, Operand staging) {
    const uint32_t reg = e.GetSymbols().directConstants.Get(number);
    e.Require(reg != 0);
    // One register holds two constants of four components. Constant 5 is the second of its pair,
    // so its component 2 is element 1 * 4 + 2 = 6.
    return Replicate(e, Reg(reg), number % 2 * kComponents + component, staging);
}

SLirOperand ReadConstant(CSerialEmitter& e, uint32_t source, uint32_t component, Operand staging) {
    const auto address = SRegisterAddress::OfSource(e.GetInstruction(), source);
    e.Require(address.number < SShaderData::kConstantBufferCount);
    // A relative index can differ between channels, so each channel needs its own address. On
    // generation 6 a constant with a fixed address is loaded this way too while an If is open.
    const bool isScattered =
        address.first.isRelative || (e.IsGeneration6() && e.GetContext().blocks.GetIfDepth());
    const SLirOperand buffer = e.GetSharedValue(source);

    COperandList sources;
    // The header is left out for scattered loads after generation 6.
    if (e.IsGeneration6() || !isScattered)
        sources.Add(Reg(e.GetSymbols().threadHeader.Get()));
    // The index counts constants of four components and the load wants components, so index 3
    // becomes 12.
    if (address.first.isRelative)
        sources.Add(e.Alu(SHL, ReadIndex(e, address.first), Int(std::countr_zero(kComponents))));
    sources.Add(buffer);
    sources.Add(Int(address.first.offset));

    const ECommonOpcode opcode = address.first.isRelative ? LOADSCATTEREDCONSTANT
                                 : isScattered            ? LOADSCATTEREDCONSTANT_I
                                                          : LOADBLOCKCONSTANT_I;
    // A scattered load brings the wanted component for each channel straight into staging. A block
    // load brings the constant into one register, and Replicate then spreads the component. That
    // is why the component is part of the offset in the first case alone.
    const SLirOperand loaded = isScattered ? staging : e.NewRegisters(1);
    if (auto* load = e.GetBuilder().Move(opcode,
            {.registerCount = loaded.listedCount, .hasDynamicSurfaceIndex = !buffer.IsNone()},
            {loaded}, sources)) {
        load->SetConstantBuffer(address.number);
        load->SetConstantOffset(isScattered ? component : 0);
    }
    return isScattered ? staging : Replicate(e, loaded, component, staging);
}

// ---- What all channels share

// The index as the first channel that runs has it.
SLirOperand ReadUniformIndex(CSerialEmitter& e, const SRegisterIndex& index) {
    constexpr uint32_t kRegistersOfBothRows = 4;
    if (!e.Require(!e.IsGeneration6()))
        return kNoOperand;
    COperandList sources;
    e.ForEachRow([&] {
        const SLirOperand staged = e.InRow(
            [&](uint32_t row, uint32_t half) { return e.GetSymbols().indices.Get(0, row, half); });
        // Each row's index is copied into the registers set aside for it, so the pick below finds
        // the rows in known places.
        e.Move(staged, ReadIndex(e, index));
        sources.Add(staged);
    });
    COperandList destinations = {e.NewRegisters(1)};
    // With two rows the pick gets a second destination of 4 registers. The result is in the first
    // one either way.
    if (sources.size() > 1)
        destinations.Add(e.NewRegisters(kRegistersOfBothRows));
    const SLirOperand channel = e.NewRegisters(1);
    sources.Add(channel);

    const CLirBuilder all = e.GetDispatchBuilder();
    // The channel must be known before the value is picked by it. A fixed channel would not do, as
    // it may not be running and its index would then mean nothing.
    all.RegisterCount(1).Move(GET_ACTIVE_CHANNEL, {channel}, {});
    all.Move(GET_VALUE_FROM_ACTIVE_CHANNEL, destinations, sources);
    if (!index.offset)
        return destinations[0].Element(0);
    const SLirOperand sum = e.NewRegisters(1);
    // The offset is added once, after the pick, instead of for each channel. Width 1 without the
    // mask makes the sum appear even if the first channel is not running.
    all.Width(1).NoMask().Alu(IADD, sum, destinations[0].Element(0), Int(index.offset));
    return sum.Element(0);
}

// Shifts the index to where the message's descriptor has it.
SLirOperand ShiftSamplerIndex(CSerialEmitter& e, Operand index) {
    constexpr uint32_t kSamplerShift = 8;
    const SLirOperand shifted = e.NewRegisters(1);
    // Index 3 becomes 0x300. As with the sum above, the mask is off because the value serves all
    // channels.
    e.GetBuilder().Width(1).NoMask().Alu(SHL, shifted, index, Int(kSamplerShift));
    return shifted.Element(0);
}

SLirOperand ReadClock(CSerialEmitter& e) {
    const SLirOperand clock = e.NewRegisters(1);
    if (e.Require(!e.IsGeneration6()))
        e.GetBuilder().Add<CVorn7CommonDebugInstruction>({clock}, {}, 8u, 1u);
    return clock;
}

} // namespace

// kNoOperand says that there is nothing to share, mostly because the index is fixed and the
// instruction can carry it itself.
SLirOperand ReadSharedValue(CSerialEmitter& e, uint32_t source) {
    const auto address = SRegisterAddress::OfSource(e.GetInstruction(), source);
    switch (address.type) {
    case ERegisterType::Resource:
        return address.first.isRelative ? ReadUniformIndex(e, address.first) : kNoOperand;
    case ERegisterType::Sampler:
        return address.first.isRelative ? ShiftSamplerIndex(e, ReadUniformIndex(e, address.first))
                                        : kNoOperand;
    case ERegisterType::ConstantBuffer:
        // For a constant buffer the second index picks the buffer. The first picks the constant
        // inside it and may differ between channels, so ReadConstant handles that one.
        return address.second.isRelative ? ReadUniformIndex(e, address.second) : kNoOperand;
    case ERegisterType::DebugValue:
        return ReadClock(e);
    default:
        return kNoOperand;
    }
}

SLirOperand ReadSource(CSerialEmitter& e, uint32_t source, uint32_t component, Operand staging) {
    using enum ERegisterType;
    const auto address = SRegisterAddress::OfSource(e.GetInstruction(), source);
    switch (address.type) {
    case Input:
        // Strided inputs can be reached in scratch memory like any indexed variable. The others
        // stay in their registers and need the lookup table.
        if (address.first.isRelative && !e.GetStage().IsIndexedInputStrided())
            return LookUpInput(e, address, component, staging);
        [[fallthrough]];
    case Temporary:
        return ReadVariable(e, address, component, staging);
    case ConstantBuffer:
        return ReadConstant(e, source, component, staging);
    case DirectConstant:
        return ReadDirectConstant(e, address.number, component, staging);
    case ThreadId:
    case ThreadGroupId:
    case ThreadIdInGroup:
    case ThreadIndexInGroup: {
        // The compute stage keeps the thread's numbers as its inputs, in the order of these
        // register types.
        const uint32_t input =
            static_cast<uint32_t>(address.type) - static_cast<uint32_t>(ThreadId);
        e.Require(!e.IsPixelStage());
        return ReadVariable(e, {Input, input}, component, staging);
    }
    case PixelPair: {
        if (!e.IsPixelStage())
            return ReadZero(e, staging);
        // The cast relies on the check above, as the table is a pixel table in the pixel stage
        // alone.
        const auto& pairs =
            static_cast<const CVorn4PixelShaderSymbolTable&>(e.GetSymbols()).pixelPairs;
        const SLirOperand pair =
            e.InRow([&](uint32_t row, uint32_t half) { return pairs.Get(row, half); });
        e.Require(pair.GetRegister() != 0);
        e.Move(staging, pair);
        return staging;
    }
    case Rasterizer:
        return ReadZero(e, staging);
    case DebugValue:
        // The clock was read once for the instruction, so all channels and components see the same
        // reading.
        return Replicate(e, e.GetSharedValue(source), component, staging);
    default:
        e.Require(false);
        return staging;
    }
}

// Serves instructions that build on the old value of what they write, such as the step of a
// counted loop. It goes through ReadVariable, so a destination in scratch memory is read from
// there.
SLirOperand ReadDestination(
    CSerialEmitter& e, uint32_t destination, uint32_t component, Operand staging) {
    const auto address = SRegisterAddress::OfDestination(e.GetInstruction(), destination);
    const bool isVariable =
        address.type == ERegisterType::Temporary || address.type == ERegisterType::Output;
    return e.Require(isVariable) ? ReadVariable(e, address, component, staging) : staging;
}

void WriteDestination(CSerialEmitter& e, uint32_t destination, uint32_t component, Operand value) {
    const auto address = SRegisterAddress::OfDestination(e.GetInstruction(), destination);
    // A null destination drops the value without failing, so it is tested before the requirement.
    if (address.type == ERegisterType::Null ||
        !e.Require(
            address.type == ERegisterType::Temporary || address.type == ERegisterType::Output))
        return;
    // Scratch memory is asked first, since an indexed variable must be written where ReadVariable
    // will look for it.
    if (const auto place = FindInScratch(e, address, component))
        return WriteScratch(e, *place, address, value);
    if (const SLirOperand registers = FindRegisters(e, address, component); !registers.IsNone())
        e.Move(registers, value);
}

uint32_t GetScratchHeader(const SSerialContext& context) {
    // The first condition also makes the cast valid, as it rules out the pixel stage and leaves a
    // compute table. Without the adapter flag the thread's header serves as it is.
    if (HasOwnScratchHeader(context) &&
        context.stage.GetAdapterFlags().IsSet(EAdapterFlag::RecalculateScratchBase))
        return static_cast<const CVorn5_75ComputeShaderSymbolTable&>(context.symbols)
            .savedHeader.Get();
    return context.symbols.threadHeader.Get();
}

} // namespace Dovr3D
