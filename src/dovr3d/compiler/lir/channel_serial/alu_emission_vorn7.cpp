// Arithmetic that generation 7 has in addition to that of the earlier ones.

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_serial/alu_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

// Writes the native instructions for one instruction whose form generation 6 has no method for. An
// object serves a single call of EmitCode and keeps only references, so context and instruction
// must outlive it. The methods for the forms return nothing; a failure goes to the emitter, and
// Emit hands out the emitter's result at the end.
class CVorn7AluEmission {
public:
    CVorn7AluEmission(
        CVorn4CodeGeneratorContext& context, const CVorn4CSALUInstruction& instruction)
        : context_(context), instruction_(instruction), emitter_(context, instruction) {}

    uint32_t Emit(const SAluOperation& operation);

private:
    void TakeVerticalGradient();
    void ComputeCarry(EUOpcode opcode);
    void InsertBitField();
    void ReplaceElement();
    void UnpackWords();
    void RecalculateScratch();
    void PullInterpolation();

    CVorn4CodeGeneratorContext& context_;
    const CVorn4CSALUInstruction& instruction_;
    CChannelEmitter emitter_;
};

// The cases must agree with the list in CVorn7CSALUInstruction::EmitCode below. A form that is
// listed there but not here ends as kInvalidRequest before a method has run.
uint32_t CVorn7AluEmission::Emit(const SAluOperation& operation) {
    switch (operation.form) {
    case EAluForm::VerticalGradient:
        TakeVerticalGradient();
        break;
    case EAluForm::CarryArithmetic:
        ComputeCarry(operation.native);
        break;
    case EAluForm::BitFieldInsert:
        InsertBitField();
        break;
    case EAluForm::ReplaceElement:
        ReplaceElement();
        break;
    case EAluForm::UnpackWords:
        UnpackWords();
        break;
    case EAluForm::RecalculateScratch:
        RecalculateScratch();
        break;
    case EAluForm::PullInterpolation:
        PullInterpolation();
        break;
    default:
        return kInvalidRequest;
    }
    // Also carries the kInvalidRequest that ReplaceElement and RecalculateScratch pass to Follow.
    return emitter_.GetResult();
}

// Four channels are a square of pixels, row by row. In each column the upper pixel is subtracted
// from the lower one.
void CVorn7AluEmission::TakeVerticalGradient() {
    // The numbers select pixels of the square. Channels 0 and 2 get pixel 2 minus pixel 0,
    // channels 1 and 3 get pixel 3 minus pixel 1. With the values 1, 2, 5, 9 the result is 4, 7,
    // 4, 7.
    constexpr uint32_t kUpperRow = SEUSwizzle{0, 1, 0, 1}.Pack();
    constexpr uint32_t kLowerRow = SEUSwizzle{2, 3, 2, 3}.Pack();
    emitter_.KeepPreviousValue();
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        const SNativeOperand lower = emitter_.GetValue(0, EUType::F, half);
        SNativeOperand upper = lower;
        // The sign is flipped rather than set, because the source itself may be negated. For a
        // negated source with 1 above and 5 below, the sum is -5 + 1 = -4, which is the gradient
        // of the negated values.
        upper.isNegated = !lower.isNegated;
        const SNativeOperand result = emitter_.GetResultPlace(0, EUType::F, half);
        // A scalar has one value for all pixels, so there are no rows to select and the operand is
        // subtracted from itself.
        if (instruction_.Source(0).isScalar)
            emitter_.Emit(EUOpcode::Add, emitter_.ForResult(execution), result, lower, upper);
        else
            emitter_.EmitVector(EUOpcode::Add, emitter_.ForResult(execution), result,
                lower.Swizzled(kLowerRow), upper.Swizzled(kUpperRow));
    });
}

// The native instruction gives two results at once: the low doubleword goes to destination 0, the
// carry or borrow to the accumulator. Adding 1 to 0xFFFFFFFF leaves 0 in destination 0 and 1 in
// the accumulator, from where it is moved to destination 1.
void CVorn7AluEmission::ComputeCarry(EUOpcode opcode) {
    emitter_.KeepPreviousValue(0);
    emitter_.KeepPreviousValue(1);
    SExecution execution = emitter_.IfPredicated(emitter_.GetWhole());
    execution.writesAccumulator = true;
    emitter_.Emit(opcode, execution, emitter_.GetDestination(0), emitter_.GetValue(0, EUType::UD),
        emitter_.GetValue(1, EUType::UD));
    // The move only reads the accumulator and must not write it as well. The predicate stays in
    // `execution`, so both destinations change for the same channels.
    execution.writesAccumulator = false;
    emitter_.Move(
        execution, emitter_.GetDestination(1), CChannelEmitter::GetAccumulator(EUType::UD));
}

