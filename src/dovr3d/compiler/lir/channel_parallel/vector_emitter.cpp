/*
 * Turns the sources and destinations of a vector instruction into native operands and emits the
 * moves that surround its computation. Operands are built from the slot's registers, subregister,
 * swizzle and modifiers; executions say in which channels, under which predicate and with what
 * saturation the code runs. Old values must be copied before the result is written, since a
 * predicated or masked write leaves the rest of the register as it was. Requests that do not fit
 * are reported through Follow.
 */
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

CVectorEmitter::CVectorEmitter(
    CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction)
    : CNativeEmitter(context, instruction), instruction_(instruction),
      channelsPerDouble_(
          context.GetPlatformDescriptor().renderCoreGeneration == kGeneration7 ? 2 : 1) {
    // Widths 1 and 2 pass for plain arithmetic only. An instruction of another kind with two
    // channels ends in kInvalidRequest.
    const uint32_t width = instruction.GetSimdWidth();
    const bool isAlu = instruction.GetKind() == EInstructionKind::ChannelParallelAlu;
    if (!HasWidth(width) && !(isAlu && IsPartOfVector(width)))
        Follow(kInvalidRequest);
}

SNativeOperand CVectorEmitter::GetVector(uint32_t source, EUType type, uint32_t index) const {
    // The step of 0 from row to row makes both vertices read the same four elements.
    constexpr SEURegion kSameVector = {0, kComponents, 1};
    const SReadSlot& slot = instruction_.Source(source);
    if (!slot.count) {
        return Immediate(
            instruction_.IsImmediate(source) ? instruction_.GetImmediate(source) : 0, type);
    }
    // A single element that all channels read is a component of the vector around it.
    const uint32_t component = slot.subRegister % kComponents;
    // Multiplying by 0x55 repeats a two-bit selector four times: component 2 gives 0xAA, which
    // reads z in all four places.
    const uint32_t swizzle = slot.isScalar ? component * 0x55 : slot.swizzle;
    // The operand must begin at a whole vector, because the swizzle picks the component.
    // Subregister 6 has component 2, so 4 elements are skipped.
    SNativeOperand vector = GetRegister(instruction_.RegistersOf(slot)[index])
                                .Skip(slot.subRegister - component)
                                .As(type)
                                .Swizzled(swizzle);
    if (slot.isScalar || slot.isReplicatedVector)
        vector = vector.In(kSameVector);
    vector.isNegated = instruction_.IsSourceNegated(source);
    vector.isAbsolute = instruction_.IsSourceAbsolute(source);
    return vector;
}

SNativeOperand CVectorEmitter::GetElement(uint32_t source, uint32_t vertex) const {
    const SReadSlot& slot = instruction_.Source(source);
    if (!slot.count || slot.isScalar)
        return GetSource(source);
    // A replicated vector exists once for both vertices. Otherwise the second vertex begins 4
    // elements on, so a swizzle that starts with z reads element 6 for it.
    const uint32_t first = slot.isReplicatedVector ? 0 : vertex * kComponents;
    return GetRegister(instruction_.RegistersOf(slot)[0])
        .Skip(slot.subRegister + first + GetSelector(slot.swizzle, 0))
        .ForAllChannels();
}

SNativeOperand CVectorEmitter::GetOperand(
    const SParallelOperation& operation, uint32_t operand, EUType type) const {
    const uint32_t index = operation.GetIndex(operand);
    if (!operation.IsImmediate(operand))
        return GetVector(index, type);
    return Immediate(instruction_.GetImmediate(index), operation.isPacked ? EUType::VF : type);
}

SNativeOperand CVectorEmitter::GetResultPlace(
    uint32_t destination, EUType type, uint32_t index) const {
    // The payload's registers count on from one destination to the next.
    const SPassState& state = instruction_.passState;
    SNativeOperand result =
        GetRegister(state.writesPayload ? state.payloadRegisters[destination + index]
                                        : instruction_.DestinationRegisters(destination)[index],
            type);
    // The operand was built as a general register, but a payload may lie in another register file,
    // so the file is taken from the payload itself.
    if (state.writesPayload)
        result.file = GetPayload(0).file;
    return result.Masked(instruction_.Destination(destination).GetEffectiveMask());
}

// Takes over the operand's type and its offset within the register, so that both name the same
// half.
SNativeOperand CVectorEmitter::GetAccumulator(const SNativeOperand& operand, uint32_t index) {
    return ArchitectureRegister(EURegister::kAccumulator + index, operand.type)
        .Skip(operand.element);
}

SNativeOperand CVectorEmitter::GetTemporary(uint32_t pair, uint32_t element, EUType type) {
    // The temporaries are the registers of the last destination, two for each pair. Pair 1 uses
    // registers 2 and 3 and so needs four; with fewer the request fails and the null register
    // stands in.
    const auto registers =
        instruction_.DestinationRegisters(instruction_.GetDestinationCount() - 1);
    if (registers.size() < 2 * pair + 2) {
        Follow(kInvalidRequest);
        return NullRegister(type);
    }
    const SNativeOperand first = GetRegister(registers[2 * pair], type);
    return first.element == element ? first : GetRegister(registers[2 * pair + 1], type);
}

