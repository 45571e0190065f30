/*
 * Turns calls into native instructions by filling an encoder field by field and handing the
 * finished instruction on. Operands are looked up through the context, which maps the compiler's
 * registers and flags to hardware numbers. An instruction passes through Begin for its controls,
 * then gets its destination and sources, and ends in Add, which appends it to the context or to a
 * kernel stream. The encoders come from the context and hold one instruction at a time, so the
 * steps of two instructions must not be mixed. Once the shared result is a failure, the emitting
 * methods return before they touch an encoder.
 */
#include "dovr3d/compiler/lir/native_emitter.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

// The context counts sub-registers in doublewords, so the operand starts as UD and As converts the
// element by way of its byte offset. Sub-register 3 seen as UW becomes element 12 / 2 = 6. A wider
// type rounds down: with eight-byte elements, 12 / 8 gives element 1.
SNativeOperand CNativeEmitter::GetRegister(uint32_t reg, EUType type) const {
    SNativeOperand operand = GeneralRegister(context_.GetRegisterNumber(reg));
    operand.element = context_.GetSubRegister(reg);
    return operand.As(type);
}

// The flag's sub-register counts words, so it goes in as the element of an operand that is UW from
// the start and needs no conversion.
SNativeOperand CNativeEmitter::GetFlag(uint32_t flag) const {
    SNativeOperand operand =
        ArchitectureRegister(EURegister::kFlag | context_.GetFlagRegisterNumber(flag), EUType::UW);
    operand.element = context_.GetFlagSubRegister(flag);
    return operand;
}

// Register 5, sub-register 3 lies at 5 * 32 + 3 * 4 = 172.
uint32_t CNativeEmitter::GetByteAddress(uint32_t reg) const {
    constexpr uint32_t kRegisterSize = 32;
    return context_.GetRegisterNumber(reg) * kRegisterSize +
           ElementOffset(context_.GetSubRegister(reg), EUType::UD);
}

SNativeOperand CNativeEmitter::GetSource(uint32_t source, uint32_t index) const {
    const SReadSlot& slot = instruction_->Source(source);
    // A slot with neither registers nor an immediate reads as 0, so callers need no case of their
    // own for it.
    if (!slot.count)
        return Immediate(
            instruction_->IsImmediate(source) ? instruction_->GetImmediate(source) : 0);
    // Rows of four neighbouring elements with no step from row to row: channel 4 reads what
    // channel 0 reads, so each group of four channels sees the same vector.
    constexpr SEURegion kVector = {0, 4, 1};
    const auto registers = instruction_->RegistersOf(slot);
    if (slot.isScalar)
        return GetRegister(registers[0]).Skip(slot.subRegister).ForAllChannels();
    if (slot.isReplicatedVector)
        return GetRegister(registers[0]).Skip(slot.subRegister).In(kVector);
    // An index past the end gets the last register: index 3 of a source with two registers answers
    // register 1. The count is at least 1 here because of the first test, so the subtraction
    // cannot wrap.
    return GetRegister(registers[std::min(index, slot.count - 1)]).Skip(slot.subRegister);
}

void CNativeEmitter::Begin(
    CVorn6EUInstructionEncoder& encoder, EUOpcode opcode, const SExecution& execution) {
    encoder.Begin(opcode, execution.channels);
    // An emitter that writes to a stream has no low-level instruction to take a quarter from,
    // hence the test for null.
    if (instruction_ && !execution.isInFirstQuarter)
        instruction_->ApplyQuarterControl(encoder, execution.isSecondPart);
    const bool isUnmasked = instruction_ && instruction_->IsNoMask();
    // EMask::Active keeps the channel mask in force even if the low-level instruction runs without
    // one; EMask::Own follows that instruction.
    encoder.SetMaskControl(
        execution.mask == EMask::All || (execution.mask == EMask::Own && isUnmasked));
    // The math function and the condition exclude each other, so a condition passed along with
    // Math is dropped.
    if (opcode == EUOpcode::Math)
        encoder.SetMathFunction(execution.function);
    else if (execution.condition != EUCondition::None)
        encoder.SetConditionalModifier(execution.condition);
    encoder.SetPredicateControl(execution.predicate);
    encoder.SetPredicateInverse(execution.isPredicateInverted);
    encoder.SetSaturate(execution.saturates);
    encoder.SetAccumulatorWriteEnable(execution.writesAccumulator);
    encoder.SetNibbleControl(execution.isSecondNibble);
}