// Width 4 and offset 8 give the mask 0xF00. With the value 5 and the base 0xFFFF, "bfi2" shifts
// the value to the mask's lowest bit and takes the other bits from the base, which makes 0xF5FF.
// Width 0 gives an empty mask and so the base.
void CVorn7AluEmission::InsertBitField() {
    enum { Width, Offset, Value, Base };
    emitter_.KeepPreviousValue();
    // "bfi1" puts the field's mask into the destination, "bfi2" the field itself.
    emitter_.Emit(EUOpcode::Bfi1, emitter_.IfPredicated(emitter_.GetWhole()),
        emitter_.GetDestination(0), emitter_.GetValue(Width, EUType::UD),
        emitter_.GetValue(Offset, EUType::UD));
    // The destination holds the mask at this point and is source and result of "bfi2". Value and
    // base are read only now, after the mask was written, so they must not lie in the
    // destination's registers.
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        const SNativeOperand result = emitter_.GetDestination(0, half);
        emitter_.Emit(EUOpcode::Bfi2, emitter_.IfPredicated(execution), result, result,
            emitter_.GetValue(Value, EUType::UD, half), emitter_.GetValue(Base, EUType::UD, half));
    });
}

// ---- Operations on single registers that all channels share

void CVorn7AluEmission::ReplaceElement() {
    // A register holds eight doublewords. A larger element number would make Skip leave the
    // destination's register and change the one behind it.
    constexpr uint32_t kElements = 8;
    const uint32_t element = instruction_.GetImmediate(0);
    if (instruction_.GetSimdWidth() != kElements || element >= kElements)
        return emitter_.Follow(kInvalidRequest);
    const SNativeOperand result = emitter_.GetDestination(0);
    // The whole register has to be copied before the element is written, or the copy would
    // overwrite the new element. If source and destination are the same register, the other seven
    // elements are already in place.
    if (instruction_.SourceRegisters(0)[0] != instruction_.DestinationRegisters(0)[0]) {
        emitter_.Move(
            kWholeRegister, result, emitter_.GetRegister(instruction_.SourceRegisters(0)[0]));
    }
    emitter_.Move(kOnce, result.Skip(element), Immediate(instruction_.GetImmediate(1)));
}

// Widens sixteen words that lie side by side. They are read as unsigned, so 0xFFFF becomes 65535
// and not -1. The mask makes the move write all sixteen elements, whichever channels are running.
void CVorn7AluEmission::UnpackWords() {
    constexpr SExecution kSixteen = {.channels = 16, .mask = EMask::All, .isInFirstQuarter = true};
    emitter_.Move(kSixteen, emitter_.GetDestination(0),
        emitter_.GetRegister(instruction_.SourceRegisters(0)[0], EUType::UW)
            .Skip(instruction_.Source(0).subRegister));
}

// A thread's scratch memory begins at its number times the size that each thread has. The header
// counts 1 KB for each step of the size field, while the sizes are powers of two.
void CVorn7AluEmission::RecalculateScratch() {
    // Numbers of doublewords in the header. In the result, Size and Spare also serve as
    // temporaries for the calculation, and the last two steps restore them from the header.
    enum EElement : uint8_t { Size = 3, Scratch = 5, Spare = 7 };
    // FromHeader reads the value as it came in, FromResult what the earlier steps have left in the
    // result.
    enum ESource : uint8_t { FromHeader, FromResult, Constant };
    struct SOperand {
        ESource source;
        uint32_t value; // an element's number or the constant
    };
    struct SStep {
        EUOpcode opcode;
        EElement result;
        SOperand first;
        SOperand second;
    };
    constexpr uint32_t kSizeField = 0xF;
    constexpr uint32_t kThreadField = 0xFF;
    constexpr uint32_t kOtherFields = 0x3FF;
    // An example with size field 3 and thread 2: the header has counted (3 + 1) * 2 * 1024 = 8192
    // bytes, which are subtracted. A thread really has 512 << 4 = 8192 bytes, so 16384 are added.
    // Size fields 0 and 1 change nothing, as 1 KB and 2 KB are the same by both counts. The low
    // ten bits are cleared first and put back at the end, so that the arithmetic does not touch
    // them.
    constexpr SStep kSteps[] = {
        {EUOpcode::And, Scratch, {FromHeader, Scratch}, {Constant, ~kOtherFields}},
        // The first steps subtract the offset that the header has counted ...
        {EUOpcode::And, Size, {FromHeader, Size}, {Constant, kSizeField}},
        {EUOpcode::And, Spare, {FromHeader, Scratch}, {Constant, kThreadField}},
        {EUOpcode::Add, Size, {FromResult, Size}, {Constant, 1}},
        {EUOpcode::Mul, Spare, {FromResult, Size}, {FromResult, Spare}},
        {EUOpcode::Mul, Spare, {FromResult, Spare}, {Constant, 1024}},
        {EUOpcode::Subb, Scratch, {FromResult, Scratch}, {FromResult, Spare}},
        // ... and the last ones add the offset at which the thread's memory begins.
        {EUOpcode::Mov, Spare, {Constant, 512}, {}},
        {EUOpcode::Shl, Size, {FromResult, Spare}, {FromResult, Size}},
        {EUOpcode::And, Spare, {FromHeader, Scratch}, {Constant, kThreadField}},
        {EUOpcode::Mul, Size, {FromResult, Size}, {FromResult, Spare}},
        {EUOpcode::Add, Scratch, {FromResult, Scratch}, {FromResult, Size}},
        {EUOpcode::And, Spare, {FromHeader, Scratch}, {Constant, kOtherFields}},
        {EUOpcode::Or, Scratch, {FromResult, Scratch}, {FromResult, Spare}},
        {EUOpcode::Mov, Size, {FromHeader, Size}, {}},
        {EUOpcode::Mov, Spare, {FromHeader, Spare}, {}},
    };

    if (instruction_.GetSimdWidth() != 8)
        return emitter_.Follow(kInvalidRequest);
    // The header must lie in another register than the result. Steps read its thread number after
    // the result's element has been changed; in a shared register the first step would already
    // have cleared that number.
    const SNativeOperand header = emitter_.GetRegister(instruction_.SourceRegisters(0)[0]);
    const SNativeOperand result = emitter_.GetDestination(0);
    const auto getOperand = [&](const SOperand& operand) {
        if (operand.source == Constant)
            return Immediate(operand.value);
        return (operand.source == FromHeader ? header : result).Skip(operand.value);
    };
    // Brings over the elements that no step touches. The steps then work on this copy.
    emitter_.Move(kWholeRegister, result, header);
    for (const SStep& step : kSteps) {
        const SNativeOperand place = result.Skip(step.result);
        // A step with "mov" leaves its second operand empty, which would read as element 0 of the
        // header. It therefore takes the path with one source.
        if (step.opcode == EUOpcode::Mov)
            emitter_.Move(kOnce, place, getOperand(step.first));
        else
            emitter_.Emit(
                step.opcode, kOnce, place, getOperand(step.first), getOperand(step.second));
    }
}

