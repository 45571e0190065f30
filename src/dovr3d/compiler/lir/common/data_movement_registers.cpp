// Emits the movements between registers and flags.

#include <algorithm>
#include <array>

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;

// Tells where the channels of a narrow type lie: one element of the type in each doubleword.
constexpr SEURegion GetDoublewordRegion(EUType type) {
    const uint32_t stride = 4 / ElementOffset(1, type);
    return {4 * stride, 4, stride};
}

// Emits a movement that sends no message.
class CRegisterEmission {
public:
    CRegisterEmission(
        CVorn4CodeGeneratorContext& context, const CVorn4CommonDataMovementInstruction& instruction)
        : context_(context), instruction_(instruction), emitter_(context, instruction),
          width_(instruction.GetSimdWidth()) {}

    uint32_t Emit();

private:
    // Calls emit(execution, index, destination) for each register of the result.
    template <class Emit>
    void ForEachRegister(Emit emit) {
        for (uint32_t i = 0; i < GetRegisterCount(); ++i)
            emit(emitter_.GetExecution(i, 1), i, GetTarget(i));
    }
    // Calls emit(execution, index, destination) for as many registers at once as one instruction
    // can write.
    template <class Emit>
    void ForEachPart(Emit emit) {
        if (GetRegisterCount() == 2 && AreTargetsAdjacent())
            emit(emitter_.GetExecution(0, 2), 0, GetTarget(0));
        else
            ForEachRegister(emit);
    }
    uint32_t GetRegisterCount() const;
    bool AreTargetsAdjacent() const;
    SNativeOperand GetTarget(uint32_t index) const;

    void CopyRegisters();
    void CopyFlag();
    void NumberChannels();
    void InterleaveWords();
    void LoadIndirectInput();
    void FillInputTable();
    void Pack(EUType type);
    void Unpack(EUType type, uint32_t element);

    CVorn4CodeGeneratorContext& context_;
    const CVorn4CommonDataMovementInstruction& instruction_;
    CNativeEmitter emitter_;
    const uint32_t width_;
};

