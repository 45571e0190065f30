// How constants and scratch memory are read and written: a payload of header, offsets and data,
// then the send.
//
// Memory is seen in rows of 16 bytes: a constant is one, a register of scratch memory two. Block
// messages move rows in a line, dual messages one or more for each half of a register; both find
// their offsets, in rows, in the payload. Scattered messages move one doubleword for each channel,
// at an offset of its own in doublewords.

#include <algorithm>
#include <bit>
#include <optional>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/messages/computed_descriptor.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

constexpr uint32_t kRowsPerRegister = 2;
constexpr uint32_t kDoublewordsPerRow = 4;
constexpr uint32_t kDoublewordsPerRegister = kRowsPerRegister * kDoublewordsPerRow;

// The codes by which messages tell their sizes.
enum class EBlockSize : uint32_t { LowerRow, UpperRow, OneRegister, TwoRegisters, FourRegisters };
enum class EScatteredSize : uint32_t { EightChannels = 2, SixteenChannels = 3 };
enum class EDualSize : uint32_t { OneRow = 0, FourRows = 2 };

// Emits the message, or the several messages, of one movement.
class CMessageEmission {
public:
    CMessageEmission(
        CVorn4CodeGeneratorContext& context, CVorn4CommonDataMovementInstruction& instruction)
        : context_(context), instruction_(instruction), emitter_(context, instruction),
          payload_(context.GetRegisterNumber(instruction.GetPayloadRegister())),
          headerLength_(instruction.HasMessageHeader()),
          hasHalfRegisters_(instruction.GetSimdWidth() == 4) {}

    uint32_t Emit();

private:
    bool Is(ECommonOpcode opcode) const { return instruction_.Is(opcode); }

    // Numbers the operands without the header, in the order of data_movement.h.
    SNativeOperand GetOperand(uint32_t operand, uint32_t index = 0) const {
        return emitter_.GetSource(headerLength_ + operand, index);
    }
    std::span<const uint32_t> GetOperandRegisters(uint32_t operand) const {
        return instruction_.SourceRegisters(headerLength_ + operand);
    }
    uint32_t GetSurface() const;

    // Payload register 0 is the header, if there is one.
    SNativeOperand GetPayload(uint32_t index, EUType type = EUType::UD) const {
        return emitter_.GetPayload(payload_ + index, type);
    }
    SNativeOperand GetOffsets() const { return GetPayload(headerLength_, EUType::D); }
    void WriteHeader();
    // A register that takes an answer: the whole hardware register of a destination.
    SNativeOperand GetResponse(uint32_t index) const {
        return GeneralRegister(
            context_.GetRegisterNumber(instruction_.DestinationRegisters(0)[index]));
    }
    // Answers the operand that the send takes as its descriptor.
    SNativeOperand LoadDescriptor(uint32_t descriptor);
    void Read(const SExecution& execution, SDataPortRead message, const SNativeOperand& response);
    void Write(const SExecution& execution, SDataPortWrite message);

    // The part of a value that one scattered message moves: one or two registers, for 8 or 16
    // channels.
    struct SPiece {
        uint32_t index;
        uint32_t registers;
        SExecution execution;
        EScatteredSize size;
    };
    SPiece GetPiece(uint32_t index, uint32_t count) const;
    void WriteChannelOffsets(const SPiece& piece);
    void ReadScattered();
    void WriteScattered();

    struct SBlock {
        uint32_t index;
        uint32_t count;     // the piece's size in the compiler's registers
        uint32_t registers; // the same in the hardware's registers
        SExecution execution;
        EBlockSize size;
    };
    SBlock GetBlock(std::span<const uint32_t> registers, uint32_t index) const;
    void WriteBlockOffset(const SBlock& block, std::optional<uint32_t> base);
    void ReadBlocks(std::optional<uint32_t> base);
    void WriteBlocks(std::optional<uint32_t> base);