// The flag register is set here and not in the shared Begin because the other encoder's
// instructions with three sources need a different setter for it.
void CNativeEmitter::Begin(EUOpcode opcode, const SExecution& execution) {
    Begin(encoder_, opcode, execution);
    if (execution.flag != kNoFlag)
        encoder_.SetFlagRegister(execution.flag);
}

void CNativeEmitter::SetDestination(const SNativeOperand& operand) {
    // The element of an indirect operand is a signed byte offset, so 0xFFFFFFF0 means 16 bytes
    // before the address. The stride is not applied on this path.
    if (operand.isIndirect) {
        return encoder_.SetDestinationIndirect(
            operand.file, operand.number, static_cast<int32_t>(operand.element), operand.type);
    }
    encoder_.SetDestination(operand.file, operand.number, operand.element, operand.type);
    encoder_.SetDestinationHorizontalStride(operand.stride);
}

void CNativeEmitter::SetSource(uint32_t source, const SNativeOperand& operand) {
    // Immediates leave before the modifiers are set, so a negation or magnitude must already be
    // worked into the value.
    if (operand.IsImmediate())
        return encoder_.SetImmediateSource(source, operand.element, operand.type);
    if (operand.isIndirect) {
        encoder_.SetSourceIndirect(source, operand.file, operand.number,
            static_cast<int32_t>(operand.element), operand.type);
    } else {
        encoder_.SetSource(source, operand.file, operand.number, operand.element, operand.type);
    }
    encoder_.SetSourceNegate(source, operand.isNegated);
    encoder_.SetSourceAbsolute(source, operand.isAbsolute);
    // For EWalk::InTurn no region is set, and the one that SetSource implies stays in force.
    if (operand.walk == SNativeOperand::EWalk::Region)
        encoder_.SetSourceRegion(source, operand.region);
    else if (operand.walk == SNativeOperand::EWalk::PerAddress)
        encoder_.SetSourceAddressForEachRow(source, operand.region);
}

// Concerns comparisons that leave nothing but a flag, such as those of WriteFlag, and acts just
// where the adapter's flags ask for it.
void CNativeEmitter::SwitchOnNullCompare(
    CVorn6EUInstructionEncoder& encoder, EUOpcode opcode, const SNativeOperand& destination) {
    const bool isComparison = opcode == EUOpcode::Cmp || opcode == EUOpcode::Cmpn;
    if (isComparison && destination.IsNull() &&
        context_.GetAdapterFlags().IsSet(EAdapterFlag::SwitchOnNullCompare))
        encoder.SetThreadControl(EUThreadControl::Switch);
}

// The context's answer replaces the result without a look at the old one. Callers therefore test
// HasFailed first; otherwise a later success would hide an earlier failure.
void CNativeEmitter::Add(CVorn6EUInstructionEncoder& encoder) {
    SEUInstruction& instruction = encoder.GetNativeInstruction();
    if (!stream_) {
        result_ = context_.AddInstruction(instruction);
    } else if (void* place = stream_->Reserve(kNativeInstructionSize)) {
        // The bytes are copied because the encoder's instruction is reused for the next one.
        std::memcpy(place, &instruction, kNativeInstructionSize);
    } else {
        result_ = kOutOfMemory;
    }
}

void CNativeEmitter::Emit(EUOpcode opcode, const SExecution& execution,
    const SNativeOperand& destination, const SNativeOperand& source) {
    if (HasFailed())
        return;
    Begin(opcode, execution);
    SetDestination(destination);
    SetSource(0, source);
    Add(encoder_);
}

void CNativeEmitter::Emit(EUOpcode opcode, const SExecution& execution,
    const SNativeOperand& destination, const SNativeOperand& source0,
    const SNativeOperand& source1) {
    if (HasFailed())
        return;
    // Source 0 cannot be an immediate: the last word holds either an immediate or source 1.
    if (source0.IsImmediate())
        return Follow(kInvalidRequest);
    Begin(opcode, execution);
    SwitchOnNullCompare(encoder_, opcode, destination);
    SetDestination(destination);
    SetSource(0, source0);
    SetSource(1, source1);
    Add(encoder_);
}