uint32_t CRegisterEmission::Emit() {
    if (instruction_.Is(USEREG))
        return kSuccess;
    // Copies of what is the same for all channels may have any width, and so may the move of a
    // mask.
    if (width_ != 4 && width_ != 8 && width_ != 16 && !instruction_.IsCopy() &&
        !instruction_.Is(MASKTOFLAG))
        return kInvalidRequest;

    switch (instruction_.GetCommonOpcode()) {
    case COPYREG:
        CopyRegisters();
        break;
    case COPYFLAG:
        CopyFlag();
        break;
    case FLAGTOREG:
        ForEachPart([&](const SExecution& execution, uint32_t, const SNativeOperand& destination) {
            emitter_.ReadFlag(execution, destination, instruction_.FixedSourceRegister(0));
        });
        break;
    case REGTOFLAG:
        emitter_.WriteFlag(emitter_.GetExecution(0, GetRegisterCount()),
            instruction_.FixedDestinationRegister(0), emitter_.GetSource(0));
        break;
    case MASKTOFLAG: {
        // The mask has a bit for each pixel that is covered, the flag one for each that is not.
        constexpr uint32_t kMaskWord = 14;
        emitter_.Emit(EUOpcode::Not, kOnce,
            emitter_.GetFlag(instruction_.FixedDestinationRegister(0)),
            emitter_.GetRegister(instruction_.SourceRegisters(0)[0], EUType::UW).Skip(kMaskWord));
        break;
    }
    case REGBITSTOFLAG:
        emitter_.Move(kOnce, emitter_.GetFlag(instruction_.FixedDestinationRegister(0)),
            emitter_.GetRegister(instruction_.SourceRegisters(0)[0], EUType::UW)
                .Skip(instruction_.Source(0).subRegister));
        break;
    case IRAMP_I:
        NumberChannels();
        break;
    case INTERLEAVEWORDS:
        InterleaveWords();
        break;
    case REPLICATECOMPONENT:
    case REPLICATEVECTOR:
        ForEachPart([&](const SExecution& execution, uint32_t, const SNativeOperand& destination) {
            emitter_.Move(execution, destination, emitter_.GetSource(0));
        });
        break;
    case LOADINDIRECTINPUT:
        LoadIndirectInput();
        break;
    case INPUTLOOKUPTABLE:
        FillInputTable();
        break;
    case BYTEPACK:
        Pack(EUType::UB);
        break;
    case SHORTPACK:
        Pack(EUType::UW);
        break;
    case BYTEUNPACK0:
        Unpack(EUType::UB, 0);
        break;
    case BYTEUNPACK1:
        Unpack(EUType::UB, 1);
        break;
    case BYTEUNPACK2:
        Unpack(EUType::UB, 2);
        break;
    case BYTEUNPACK3:
        Unpack(EUType::UB, 3);
        break;
    case SHORTUNPACK0:
        Unpack(EUType::UW, 0);
        break;
    case SHORTUNPACK1:
        Unpack(EUType::UW, 1);
        break;
    case ACTIVE_CHANNEL_MASK:
        emitter_.ReadActiveChannels(
            emitter_.GetExecution(0, GetRegisterCount()), instruction_.FixedDestinationRegister(0));
        break;
    default:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

// ---- Where results go

uint32_t CRegisterEmission::GetRegisterCount() const {
    const uint32_t count = width_ > 8 ? 2 : 1;
    return instruction_.GetDestinationCount() ? std::min(count, instruction_.Destination(0).count)
                                              : count;
}

// A result goes to the destination's registers or to the payload of a later message.
SNativeOperand CRegisterEmission::GetTarget(uint32_t index) const {
    const SPassState& state = instruction_.passState;
    if (!state.writesPayload)
        return emitter_.GetDestination(0, index);
    SNativeOperand target = emitter_.GetRegister(state.payloadRegisters[index]);
    target.file = EURegisterFile::Message;
    return target;
}

bool CRegisterEmission::AreTargetsAdjacent() const {
    const SPassState& state = instruction_.passState;
    return !state.writesPayload || state.payloadRegisters[1] == state.payloadRegisters[0] + 1;
}

// ---- Registers

void CRegisterEmission::CopyRegisters() {
    const SReadSlot& slot = instruction_.Source(0);
    const auto destination = instruction_.DestinationRegisters(0);
    if (slot.count == destination.size() && !slot.isScalar && !slot.isReplicatedVector)
        return emitter_.CopyRegisters(destination, instruction_.RegistersOf(slot));
    for (uint32_t i = 0; i < destination.size(); ++i) {
        emitter_.Move(
            emitter_.GetExecution(i, 1), emitter_.GetDestination(0, i), emitter_.GetSource(0, i));
    }
}

void CRegisterEmission::NumberChannels() {
    ForEachRegister([&](const SExecution& execution, uint32_t index, const SNativeOperand& target) {
        emitter_.NumberChannels(execution, target);
        if (index)
            emitter_.AddValue(execution, target, target, 8 * index);
    });
}

void CRegisterEmission::InterleaveWords() {
    // The upper word goes through the accumulator, because the destination may be either source.
    const SNativeOperand upper = ArchitectureRegister(EURegister::kAccumulator);
    const auto getWords = [&](uint32_t source, uint32_t index) {
        const SNativeOperand words = emitter_.GetSource(source, index).As(EUType::UW);
        return instruction_.Source(source).isScalar ? words
                                                    : words.In(GetDoublewordRegion(EUType::UW));
    };
    ForEachRegister([&](const SExecution& execution, uint32_t index, const SNativeOperand& target) {
        emitter_.Emit(EUOpcode::Mul, execution, upper, getWords(1, index), Immediate(0x10000));
        emitter_.Emit(EUOpcode::Or, execution, target, upper, getWords(0, index));
    });
}

void CRegisterEmission::Pack(EUType type) {
    const uint32_t stride = 4 / ElementOffset(1, type);
    ForEachRegister([&](const SExecution& execution, uint32_t index, const SNativeOperand& target) {
        for (uint32_t i = 0; i < instruction_.GetSourceCount(); ++i) {
            const SNativeOperand source = emitter_.GetSource(i, index).As(type);
            emitter_.Move(execution, target.As(type).Skip(i).WithStride(stride),
                instruction_.Source(i).isScalar ? source : source.In(GetDoublewordRegion(type)));
        }
    });
}

void CRegisterEmission::Unpack(EUType type, uint32_t element) {
    const uint32_t stride = 4 / ElementOffset(1, type);
    ForEachRegister([&](const SExecution& execution, uint32_t index, const SNativeOperand& target) {
        const SNativeOperand source = emitter_.GetSource(0, index).As(type).Skip(element);
        emitter_.Move(execution, target.As(type).WithStride(stride),
            instruction_.Source(0).isScalar ? source : source.In(GetDoublewordRegion(type)));
    });
}

// ---- Flags

void CRegisterEmission::CopyFlag() {
    const uint32_t destination = instruction_.FixedDestinationRegister(0);
    const uint32_t source = instruction_.FixedSourceRegister(0);
    if (destination == source)
        return;
    const bool hasChannels = width_ == 4 || width_ == 8 || width_ == 16;
    if (!hasChannels || instruction_.IsNoMask())
        return emitter_.Move(kOnce, emitter_.GetFlag(destination), emitter_.GetFlag(source));

    // The flag that is written also has bits of channels that do not run now, and those must stay.
    // An instruction cannot read one flag and write another, so the bits pass through the
    // accumulator.
    const SNativeOperand bits = ArchitectureRegister(EURegister::kAccumulator, EUType::F);
    const SExecution execution = emitter_.GetExecution(0, GetRegisterCount());
    emitter_.ReadFlag(execution, bits, source);
    emitter_.WriteFlag(execution, destination, bits, Immediate(0, EUType::F));
}

// ---- Inputs that are chosen by number. A table has a word for each input slot: the byte address
// of its register.

void CRegisterEmission::FillInputTable() {
    constexpr uint32_t kPairs = 8;
    if (width_ != 8 || !instruction_.GetSourceCount())
        return emitter_.Follow(kInvalidRequest);
    const uint32_t unused = emitter_.GetByteAddress(instruction_.SourceRegisters(0)[0]);
    const uint32_t unusedPair = unused | unused << 16;
    uint32_t source = 0;
    const auto findAddress = [&](uint32_t slot) {
        const bool isUsed = slot <= context_.GetLastInputSlot() && context_.IsInputSlotUsed(slot) &&
                            source < instruction_.GetSourceCount();
        return isUsed ? emitter_.GetByteAddress(instruction_.SourceRegisters(source++)[0]) : unused;
    };
    const auto count = static_cast<uint32_t>(instruction_.DestinationRegisters(0).size());
    for (uint32_t i = 0; i < count; ++i) {
        const SNativeOperand table = emitter_.GetDestination(0, i);
        emitter_.Move(kWholeRegister, table, Immediate(unusedPair));
        for (uint32_t pair = 0; pair < kPairs; ++pair) {
            const uint32_t slot = 2 * (kPairs * i + pair);
            const uint32_t lower = findAddress(slot);
            const uint32_t addresses = lower | findAddress(slot + 1) << 16;
            if (addresses != unusedPair)
                emitter_.Move(kOnce, table.Skip(pair), Immediate(addresses));
        }
    }
}

void CRegisterEmission::LoadIndirectInput() {
    enum { Index, Table, Offset };

    const auto getWords = [&](uint32_t source) {
        return emitter_.GetRegister(instruction_.SourceRegisters(source)[0], EUType::UW)
            .In(GetDoublewordRegion(EUType::UW));
    };
    const SExecution execution = emitter_.GetExecution(0, 1);
    const SNativeOperand address = ArchitectureRegister(EURegister::kAddress, EUType::UW);
    emitter_.Emit(EUOpcode::Add, execution, address, getWords(Index),
        Immediate(emitter_.GetByteAddress(instruction_.SourceRegisters(Table)[0]), EUType::UW));
    emitter_.Emit(
        EUOpcode::Add, execution, address, AddressedByEachChannel(EUType::UW), getWords(Offset));
    emitter_.Move(execution, GetTarget(0), AddressedByEachChannel(EUType::UD));
}

} // namespace

uint32_t CVorn4CommonDataMovementInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return IsMessage() ? EmitMessage(context) : CRegisterEmission(context, *this).Emit();
}

} // namespace Dovr3D
