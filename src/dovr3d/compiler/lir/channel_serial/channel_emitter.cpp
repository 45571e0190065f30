/*
 * Turns the sources and destinations of an instruction into native operands and sets up the
 * channels, predicate and saturation that native instructions run with. The pass state decides
 * where values lie: a source may be in the accumulator, and a result may go to the accumulator or
 * a message payload instead of its own registers. For a predicated instruction, KeepPreviousValue
 * has to come before the predicated write of the result, as it copies the old value without a
 * predicate.
 */
#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"

#include <iterator>

#include "dovr3d/compiler/lir/typed_value.h"

namespace Dovr3D {

namespace {

// The distance between the elements of a value: those of a narrow type stand in the low part of a
// doubleword each.
constexpr uint32_t GetStride(EUType type) {
    // Counted in elements of the type: 4 / 2 = 2 for words, 4 / 1 = 4 for bytes, 1 for
    // doublewords.
    return ElementOffset(1, EUType::UD) / ElementOffset(1, type);
}

// Makes an immediate of the type, or of words for bytes: there are no immediates of a byte.
constexpr SNativeOperand MakeImmediate(uint32_t value, EUType type) {
    // Widening keeps the value: 0xFF becomes 255 as a UB but -1 as a B. Other types take the bits
    // unchanged.
    const auto extended = static_cast<uint32_t>(ReadInteger(value, type));
    if (type == EUType::UB)
        return Immediate(extended, EUType::UW);
    if (type == EUType::B)
        return Immediate(extended, EUType::W);
    return Immediate(value, type);
}

} // namespace

CChannelEmitter::CChannelEmitter(
    CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction)
    : CNativeEmitter(context, instruction), instruction_(instruction) {
    const uint32_t width = instruction.GetSimdWidth();
    const bool hasWidth = width == 1 || width == kHalf || width == 2 * kHalf;
    // A payload may take more registers than the pass state can name.
    const SPassState& state = instruction.passState;
    // The failure is recorded through Follow, since a constructor cannot return it.
    if (!hasWidth || state.writesPayload > std::size(state.payloadRegisters))
        Follow(kInvalidRequest);
}

SNativeOperand CChannelEmitter::GetValue(uint32_t source, EUType type, uint32_t half) const {
    const SReadSlot& slot = instruction_.Source(source);
    const SPassState& state = instruction_.passState;
    const bool isAccumulator =
        source < std::size(state.sourceIsAccumulator) && state.sourceIsAccumulator[source];
    // With neither registers nor accumulator the source is an immediate, or reads as 0 if it is
    // not even that. It returns before the modifiers below, which apply to register and
    // accumulator operands only.
    if (!slot.count && !isAccumulator) {
        return MakeImmediate(
            instruction_.IsImmediate(source) ? instruction_.GetImmediate(source) : 0, type);
    }
    SNativeOperand value =
        isAccumulator ? GetAccumulator(type, half) : GetSource(source, half).As(type);
    if (IsNarrow(type) && !slot.isScalar) {
        const uint32_t stride = GetStride(type);
        // For words this is {16, 8, 2}: eight elements two words apart, with the next row 16 words
        // on, which is one register. A scalar keeps its own region, as all channels read the same
        // element.
        value = value.In({8 * stride, 8, stride});
    }
    value.isNegated = instruction_.IsSourceNegated(source);
    value.isAbsolute = instruction_.IsSourceAbsolute(source);
    return value;
}

SNativeOperand CChannelEmitter::GetResultPlace(
    uint32_t destination, EUType type, uint32_t half) const {
    const SPassState& state = instruction_.passState;
    // The accumulator takes precedence over the payload, and the instruction's own registers are
    // used only if neither is asked for.
    const SNativeOperand place = state.writesAccumulator ? GetAccumulator(type, half)
                                 : state.writesPayload
                                     ? GetPayload(GetPayloadRegister(destination, half), type)
                                     : GetDestination(destination, half).As(type);
    return place.WithStride(GetStride(type));
}

// The payload's registers count on from one destination to the next.
uint32_t CChannelEmitter::GetPayloadRegister(uint32_t destination, uint32_t half) const {
    const auto& registers = instruction_.passState.payloadRegisters;
    const uint32_t halves = instruction_.GetSimdWidth() > kHalf ? 2 : 1;
    // With 16 channels destination 1 starts at position 1 * 2 + 0 = 2, with 8 channels at 1.
    // Positions past the array yield register 0.
    const uint32_t position = destination * halves + half;
    return position < std::size(registers) ? registers[position] : 0;
}

SNativeOperand CChannelEmitter::GetAccumulator(EUType type, uint32_t half) {
    return ArchitectureRegister(EURegister::kAccumulator + half, type);
}

bool CChannelEmitter::AreResultsAdjacent() const {
    const SPassState& state = instruction_.passState;
    // Payload registers 5 and 6 can be written at once, 5 and 9 need one instruction for each
    // half.
    return instruction_.GetSimdWidth() <= kHalf || !state.writesPayload ||
           state.payloadRegisters[1] == state.payloadRegisters[0] + 1;
}

CNativeEmitter::SExecution CChannelEmitter::GetWhole() const {
    const uint32_t width = instruction_.GetSimdWidth();
    // An instruction of 8 channels may itself stand for the upper half of a dispatch; then its
    // native instructions must use the execution mask of that half.
    return {.channels = width, .isSecondPart = width == 8 && instruction_.IsUpperHalf()};
}

CNativeEmitter::SExecution CChannelEmitter::IfPredicated(SExecution execution) const {
    if (instruction_.IsPredicated()) {
        execution.predicate = EUPredicate::Normal;
        execution.isPredicateInverted = instruction_.IsPredicateInverted();
        execution.flag = instruction_.FixedSourceRegister(0);
    }
    return execution;
}

CNativeEmitter::SExecution CChannelEmitter::ForResult(
    SExecution execution, uint32_t destination) const {
    execution.saturates = instruction_.IsDestinationSaturated(destination);
    return IfPredicated(execution);
}

void CChannelEmitter::KeepPreviousValue(uint32_t destination) {
    const uint32_t added = instruction_.GetAddedSourceCount();
    if (!instruction_.IsPredicated() || destination >= added)
        return;
    // Old values are the last sources, in the order of destinations: with 5 sources, 2 of them
    // added, destination 1 finds its own in source 4.
    const uint32_t source = instruction_.GetSourceCount() - added + destination;
    const auto previous = instruction_.SourceRegisters(source);
    // The old value has no register when nobody needs it.
    if (previous.empty())
        return;
    // If both share a register the value is already in place. A payload lies elsewhere, so it
    // needs the copy even then.
    if (!instruction_.passState.writesPayload &&
        previous[0] == instruction_.DestinationRegisters(destination)[0])
        return;
    ForEachPart(true, [&](const SExecution& execution, uint32_t half) {
        Move(execution, GetResultPlace(destination, EUType::UD, half),
            GetValue(source, EUType::UD, half));
    });
}

} // namespace Dovr3D
