#include "dovr3d/compiler/backend/isa_scheduler/instruction_info.h"

#include <algorithm>

#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/isa_scheduler/operand_presence_table.h"
#include "services/result.h"

namespace Dovr3D::ISAScheduler {

namespace {

constexpr uint32_t kRegisterBytes = 32;
constexpr uint32_t kHalfRegisterBytes = 16;
constexpr uint32_t kChannelsPerRegister = 8;
// How many elements of an Align16 operand one swizzle covers.
constexpr uint32_t kComponents = 4;
constexpr uint32_t kFlagBytes = 4; // the size of a flag register
constexpr uint32_t kLargestExecutionSize = 5;

// A message register whose number has this bit takes its upper eight channels four registers on.
constexpr uint32_t kSplitHalves = 0x80;
constexpr uint32_t kSplitDistance = 4;

constexpr uint32_t CountRegisters(uint32_t bytes) {
    return (bytes + kRegisterBytes - 1) / kRegisterBytes;
}

} // namespace

// Finds out which registers the operands of one instruction touch.
//
// Latencies grow out of these ranges, so their old rule of thumb stays: one register for each eight
// channels. A range is longer where the operand really reaches further.
class COperandReader {
public:
    COperandReader(CInstInfo& info, const CVorn6EUInstructionDecoder& decoder, uint32_t generation)
        : info_(info), instruction_(info.GetInstruction()), decoder_(decoder),
          generation_(generation), channels_(info.GetChannels()),
          registers_(std::max(channels_ / kChannelsPerRegister, 1u)),
          isAlign16_(Get(EUField::kAccessMode)),
          isPaired_((isAlign16_ || generation != kGeneration7_5) && HasDoubles()) {}

    void ReadTwoSources(uint8_t operands);
    void ReadThreeSources();
    void ReadMessage();
    void ReadFlags();

private:
    uint32_t Get(SEUField field) const { return instruction_.Get(field); }

    void Add(EAccess access, const SRegisterRange& range) {
        if (range.count)
            info_.accesses_[info_.accessCount_++] = {access, range};
    }
    struct SOperand {
        EAccess access;
        EURegisterFile file;
        uint32_t number;
        uint32_t registers; // how many it takes by the rule of thumb
        // Where the operand's elements begin in the first register and how far they reach, in
        // bytes.
        uint32_t begin;
        uint32_t size;
    };
    void AddOperand(const SOperand& operand);
    void AddArchitectureRegister(const SOperand& operand);
    void ReadSource(uint32_t source);
    void ReadDestination();

    bool HasDoubles() const;
    uint32_t GetElementCount() const {
        return isPaired_ && generation_ == kGeneration7_5 ? 2 * channels_ : channels_;
    }
    uint32_t GetElementSize(uint32_t type) const;
    SRegisterRange GetFlags(EUPredicate predicate) const;