void CNativeEmitter::Emit(EUOpcode opcode, const SExecution& execution,
    const SNativeOperand& destination, const SNativeOperand& source0, const SNativeOperand& source1,
    const SNativeOperand& source2) {
    // The setter for these sources takes no register file, so immediates and architecture
    // registers are turned down before anything is encoded.
    const SNativeOperand* sources[] = {&source0, &source1, &source2};
    for (const SNativeOperand* source : sources) {
        if (source->file != EURegisterFile::General)
            Follow(kInvalidRequest);
    }
    if (HasFailed())
        return;
    CVorn6EUInstructionEncoder_Align16& encoder = context_.GetAlign16Encoder();
    Begin(encoder, opcode, execution);
    if (execution.flag != kNoFlag)
        encoder.SetThreeSourceFlagRegister(execution.flag);
    encoder.SetThreeSourceDestination(
        destination.file, destination.number, destination.element, destination.type);
    encoder.SetThreeSourceWriteMask(destination.writeMask);
    for (uint32_t i = 0; i < std::size(sources); ++i) {
        const SNativeOperand& source = *sources[i];
        encoder.SetThreeSourceSwizzle(i, SEUSwizzle::Unpack(source.swizzle));
        encoder.SetThreeSourceSource(i, source.number, source.element, source.type);
        // Any region counts as one element for all channels here, whatever its strides: this
        // format knows replication but no regions.
        encoder.SetThreeSourceReplicate(i, source.walk == SNativeOperand::EWalk::Region);
        encoder.SetThreeSourceNegate(i, source.isNegated);
        encoder.SetThreeSourceAbsolute(i, source.isAbsolute);
    }
    Add(encoder);
}

// Fills in everything but the sources. SetVectorSource and Add must follow on the same encoder
// before another instruction begins.
void CNativeEmitter::BeginVector(
    EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination) {
    CVorn6EUInstructionEncoder_Align16& encoder = context_.GetAlign16Encoder();
    Begin(encoder, opcode, execution);
    if (execution.flag != kNoFlag)
        encoder.SetFlagRegister(execution.flag);
    SwitchOnNullCompare(encoder, opcode, destination);
    encoder.SetDestinationAlign16(
        destination.file, destination.number, destination.element, destination.type);
    encoder.SetDestinationChannelEnables(destination.writeMask);
}

void CNativeEmitter::SetVectorSource(uint32_t source, const SNativeOperand& operand) {
    CVorn6EUInstructionEncoder_Align16& encoder = context_.GetAlign16Encoder();
    if (operand.IsImmediate())
        return encoder.SetImmediateSource(source, operand.element, operand.type);
    encoder.SetSourceAlign16(source, operand.file, operand.number, operand.element, operand.type);
    encoder.SetSourceSwizzle(source, SEUSwizzle::Unpack(operand.swizzle));
    encoder.SetSourceNegate(source, operand.isNegated);
    encoder.SetSourceAbsolute(source, operand.isAbsolute);
    // Of the region just the vertical stride matters here; the order of components within a vector
    // comes from the swizzle.
    if (operand.walk == SNativeOperand::EWalk::Region)
        encoder.SetSourceVerticalStride(source, operand.region.verticalStride);
}

void CNativeEmitter::EmitVector(EUOpcode opcode, const SExecution& execution,
    const SNativeOperand& destination, const SNativeOperand& source) {
    if (HasFailed())
        return;
    BeginVector(opcode, execution, destination);
    SetVectorSource(0, source);
    Add(context_.GetAlign16Encoder());
}

void CNativeEmitter::EmitVector(EUOpcode opcode, const SExecution& execution,
    const SNativeOperand& destination, const SNativeOperand& source0,
    const SNativeOperand& source1) {
    if (HasFailed())
        return;
    // Source 0 cannot be an immediate: the last word holds either an immediate or source 1.
    if (source0.IsImmediate())
        return Follow(kInvalidRequest);
    BeginVector(opcode, execution, destination);
    SetVectorSource(0, source0);
    SetVectorSource(1, source1);
    Add(context_.GetAlign16Encoder());
}

// An immediate source is added up now, in raw 32-bit arithmetic that wraps, so its type must be an
// integer one. For a register the value goes in as signed: 0xFFFFFFFC subtracts 4.
void CNativeEmitter::AddValue(const SExecution& execution, const SNativeOperand& destination,
    const SNativeOperand& source, uint32_t value) {
    if (source.IsImmediate())
        Move(execution, destination, Immediate(source.element + value, source.type));
    else if (value == 0)
        Move(execution, destination, source);
    else
        Emit(EUOpcode::Add, execution, destination, source, Immediate(value, EUType::D));
}