// Asks the pixel interpolator for values at a sample. The response has room for two doublewords
// for each channel: two registers for 8 channels, four for 16.
void CVorn7AluEmission::PullInterpolation() {
    const bool isWide = instruction_.GetSimdWidth() == 16;
    const uint32_t descriptor = context_.GetMessageDescriptors().BuildEvalDescriptor({
        .messageLength = 1,
        .responseLength = isWide ? 4u : 2u,
        .channelGroup = (instruction_.GetConditionalModifier() & 1) != 0,
        .simd16 = isWide,
        .place = EUEvalPlace::Sample,
        .isLinear = instruction_.Is(PULL_LINEAR_INTERPOLATION),
    });
    const SNativeOperand address = ArchitectureRegister(EURegister::kAddress);
    const SNativeOperand payload = emitter_.GetRegister(instruction_.SourceRegisters(0)[0]);
    // The payload's doubleword supplies the part of the descriptor that is known only at run time.
    // It is joined by "or", so a field set on both sides would come out mixed. The send below
    // reads the address register, so this has to come first.
    emitter_.Emit(EUOpcode::Or, kOnce, address, payload.Skip(instruction_.Source(0).subRegister),
        Immediate(descriptor));
    SExecution execution = emitter_.IfPredicated(emitter_.GetWhole());
    // Set after IfPredicated, so that a predicate stays in force while the mask of running
    // channels is ignored.
    execution.mask = EMask::All;
    emitter_.Send(execution, EUSharedFunction::PixelInterpolator,
        {.payload = payload.number,
            .response = emitter_.GetDestination(0).As(EUType::UW),
            .descriptor = address.ForAllChannels()});
}

} // namespace

// Decides who emits a form: methods of this class, the emission class above, or generation 6 for
// the rest. A new form for generation 7 has to be listed here too, otherwise it reaches the code
// of generation 6, which answers forms it does not know with kInvalidRequest.
uint32_t CVorn7CSALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const SAluOperation& operation = GetAluOperation(GetAluOpcode());
    switch (operation.form) {
    case EAluForm::WideProduct:
        return EmitProduct(context);
    case EAluForm::MultiplyAdd:
    case EAluForm::MixedMultiplyAdd:
        // Only products of doublewords are special here: the accumulator does not hold those of
        // every channel. Narrow ones are computed as on generation 6.
        if (!IsNarrow(operation.type))
            return EmitMultiplyAdd(context);
        // SMAD, which works on words, leaves the switch here, while IMAD_32, which is listed with
        // doublewords, has returned above.
        break;
    case EAluForm::ChannelSum:
        return EmitChannelSum(context);
    case EAluForm::ChannelSumRest:
        return EmitChannelSumRest(context);
    case EAluForm::VerticalGradient:
    case EAluForm::CarryArithmetic:
    case EAluForm::BitFieldInsert:
    case EAluForm::ReplaceElement:
    case EAluForm::UnpackWords:
    case EAluForm::RecalculateScratch:
    case EAluForm::PullInterpolation:
        return CVorn7AluEmission(context, *this).Emit(operation);
    default:
        break;
    }
    return CVorn6CSALUInstruction::EmitCode(context);
}

} // namespace Dovr3D