    CInstInfo& info_;
    const SEUInstruction& instruction_;
    const CVorn6EUInstructionDecoder& decoder_;
    const uint32_t generation_;
    const uint32_t channels_;
    const uint32_t registers_;
    const bool isAlign16_;
    // Whether operands count in units of four bytes, two for each double. All instructions on
    // doubles do, except for the regions of generation 7.5. On generation 7 the execution size
    // counts these units, too.
    const bool isPaired_;
};

void COperandReader::AddOperand(const SOperand& operand) {
    const uint32_t number = operand.number;
    const uint32_t count =
        std::max(operand.registers, CountRegisters(operand.begin + operand.size));
    switch (operand.file) {
    case EURegisterFile::General:
        Add(operand.access, MakeRange(ERegisterClass::General, number, count));
        break;
    case EURegisterFile::Message:
        Add(operand.access, MakeRange(ERegisterClass::Message, number & ~kSplitHalves, count,
                                number & kSplitHalves ? kSplitDistance : 1));
        break;
    case EURegisterFile::Architecture:
        AddArchitectureRegister(operand);
        break;
    case EURegisterFile::Immediate:
        break;
    }
}

void COperandReader::AddArchitectureRegister(const SOperand& operand) {
    constexpr uint32_t kKindShift = 4;
    const uint32_t kind = operand.number & EURegister::kKindMask;
    const bool isRead = operand.access == EAccess::Read;
    switch (kind) {
    case EURegister::kNull:
        return;
    case EURegister::kFlag: {
        const uint32_t index = operand.number & ~EURegister::kKindMask;
        // Flags are tracked in bytes. On generation 6 the first byte of a flag's sub-register
        // stands for both of its bytes.
        const uint32_t first = operand.begin & ~1u;
        const uint32_t end = std::min(operand.begin + operand.size, kFlagBytes);
        Add(operand.access, MakeRange(ERegisterClass::Flag, index * kFlagBytes + first,
                                std::max(end, first) - first));
        return;
    }
    case EURegister::kAccumulator:
        (isRead ? info_.readsAccumulator_ : info_.writesAccumulator_) = true;
        // The scheduler treats the two accumulators as one register.
        Add(operand.access,
            MakeRange(ERegisterClass::Accumulator, kind >> kKindShift, operand.registers));
        return;
    case EURegister::kInstructionPointer:
        info_.barrier_ = EBarrier::Barrier;
        break;
    case EURegister::kTimestamp:
        if (isRead)
            info_.barrier_ = EBarrier::Barrier;
        break;
    case EURegister::kControl:
        // Nothing may move across a write of the control register, as it changes how all other
        // instructions round.
        if (!isRead)
            info_.barrier_ = EBarrier::Barrier;
        break;
    }
    Add(operand.access, MakeRange(ERegisterClass::OtherArchitecture, kind >> kKindShift, 1));
}

bool COperandReader::HasDoubles() const {
    if (generation_ == kGeneration6)
        return false;
    if (decoder_.IsThreeSourceMode())
        return decoder_.GetSourceType(0) == static_cast<uint32_t>(EUThreeSourceType::DF);
    constexpr auto kDouble = static_cast<uint32_t>(EUType::DF);
    const auto isDouble = [&](uint32_t source) {
        return decoder_.GetSourceType(source) == kDouble &&
               decoder_.GetSourceRegisterFile(source) != EURegisterFile::Immediate;
    };
    return decoder_.GetDestinationType() == kDouble || isDouble(0) || isDouble(1);
}

uint32_t COperandReader::GetElementSize(uint32_t type) const {
    constexpr uint32_t kDoubleSize = 8;
    if (isPaired_)
        return kDoubleSize / 2;
    return static_cast<EUType>(type) == EUType::DF ? kDoubleSize
                                                   : ElementOffset(1, static_cast<EUType>(type));
}

void COperandReader::ReadTwoSources(uint8_t operands) {
    if (operands & kSource0)
        ReadSource(0);
    // An immediate source 0 also covers the fields of source 1.
    if (operands & kSource1 && decoder_.GetSourceRegisterFile(0) != EURegisterFile::Immediate)
        ReadSource(1);
    if (operands & kDestination)
        ReadDestination();
}

void COperandReader::ReadSource(uint32_t source) {
    const EURegisterFile file = decoder_.GetSourceRegisterFile(source);
    if (file == EURegisterFile::Immediate)
        return;
    if (Get(EUField::kSourceIndirect[source])) {
        info_.isAnalyzable_ = false;
        return;
    }
    const uint32_t size = GetElementSize(decoder_.GetSourceType(source));
    const uint32_t last = GetElementCount() - 1;
    const uint32_t verticalStride = DecodeStride(Get(EUField::kSourceVerticalStride[source]));
    SOperand operand = {.access = EAccess::Read,
        .file = file,
        .number = Get(EUField::kSourceRegister[source]),
        .registers = registers_,
        .begin = 0,
        .size = 0};
    if (isAlign16_) {
        operand.begin = Get(EUField::kSourceHalf[source]) * kHalfRegisterBytes;
        operand.size = (last / kComponents * verticalStride + kComponents) * size;
    } else {
        const uint32_t width = 1u << Get(EUField::kSourceWidth[source]);
        const uint32_t stride = DecodeStride(Get(EUField::kSourceHorizontalStride[source]));
        operand.begin = Get(EUField::kSourceSubRegister[source]);
        operand.size = (last / width * verticalStride + last % width * stride + 1) * size;
        operand.registers = verticalStride ? registers_ * std::max(stride, 1u) : 1;
    }
    // "plane" reads its factors from one register, and for each eight channels two registers with
    // their variables.
    if (instruction_.Get<EUOpcode>(EUField::kOpcode) == EUOpcode::Plane)
        operand.registers = source == 0 ? 1 : 2 * registers_;
    AddOperand(operand);
}

void COperandReader::ReadDestination() {
    if (Get(EUField::kDestinationIndirect)) {
        info_.isAnalyzable_ = false;
        return;
    }
    const uint32_t stride =
        isAlign16_ ? 1 : DecodeStride(Get(EUField::kDestinationHorizontalStride));
    AddOperand({.access = EAccess::Write,
        .file = decoder_.GetDestinationRegisterFile(),
        .number = Get(EUField::kDestinationRegister),
        .registers = registers_,
        .begin = isAlign16_ ? Get(EUField::kDestinationHalf) * kHalfRegisterBytes
                            : Get(EUField::kDestinationSubRegister),
        .size = ((GetElementCount() - 1) * stride + 1) *
                GetElementSize(decoder_.GetDestinationType())});
}

void COperandReader::ReadThreeSources() {
    constexpr uint32_t kSourceCount = 3;
    constexpr uint32_t kUnit = 4; // bytes: the unit in which three-source operands count
    const uint32_t size = GetElementCount() * kUnit;
    for (uint32_t source = 0; source < kSourceCount; ++source) {
        const bool isReplicated = decoder_.GetThreeSourceReplicate(source);
        AddOperand({.access = EAccess::Read,
            .file = EURegisterFile::General,
            .number = decoder_.GetThreeSourceSourceRegister(source),
            .registers = registers_,
            .begin = decoder_.GetThreeSourceSourceSubRegister(source) * kUnit,
            .size = isReplicated ? kUnit : std::max(size, kHalfRegisterBytes)});
    }
    AddOperand({.access = EAccess::Write,
        .file = decoder_.GetThreeSourceDestinationRegisterFile(),
        .number = decoder_.GetThreeSourceDestinationRegister(),
        .registers = registers_,
        .begin = decoder_.GetThreeSourceDestinationSubRegister() * kUnit,
        .size = size});
}

void COperandReader::ReadMessage() {
    const SendMsgDescriptor& message = info_.GetMessage();
    const uint32_t payload = Get(EUField::kSourceRegister[0]);
    if (generation_ == kGeneration6)
        Add(EAccess::Payload, MakeRange(ERegisterClass::Message, payload, message.messageLength));
    else
        Add(EAccess::Read, MakeRange(ERegisterClass::General, payload, message.messageLength));
    if (decoder_.GetDestinationRegisterFile() == EURegisterFile::General)
        Add(EAccess::Write, MakeRange(ERegisterClass::General, Get(EUField::kDestinationRegister),
                                message.responseLength));
    if (message.function == EUSharedFunction::Urb)
        Add(EAccess::Write, MakeRange(ERegisterClass::Memory, kUrbMemory, 1));
    else if (message.writesMemory)
        Add(EAccess::Write, MakeRange(ERegisterClass::Memory, kDataMemory, 1));
    else if (message.readsMemory)
        Add(EAccess::Read, MakeRange(ERegisterClass::Memory, kDataMemory, 1));
}

// Finds the flags that are read and written. A "math" keeps its function where others have their
// condition, so it counts as a write of flags, too: that holds these instructions in their order.
void COperandReader::ReadFlags() {
    if (!info_.isSend_ && Get(EUField::kCondition))
        Add(EAccess::Write, GetFlags(EUPredicate::Normal));
    if (const auto predicate = instruction_.Get<EUPredicate>(EUField::kPredicate);
        predicate != EUPredicate::None)
        Add(EAccess::Read, GetFlags(predicate));
}

// Answers the bytes that hold the flags of the instruction's channels, and of those that its
// predicate combines them with.
SRegisterRange COperandReader::GetFlags(EUPredicate predicate) const {
    const uint32_t flag = decoder_.GetFlagRegister();
    // On generation 6 any sixteen channels use the same bits, whatever their quarter.
    const uint32_t quarter = generation_ == kGeneration6 ? 0 : decoder_.GetCompressionControl();
    constexpr uint32_t kHalf = 2;
    const uint32_t ownHalf = flag * kHalf + (quarter & kHalf);
    if (!isAlign16_) {
        if (predicate == EUPredicate::AnyV || predicate == EUPredicate::AllV)
            return MakeRange(ERegisterClass::Flag, flag / 2 * kFlagBytes, kFlagBytes);
        if (predicate == EUPredicate::Any16H || predicate == EUPredicate::All16H)
            return MakeRange(ERegisterClass::Flag, ownHalf, std::max(registers_, kHalf));
    }
    return channels_ <= kChannelsPerRegister
               ? MakeRange(ERegisterClass::Flag, flag * kHalf + quarter, 1)
               : MakeRange(ERegisterClass::Flag, ownHalf, registers_);
}

uint32_t CInstInfo::Analyze(
    const SEUInstruction& instruction, CVorn6EUInstructionDecoder& decoder, uint32_t generation) {
    const uint32_t size = instruction.Get(EUField::kExecutionSize);
    if (size > kLargestExecutionSize)
        return kInvalidRequest;
    const auto opcode = instruction.Get<EUOpcode>(EUField::kOpcode);
    const uint8_t operands = GetOperandPresence(generation)[static_cast<uint32_t>(opcode)];

    instruction_ = &instruction;
    channels_ = static_cast<uint8_t>(1u << size);
    isAnalyzable_ = operands & kIsKnown;
    isSend_ = Dovr3D::IsSend(opcode);
    readsAccumulator_ = operands & kAccumulatorRead;
    writesAccumulator_ = !isSend_ && instruction.Get(EUField::kAccumulatorWrite);
    barrier_ = EBarrier::None;
    message_ = {};
    accessCount_ = 0;

    decoder.Attach(instruction);
    COperandReader reader(*this, decoder, generation);
    if (isSend_) {
        message_ = SendMsgDescriptor::Parse(instruction, generation);
        isAnalyzable_ = message_.isValid;
        if (!message_.isValid || message_.endsThread || message_.accessesUrb || message_.isGateway)
            barrier_ = EBarrier::Barrier;
        reader.ReadMessage();
    } else if (IsThreeSource(opcode)) {
        reader.ReadThreeSources();
    } else {
        reader.ReadTwoSources(operands);
    }
    reader.ReadFlags();

    if (opcode >= EUOpcode::Jmpi && opcode <= EUOpcode::Fork)
        barrier_ = EBarrier::FlowControl;
    // The instructions behind a "wait" count on what other threads did before they gave the
    // notification.
    if (opcode == EUOpcode::Wait)
        barrier_ = EBarrier::Barrier;
    return kSuccess;
}

uint32_t CInstInfo::GetEdgeLatency(
    EEdgeKind kind, ERegisterClass registerClass, const SMachineModel& model) const {
    if (kind == EEdgeKind::Barrier || registerClass == ERegisterClass::Memory)
        return 0;
    if (kind == EEdgeKind::WriteAfterRead)
        return isSend_ ? model.sendAntiDependence : model.antiDependence;
    if (isSend_)
        return model.GetSendResult(message_.function);
    switch (registerClass) {
    case ERegisterClass::General:
        return model.generalResult;
    case ERegisterClass::Message:
        return model.messageResult;
    case ERegisterClass::Accumulator:
        return model.accumulatorResult;
    case ERegisterClass::Flag:
        return model.flagResult;
    default:
        return model.architectureResult;
    }
}

} // namespace Dovr3D::ISAScheduler