CNativeEmitter::SExecution CNativeEmitter::GetExecution(uint32_t index, uint32_t registers) const {
    const uint32_t width = instruction_->GetSimdWidth();
    const uint32_t perRegister = context_.GetChannelsPerRegister();
    // A value that is the same for all channels fills whole registers, however few channels the
    // instruction has.
    if (width < 4)
        return {.channels = perRegister, .mask = EMask::All};
    // With 16 channels and eight to a register, registers 0 and 1 of a value give 0 and 8, the
    // first and second part; register 2 gives 16 % 16 = 0 and starts the next component. Up to
    // eight channels fill one part, so the low-level instruction itself tells which half it is.
    return {.channels = std::min(width, perRegister * registers),
        .isSecondPart = width > 8 ? perRegister * index % width != 0 : instruction_->IsUpperHalf()};
}

// Orders the copies so that no source is overwritten before it is read. The registers in `to` must
// differ from each other. The limit of 64 comes from the bit mask that tracks the open moves.
void CNativeEmitter::CopyRegisters(std::span<const uint32_t> to, std::span<const uint32_t> from) {
    constexpr size_t kMost = 64;
    const size_t count = to.size();
    if (count != from.size() || count > kMost)
        return Follow(kInvalidRequest);

    uint64_t pending = 0;
    // Bit i stands for the move to[i] = from[i]; a register copied to itself needs no instruction
    // and never becomes pending.
    for (size_t i = 0; i < count; ++i)
        pending |= uint64_t{to[i] != from[i]} << i;

    // A register is written once nobody needs its old value. Where registers wait for each other in
    // a circle, the accumulator keeps one of the values.
    const SNativeOperand accumulator = ArchitectureRegister(EURegister::kAccumulator);
    constexpr uint32_t kNone = 0xFFFFFFFF;
    uint32_t kept = kNone;
    // Tells whether one of the given moves still reads the register. A register whose value sits
    // in the accumulator does not count, since its reader takes it from there.
    const auto isNeeded = [&](uint32_t reg, uint64_t moves) {
        for (; moves; moves &= moves - 1) {
            if (from[std::countr_zero(moves)] == reg && reg != kept)
                return true;
        }
        return false;
    };
    // Two registers can go in one instruction if the value's channels span both. The start must be
    // even, so that with 16 channels the pair begins at the first channel.
    const bool canMovePairs = instruction_->GetSimdWidth() >= 2 * context_.GetChannelsPerRegister();
    const auto isPair = [&](size_t i) {
        // The test of two pending bits also keeps i + 1 within the spans. Each destination is
        // checked against the other half of the pair too: copying 4, 5 to 5, 6 is no pair, because
        // register 5 is still to be read.
        return canMovePairs && i % 2 == 0 && (pending >> i & 3) == 3 && to[i + 1] == to[i] + 1 &&
               from[i + 1] == from[i] + 1 && !context_.GetSubRegister(to[i]) &&
               !context_.GetSubRegister(from[i]) && from[i] != kept && from[i + 1] != kept &&
               !isNeeded(to[i], pending ^ uint64_t{1} << i) &&
               !isNeeded(to[i + 1], pending ^ uint64_t{2} << i);
    };

    while (pending && !HasFailed()) {
        const uint64_t before = pending;
        for (size_t i = 0; i < count; ++i) {
            const uint64_t move = uint64_t{1} << i;
            const bool movesPair = isPair(i);
            if (!(pending & move) || (!movesPair && isNeeded(to[i], pending ^ move)))
                continue;
            Move(GetExecution(static_cast<uint32_t>(i), movesPair ? 2 : 1), GetRegister(to[i]),
                from[i] == kept ? accumulator : GetRegister(from[i]));
            pending &= ~(movesPair ? 3 * move : move);
        }
        // A pass without progress means that the moves left form closed circles. Swapping
        // registers 1 and 2 gets here at once: 1 goes to the accumulator, 2 is copied to 1, and
        // the accumulator to 2. A circle is finished before the next one can stall, so one kept
        // value is enough.
        if (pending == before) {
            kept = to[std::countr_zero(pending)];
            Move({.channels = context_.GetChannelsPerRegister(), .mask = EMask::All}, accumulator,
                GetRegister(kept));
        }
    }
}