CNativeEmitter::SExecution CVectorEmitter::GetWhole() const {
    return {.channels = instruction_.GetSimdWidth(), .isSecondPart = instruction_.IsUpperHalf()};
}

CNativeEmitter::SExecution CVectorEmitter::IfChosen(SExecution execution) const {
    constexpr EUPredicate kComponentPredicates[] = {
        EUPredicate::X, EUPredicate::Y, EUPredicate::Z, EUPredicate::W};
    // A swizzle that repeats one component lets that component's flag bit decide for the whole
    // vector: 0x55 gives Y. With other swizzles each channel goes by its own bit.
    const auto component = GetReplicatedComponent(instruction_.ReadSlots()[0].swizzle);
    execution.predicate = component ? kComponentPredicates[*component] : EUPredicate::Normal;
    execution.isPredicateInverted = instruction_.IsPredicateInverted();
    execution.flag = instruction_.FixedSourceRegister(0);
    return execution;
}

CNativeEmitter::SExecution CVectorEmitter::IfPredicated(SExecution execution) const {
    // A result in a message's payload is written whole, without the predicate.
    return instruction_.IsPredicated() && !instruction_.passState.writesPayload
               ? IfChosen(execution)
               : execution;
}

CNativeEmitter::SExecution CVectorEmitter::ForResult(
    SExecution execution, uint32_t destination) const {
    execution.saturates = instruction_.IsDestinationSaturated(destination);
    return IfPredicated(execution);
}

void CVectorEmitter::KeepPreviousValue(uint32_t destination) {
    const uint32_t added = instruction_.GetAddedSourceCount();
    if (destination >= added)
        return;
    // The added sources stand last, in the order of the destinations they belong to. With 5
    // sources, 2 of them added, destination 1 finds its old value in source 4.
    const SReadSlot& slot =
        instruction_.Source(instruction_.GetSourceCount() - added + destination);
    const auto previous = instruction_.RegistersOf(slot);
    const auto current = instruction_.DestinationRegisters(destination);
    for (size_t i = 0; i < previous.size() && i < current.size(); ++i) {
        // No copy is needed where old and new value share a register or no component is needed.
        // The copy itself runs without the predicate, because the channels in which the predicate
        // fails are the ones that rely on it.
        if (previous[i] != current[i] && slot.neededMask) {
            EmitVector(EUOpcode::Mov, GetWhole(), GetRegister(current[i]).Masked(slot.neededMask),
                GetRegister(previous[i]));
        }
    }
}

void CVectorEmitter::KeepPreviousFlag() {
    if (!instruction_.GetAddedFixedSourceCount())
        return;
    // The old flag is the last of the fixed sources, behind a predicate if there is one.
    const SReadSlot& slot = instruction_.ReadSlots()[instruction_.GetFixedSourceCount() - 1];
    const uint32_t flag = instruction_.FixedDestinationRegister(0);
    if (slot.count && instruction_.RegistersOf(slot)[0] != flag) {
        Move(kOnce, GetFlag(flag), GetFlag(instruction_.RegistersOf(slot)[0]));
    }
}

void CVectorEmitter::MoveFromAccumulator(uint32_t destination, const SNativeOperand& accumulator) {
    const SNativeOperand result = GetResultPlace(destination, accumulator.type);
    SNativeOperand source = accumulator;
    // An instruction cannot move the accumulator into the other half of a register.
    if (result.element != accumulator.element) {
        source = GetTemporary(0, accumulator.element, accumulator.type);
        Move(GetWhole(), source, accumulator);
    }
    // Predicate and saturation apply to this last move only; the detour through the temporary
    // copies the plain value.
    EmitVector(EUOpcode::Mov, ForResult(GetWhole(), destination), result, source);
}

namespace {

SNativeOperand ToThreeSourceOperand(SNativeOperand vector) {
    if (vector.walk != SNativeOperand::EWalk::Region)
        return vector;
    // A repeated component becomes a single element for all channels, which serves both vertices:
    // swizzle 0xAA turns into element 2. Other regions are read in turn, so each vertex needs its
    // own vector.
    if (const auto component = GetReplicatedComponent(vector.swizzle))
        return vector.Skip(*component).ForAllChannels();
    vector.walk = SNativeOperand::EWalk::InTurn;
    return vector;
}

} // namespace

void CVectorEmitter::EmitVector(EUOpcode opcode, const SExecution& execution,
    const SNativeOperand& destination, const SNativeOperand& source0, const SNativeOperand& source1,
    const SNativeOperand& source2) {
    Emit(opcode, execution, destination, ToThreeSourceOperand(source0),
        ToThreeSourceOperand(source1), ToThreeSourceOperand(source2));
}

} // namespace Dovr3D