    // The offsets for the lower and the upper half of a register.
    struct SDualOffsets {
        uint32_t lower;
        uint32_t upper;
    };
    SDualOffsets GetDualOffsets() const;
    void WriteDualOffsets(const SDualOffsets& offsets, std::optional<uint32_t> index);
    void ReadDual(std::optional<uint32_t> index);
    void SendDual(const SExecution& execution, uint32_t destination, EDualSize size);
    void WriteDual(std::optional<uint32_t> index, uint32_t value);
    void SendToSampler(
        const SExecution& execution, SSamplerMessage message, const SNativeOperand& response);
    void ReadVectorThroughSampler();

    CVorn4CodeGeneratorContext& context_;
    CVorn4CommonDataMovementInstruction& instruction_;
    CNativeEmitter emitter_;
    const uint32_t payload_;
    const uint32_t headerLength_; // 0 without a header
    // At width 4 two of the compiler's registers share one hardware register.
    const bool hasHalfRegisters_;
    // The descriptor that a0.0 holds, once a message with a computed descriptor has been sent.
    std::optional<uint32_t> loadedDescriptor_;
};

uint32_t CMessageEmission::Emit() {
    switch (instruction_.GetCommonOpcode()) {
    case LOADSCATTEREDCONSTANT_I:
    case LOADSCATTEREDCONSTANT:
    case READSCATTEREDSCRATCHREG_FILL_I:
    case READSCATTEREDSCRATCHREG_FILL_SSS_I:
    case READSCATTEREDSCRATCHREG:
        ReadScattered();
        break;
    case WRITESCATTEREDSCRATCHREG:
        WriteScattered();
        break;
    case LOADBLOCKCONSTANT_I:
    case READBLOCKSCRATCHREG_FILL_I:
        ReadBlocks({});
        break;
    case LOADBLOCKCONSTANT:
    case READBLOCKSCRATCHREG_FILL_SSS_I:
    case READBLOCKSCRATCHREG:
        ReadBlocks(0);
        break;
    case WRITEBLOCKSCRATCHREG_SPILL_I:
    case WRITEBLOCKSCRATCHREG_I:
        WriteBlocks({});
        break;
    case WRITEBLOCKSCRATCHREG_SPILL_SSS_I:
    case WRITEBLOCKSCRATCHREG:
        WriteBlocks(1);
        break;
    case LOADDUALCONSTANT_I:
    case READDUALSCRATCHREG_I:
        ReadDual({});
        break;
    case LOADDUALCONSTANT:
    case LOADDUALCONSTANT_SAMPLER:
    case READDUALSCRATCHREG:
    case READDUALINSTANCEINPUTSCRATCHREG:
        ReadDual(0);
        break;
    case WRITEDUALSCRATCHREG_I:
        WriteDual({}, 0);
        break;
    case WRITEDUALSCRATCHREG:
        WriteDual(0, 1);
        break;
    default:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

// ---- What all messages need

uint32_t CMessageEmission::GetSurface() const {
    // The surface number that stands for the thread's own scratch memory.
    constexpr uint32_t kScratchMemory = 255;

    // A buffer index that the kernel computes counts from the first buffer.
    if (instruction_.IsConstantLoad()) {
        return context_.GetConstantBufferBindingTableIndex(
            instruction_.HasDynamicSurfaceIndex() ? 0 : instruction_.GetConstantBuffer());
    }
    const bool hasSurface = Is(READSCATTEREDSCRATCHREG_FILL_SSS_I) ||
                            Is(READBLOCKSCRATCHREG_FILL_SSS_I) ||
                            Is(WRITEBLOCKSCRATCHREG_SPILL_SSS_I);
    return hasSurface ? context_.GetScratchSurfaceBindingTableIndex() : kScratchMemory;
}

void CMessageEmission::WriteHeader() {
    if (headerLength_)
        emitter_.Move(kWholeRegister, GetPayload(0), emitter_.GetSource(0));
}

SNativeOperand CMessageEmission::LoadDescriptor(uint32_t descriptor) {
    if (!instruction_.HasDynamicSurfaceIndex())
        return Immediate(descriptor);
    const SNativeOperand loaded = ArchitectureRegister(EURegister::kAddress);
    if (!loadedDescriptor_) {
        const uint32_t source = instruction_.GetSourceCount() - 1;
        LoadComputedDescriptor(emitter_, descriptor,
            {.surface = instruction_.Source(source).count
                            ? emitter_.GetSource(source)
                            : Immediate(
                                  instruction_.GetImmediate(instruction_.GetImmediateCount() - 1)),
                .largestSurface = context_.GetBindingTableLimit()});
    } else if (descriptor != *loadedDescriptor_) {
        emitter_.Emit(EUOpcode::Add, kOnce, loaded, loaded,
            Immediate(descriptor - *loadedDescriptor_, EUType::D));
    }
    loadedDescriptor_ = descriptor;
    return loaded;
}

void CMessageEmission::Read(
    const SExecution& execution, SDataPortRead message, const SNativeOperand& response) {
    message.header = headerLength_ != 0;
    message.target = instruction_.GetDataPortTarget(context_);
    message.bindingTableIndex = GetSurface();
    const SNativeOperand descriptor =
        LoadDescriptor(context_.GetMessageDescriptors().BuildDataPortReadDescriptor(message));
    emitter_.SendToDataPort(execution, message.target,
        {.payload = payload_,
            .response = response.As(CNativeEmitter::GetMessageType(execution)),
            .descriptor = descriptor});
}

void CMessageEmission::Write(const SExecution& execution, SDataPortWrite message) {
    message.header = headerLength_ != 0;
    message.bindingTableIndex = GetSurface();
    emitter_.Send(execution, instruction_.GetWriteSharedFunctionId(),
        {.payload = payload_,
            .response = NullRegister(CNativeEmitter::GetMessageType(execution)),
            .descriptor =
                Immediate(context_.GetMessageDescriptors().BuildDataPortWriteDescriptor(message))});
}

// ---- Scattered messages

CMessageEmission::SPiece CMessageEmission::GetPiece(uint32_t index, uint32_t count) const {
    const bool isPair = instruction_.GetSimdWidth() > 8 && index + 1 < count;
    const uint32_t registers = isPair ? 2 : 1;
    return {.index = index,
        .registers = registers,
        .execution = emitter_.GetExecution(index, registers),
        .size = isPair ? EScatteredSize::SixteenChannels : EScatteredSize::EightChannels};
}

void CMessageEmission::WriteChannelOffsets(const SPiece& piece) {
    const SExecution all = {.channels = piece.execution.channels, .mask = EMask::All};
    const uint32_t offset = instruction_.GetImmediate(0);
    if (!instruction_.IsFill()) {
        const bool hasIndex = !Is(LOADSCATTEREDCONSTANT_I);
        const uint32_t first = instruction_.IsConstantLoad()
                                   ? instruction_.GetConstantOffset() + kDoublewordsPerRow * offset
                                   : kDoublewordsPerRegister * offset;
        emitter_.AddValue(all, GetOffsets(),
            hasIndex ? GetOperand(0, piece.index).As(EUType::D) : Immediate(0, EUType::D), first);
        return;
    }

    // A fill reads whole registers, and each channel takes its own doubleword of them. Until the
    // answer comes, its registers hold the channels' numbers.
    for (uint32_t i = 0; i < piece.registers; ++i) {
        const SNativeOperand place = GetPayload(headerLength_ + i, EUType::D);
        const SNativeOperand numbers = GetResponse(piece.index + i);
        const SNativeOperand channel = numbers.As(EUType::D);
        const uint32_t first = kDoublewordsPerRegister * (offset + piece.index + i);
        emitter_.NumberChannels(emitter_.GetExecution(piece.index + i, 1), numbers);
        if (Is(READSCATTEREDSCRATCHREG_FILL_I)) {
            emitter_.AddValue(kWholeRegister, place, channel, first);
            continue;
        }
        // Message registers cannot be read, so the sum grows in the accumulator.
        const SNativeOperand sum = ArchitectureRegister(EURegister::kAccumulator, EUType::D);
        constexpr uint32_t kRowsToDoublewords = std::countr_zero(kDoublewordsPerRow);
        emitter_.Emit(EUOpcode::Shl, kWholeRegister, sum,
            GetOperand(0).As(EUType::D).ForAllChannels(), Immediate(kRowsToDoublewords));
        emitter_.AddValue(kWholeRegister, sum, sum, first);
        emitter_.Emit(EUOpcode::Add, kWholeRegister, place, sum, channel);
    }
}

void CMessageEmission::ReadScattered() {
    WriteHeader();
    const uint32_t count = instruction_.Destination(0).count;
    for (uint32_t i = 0; i < count;) {
        const SPiece piece = GetPiece(i, count);
        WriteChannelOffsets(piece);
        Read(piece.execution,
            {.messageLength = headerLength_ + piece.registers,
                .responseLength = piece.registers,
                .kind = EUDataPortRead::DWordScattered,
                .control = static_cast<uint32_t>(piece.size)},
            GetResponse(i));
        i += piece.registers;
    }
}

void CMessageEmission::WriteScattered() {
    constexpr uint32_t kValue = 1;
    // The width tells how many registers to write: a value that all channels share has a single
    // element, or none if it is an immediate.
    const uint32_t count = instruction_.GetSimdWidth() > 8 ? 2 : 1;
    WriteHeader();
    for (uint32_t i = 0; i < count;) {
        const SPiece piece = GetPiece(i, count);
        WriteChannelOffsets(piece);
        emitter_.Move({.channels = piece.execution.channels, .mask = EMask::All},
            GetPayload(headerLength_ + piece.registers), GetOperand(kValue, i));
        Write(piece.execution, {.messageLength = headerLength_ + 2 * piece.registers,
                                   .kind = EUDataPortWrite::DWordScattered,
                                   .control = static_cast<uint32_t>(piece.size)});
        i += piece.registers;
    }
}

// ---- Block messages

CMessageEmission::SBlock CMessageEmission::GetBlock(
    std::span<const uint32_t> registers, uint32_t index) const {
    // Counts how many of the operand's next registers follow each other in the hardware, too.
    const auto countRun = [&](uint32_t most) {
        uint32_t count = 1;
        while (count < most && index + count < registers.size() &&
               registers[index + count] == registers[index] + count)
            ++count;
        return std::bit_floor(count);
    };

    if (hasHalfRegisters_) {
        // In kernels of width 4 only the lower half of a register's channels runs, so blocks are
        // moved in all channels.
        const bool isUpper = context_.GetSubRegister(registers[index]) != 0;
        const uint32_t count = isUpper ? 1 : countRun(2);
        return {.index = index,
            .count = count,
            .registers = 1,
            .execution = kWholeRegister,
            .size = count == 2 ? EBlockSize::OneRegister
                    : isUpper  ? EBlockSize::UpperRow
                               : EBlockSize::LowerRow};
    }

    // Where only running channels may be moved, one message moves no more registers than the
    // instruction's channels fill.
    const bool inAllChannels = instruction_.IsConstantLoad() || instruction_.IsNoMask();
    const bool hasPair = instruction_.GetSimdWidth() > 8 && index % 2 == 0;
    uint32_t most = inAllChannels ? 4 : hasPair ? 2 : 1;
    if (instruction_.HasSideEffects())
        most = std::min(most, instruction_.passState.payloadLength - 1);
    const uint32_t count = countRun(most);
    return {.index = index,
        .count = count,
        .registers = count,
        .execution = inAllChannels
                         ? SExecution{.channels = count > 1 ? 16u : 8u, .mask = EMask::All}
                         : emitter_.GetExecution(index, count),
        .size = static_cast<EBlockSize>(
            static_cast<uint32_t>(EBlockSize::OneRegister) + std::countr_zero(count))};
}

void CMessageEmission::WriteBlockOffset(const SBlock& block, std::optional<uint32_t> base) {
    constexpr uint32_t kOffsetElement = 2; // the element of a message's header that has the offset
    const uint32_t rowsPerRegister = hasHalfRegisters_ ? 1 : kRowsPerRegister;
    const uint32_t offset = instruction_.GetImmediate(0);
    const uint32_t first = instruction_.IsConstantLoad() ? offset : offset * rowsPerRegister;
    emitter_.AddValue(kOnce, GetPayload(0, EUType::D).Skip(kOffsetElement),
        base ? GetOperand(*base).As(EUType::D) : Immediate(0, EUType::D),
        first + block.index * rowsPerRegister);
}

void CMessageEmission::ReadBlocks(std::optional<uint32_t> base) {
    const auto registers = instruction_.DestinationRegisters(0);
    WriteHeader();
    for (uint32_t i = 0; i < registers.size();) {
        const SBlock block = GetBlock(registers, i);
        WriteBlockOffset(block, base);
        Read(block.execution,
            {.messageLength = 1,
                .responseLength = block.registers,
                .kind = EUDataPortRead::OWordBlock,
                .control = static_cast<uint32_t>(block.size)},
            GetResponse(i));
        i += block.count;
    }
}

void CMessageEmission::WriteBlocks(std::optional<uint32_t> base) {
    constexpr uint32_t kValue = 0;
    const auto registers = GetOperandRegisters(kValue);
    // Only registers can be written in blocks: an immediate does not tell how often it is to be
    // written.
    if (registers.empty())
        return emitter_.Follow(kInvalidRequest);
    WriteHeader();
    for (uint32_t i = 0; i < registers.size();) {
        const SBlock block = GetBlock(registers, i);
        WriteBlockOffset(block, base);
        // The payload takes whole hardware registers: the message picks the half.
        const uint32_t first = context_.GetRegisterNumber(registers[i]);
        for (uint32_t k = 0; k < block.registers; k += 2) {
            emitter_.Move({.channels = block.registers > 1 ? 16u : 8u, .mask = EMask::All},
                GetPayload(1 + k), GeneralRegister(first + k));
        }
        Write(block.execution, {.messageLength = 1 + block.registers,
                                   .kind = EUDataPortWrite::OWordBlock,
                                   .control = static_cast<uint32_t>(block.size)});
        i += block.count;
    }
}

// ---- Dual messages

CMessageEmission::SDualOffsets CMessageEmission::GetDualOffsets() const {
    const uint32_t offset = instruction_.GetImmediate(0);
    if (instruction_.HasDualOffsets())
        return {offset, instruction_.GetImmediate(1)};
    if (instruction_.IsConstantLoad() || Is(READDUALINSTANCEINPUTSCRATCHREG) || hasHalfRegisters_)
        return {offset, offset};
    return {kRowsPerRegister * offset, kRowsPerRegister * offset + 1};
}

void CMessageEmission::WriteDualOffsets(
    const SDualOffsets& offsets, std::optional<uint32_t> index) {
    SNativeOperand lower = Immediate(0, EUType::D);
    SNativeOperand upper = lower;
    SNativeOperand both = lower;
    if (index) {
        const SReadSlot& source = instruction_.Source(headerLength_ + *index);
        lower = GetOperand(*index).As(EUType::D);
        if (!source.isScalar)
            lower = lower.Skip(GetSelector(source.swizzle, 0));
        // Each half of a register has an index of its own unless one serves both.
        const bool isShared = source.isScalar || hasHalfRegisters_ || instruction_.HasDualOffsets();
        upper = (isShared ? lower : lower.Skip(4)).ForAllChannels();
        both = isShared ? lower.ForAllChannels() : lower.In({4, 4, 0});
        lower = lower.ForAllChannels();
    }
    if (offsets.lower == offsets.upper)
        return emitter_.AddValue(kWholeRegister, GetOffsets(), both, offsets.lower);
    const SExecution half = {.channels = 4, .mask = EMask::All};
    emitter_.AddValue(half, GetOffsets(), lower, offsets.lower);
    emitter_.AddValue(half, GetOffsets().Skip(4), upper, offsets.upper);
}

void CMessageEmission::ReadDual(std::optional<uint32_t> index) {
    const auto registers = instruction_.DestinationRegisters(0);
    const uint32_t perMessage = hasHalfRegisters_ ? 2 : 1;
    const bool isVector = instruction_.IsConstantLoad() && registers.size() == 4 * perMessage;
    const bool isWhole =
        instruction_.HasDualOffsets() || (hasHalfRegisters_ && registers.size() > 1);
    const SExecution execution = {.mask = isWhole ? EMask::All : EMask::Own};

    SDualOffsets offsets = GetDualOffsets();
    WriteHeader();
    WriteDualOffsets(offsets, index);
    if (isVector && Is(LOADDUALCONSTANT))
        return SendDual(execution, 0, EDualSize::FourRows);
    // Reading through the sampler writes all channels, whichever run, so only unmasked loads may do
    // it.
    if (isVector && Is(LOADDUALCONSTANT_SAMPLER) && instruction_.IsNoMask() && !hasHalfRegisters_)
        return ReadVectorThroughSampler();

    const uint32_t step = instruction_.IsConstantLoad() ? 1 : kRowsPerRegister;
    for (uint32_t i = 0; i < registers.size(); i += perMessage) {
        if (i) {
            offsets = {offsets.lower + step, offsets.upper + step};
            WriteDualOffsets(offsets, index);
        }
        SendDual(execution, i, EDualSize::OneRow);
    }
}

void CMessageEmission::SendDual(const SExecution& execution, uint32_t destination, EDualSize size) {
    const uint32_t messageLength = headerLength_ + 1;
    const uint32_t responseLength = size == EDualSize::FourRows ? 4 : 1;
    const SNativeOperand response = GetResponse(destination);
    if (Is(LOADDUALCONSTANT_SAMPLER)) {
        return SendToSampler(execution,
            {.messageLength = messageLength, .responseLength = responseLength}, response);
    }
    Read(execution,
        {.messageLength = messageLength,
            .responseLength = responseLength,
            .kind = EUDataPortRead::OWordDualBlock,
            .control = static_cast<uint32_t>(size)},
        response);
}

void CMessageEmission::SendToSampler(
    const SExecution& execution, SSamplerMessage message, const SNativeOperand& response) {
    constexpr uint32_t kLoad = 7;
    message.header = headerLength_ != 0;
    message.messageType = kLoad;
    message.bindingTableIndex = GetSurface();
    const SNativeOperand descriptor = LoadDescriptor(
        context_.GetMessageDescriptors().BuildChannelSerialSamplerDescriptor(message));
    emitter_.Send(execution, EUSharedFunction::Sampler,
        {.payload = payload_, .response = response, .descriptor = descriptor});
}

// Asks the sampler for four constants for each half, one in each channel. The answer has a register
// for each component, and the moves sort it by constants.
void CMessageEmission::ReadVectorThroughSampler() {
    constexpr uint32_t kEightChannels = 1; // the code of the message's width
    constexpr uint32_t kComponents = 4;
    const SNativeOperand constants = GetPayload(0, EUType::D);
    for (uint32_t constant = 1; constant < kComponents; ++constant) {
        const SNativeOperand place = constants.Skip(constant);
        emitter_.Emit(EUOpcode::Add, {.channels = 2, .mask = EMask::All}, place.WithStride(4),
            place.In({8, 2, 4}), Immediate(constant, EUType::D));
    }
    SendToSampler(kWholeRegister,
        {.messageLength = 1, .responseLength = kComponents, .simdMode = kEightChannels},
        GetPayload(0));
    for (uint32_t component = 0; component < kComponents; ++component) {
        for (uint32_t constant = 0; constant < kComponents; ++constant) {
            emitter_.Move({.channels = 2, .mask = EMask::All},
                GetResponse(constant).Skip(component).WithStride(4),
                GetPayload(component).Skip(constant).In({8, 2, 4}));
        }
    }
}

void CMessageEmission::WriteDual(std::optional<uint32_t> index, uint32_t value) {
    // At width 4 a value of one register is repeated in the payload's upper half, whose channels
    // don't run.
    const bool isHalf = hasHalfRegisters_ && GetOperandRegisters(value).size() < 2;
    SDualOffsets offsets = GetDualOffsets();
    if (hasHalfRegisters_ && !isHalf)
        ++offsets.upper;
    WriteHeader();
    WriteDualOffsets(offsets, index);
    const SNativeOperand data = GetOperand(value);
    emitter_.Move(
        kWholeRegister, GetPayload(headerLength_ + 1), isHalf ? data.In({0, 4, 1}) : data);
    Write({.mask = hasHalfRegisters_ ? EMask::All : EMask::Own},
        {.messageLength = headerLength_ + 2, .kind = EUDataPortWrite::OWordDualBlock});
}

} // namespace

uint32_t CVorn4CommonDataMovementInstruction::EmitMessage(CVorn4CodeGeneratorContext& context) {
    return CMessageEmission(context, *this).Emit();
}

} // namespace Dovr3D