void CNativeEmitter::Send(
    const SExecution& execution, EUSharedFunction function, const SMessage& message) {
    if (HasFailed())
        return;
    Begin(message.isInDrawingOrder ? EUOpcode::Sendc : EUOpcode::Send, execution);
    encoder_.SetSharedFunctionId(function);
    CompleteSend(message);
}

// The opcode is always Send here, so a message's isInDrawingOrder has no effect.
void CNativeEmitter::SendToDataPort(
    const SExecution& execution, EUDataPort port, const SMessage& message) {
    if (HasFailed())
        return;
    Begin(EUOpcode::Send, execution);
    encoder_.SetDataPortTarget(port);
    CompleteSend(message);
}

void CNativeEmitter::SendForVectors(
    const SExecution& execution, EUSharedFunction function, const SMessage& message) {
    if (HasFailed())
        return;
    // The response serves as destination, and its type names the payload too. Of the message, just
    // payload, response and descriptor are used on this path.
    BeginVector(EUOpcode::Send, execution, message.response);
    CVorn6EUInstructionEncoder_Align16& encoder = context_.GetAlign16Encoder();
    encoder.SetSharedFunctionId(function);
    encoder.SetMessageSource(message.payload, message.response.type);
    SetVectorSource(1, message.descriptor);
    Add(encoder);
}

// Expects Begin and the choice of target to be done already; the descriptor takes the place of
// source 1.
void CNativeEmitter::CompleteSend(const SMessage& message) {
    if (message.isUninterrupted)
        encoder_.SetThreadControl(EUThreadControl::Atomic);
    SetDestination(message.response);
    encoder_.SetMessageSource(message.payload, message.response.type);
    SetSource(1, message.descriptor);
    Add(encoder_);
}

// The result goes to the null register, so the flag is all that remains. The execution is a copy,
// which leaves the caller's unchanged.
void CNativeEmitter::WriteFlag(SExecution execution, uint32_t flag, const SNativeOperand& source,
    const SNativeOperand& other) {
    execution.condition = EUCondition::NotZero;
    execution.flag = flag;
    Emit(EUOpcode::Cmp, execution, NullRegister(source.type), source, other);
}

void CNativeEmitter::ReadActiveChannels(SExecution execution, uint32_t flag) {
    // The flag must be cleared first, whatever the mask: the comparison below writes active
    // channels alone. It compares the cleared flag with 1, which differs everywhere, so each
    // active channel gets its bit and the others keep 0.
    Move(kOnce, GetFlag(flag), Immediate(0, EUType::UW));
    execution.mask = EMask::Active;
    WriteFlag(execution, flag, GetFlag(flag).ForAllChannels(), Immediate(1, EUType::UW));
}

void CNativeEmitter::ReadFlag(
    SExecution execution, const SNativeOperand& destination, uint32_t flag) {
    // The 0 goes to every channel the execution covers and the predicated move then puts 1 over it
    // where the flag is set, so the order matters.
    Move(execution, destination, Immediate(0));
    execution.predicate = EUPredicate::Normal;
    execution.flag = flag;
    Move(execution, destination, Immediate(1));
}

void CNativeEmitter::KeepDenormals() {
    constexpr uint32_t kKeepDoubleDenormals = 0x40;
    if (context_.HasDoublePrecisionControl() || HasFailed())
        return;
    const SNativeOperand control = ArchitectureRegister(EURegister::kControl);
    // Or leaves the other bits of the control register as they are.
    Emit(EUOpcode::Or, kOnce, control, control.ForAllChannels(), Immediate(kKeepDoubleDenormals));
    // The code that keeps denormals counts as emitted only if it stands in the first block: threads
    // may skip any other one.
    context_.SetDoublePrecisionControl(!HasFailed() && context_.GetBlockEnds().empty());
}

void CNativeEmitter::NumberChannels(SExecution execution, const SNativeOperand& destination) {
    // A packed vector is made of words: doublewords take every other one, and four channels on they
    // begin again.
    Move(execution, destination, Immediate(0x77665544, EUType::V));
    // The first move gives 4, 5, 6, 7 twice over eight channels; this one then replaces the first
    // four with 0, 1, 2, 3. In the opposite order the wider move would overwrite them.
    execution.channels = 4;
    Move(execution, destination, Immediate(0x33221100, EUType::V));
}

} // namespace Dovr3D
