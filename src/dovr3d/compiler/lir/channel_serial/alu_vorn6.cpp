// Arithmetic of generation 6, which later ones also use where they have nothing better.

#include "dovr3d/compiler/lir/channel_serial/alu_vorn6.h"

#include <utility>

#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"
#include "dovr3d/compiler/lir/typed_value.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;

// Writes the native instructions for one instruction, guided by its row in the table of
// operations. The constructor looks the row up, Emit picks a method by the row's form, and the
// methods write through the shared emitter. An object serves one call of EmitCode and refers to
// context, instruction and row without owning them.
class CAluEmission {
public:
    CAluEmission(CVorn4CodeGeneratorContext& context, const CVorn4CSALUInstruction& instruction)
        : instruction_(instruction), operation_(GetAluOperation(instruction.GetAluOpcode())),
          emitter_(context, instruction),
          isGeneration6_(context.GetAlign1Encoder().IsPlatform(kGeneration6)) {}

    uint32_t Emit();

private:
    void MoveImmediate();
    void Compute();
    void ComputeFromThree();
    void Multiply();
    void MultiplyAdd();
    void AddDotProduct();
    void TakeGradient();
    void Interpolate();
    void JoinMasks();

    bool NeedsHalves() const;

    const CVorn4CSALUInstruction& instruction_;
    const SAluOperation& operation_;
    CChannelEmitter emitter_;
    // Generation 7 falls back on this class too, so what holds for generation 6 alone has to be
    // asked for at run time.
    const bool isGeneration6_;
};

// Forms without a case, among them those that only generation 7 has, end as kInvalidRequest before
// a method has run.
uint32_t CAluEmission::Emit() {
    switch (operation_.form) {
    case EAluForm::MoveImmediate:
        MoveImmediate();
        break;
    case EAluForm::OneSource:
    case EAluForm::TwoSources:
    case EAluForm::Difference:
    case EAluForm::Select:
        Compute();
        break;
    case EAluForm::ThreeSources:
        ComputeFromThree();
        break;
    case EAluForm::WideProduct:
        Multiply();
        break;
    case EAluForm::MultiplyAdd:
    case EAluForm::MixedMultiplyAdd:
        MultiplyAdd();
        break;
    case EAluForm::DotProduct:
        AddDotProduct();
        break;
    case EAluForm::Gradient:
        TakeGradient();
        break;
    case EAluForm::Interpolation:
        Interpolate();
        break;
    case EAluForm::MaskConjunction:
        JoinMasks();
        break;
    default:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

// The type decides only how the bits are treated. Saturated as a float, 0x40000000 (2.0) becomes
// 0x3F800000 (1.0); as an unsigned doubleword it would arrive unchanged.
void CAluEmission::MoveImmediate() {
    // Only floats can be saturated, so a saturated move is one of floats.
    const EUType type = instruction_.IsDestinationSaturated(0) ? EUType::F : EUType::UD;
    emitter_.KeepPreviousValue();
    emitter_.ForEachPart(true, [&](const SExecution& execution, uint32_t half) {
        emitter_.Move(emitter_.ForResult(execution), emitter_.GetResultPlace(0, type, half),
            Immediate(instruction_.GetImmediate(0), type));
    });
}

// Tells Compute whether one instruction may not serve all channels. Mathematical functions need
// halves on generation 6, divisions on later ones too. Otherwise it depends on the types: SMOV
// goes from words to words and is split, while STOI, from words to doublewords, is not.
bool CAluEmission::NeedsHalves() const {
    if (operation_.native == EUOpcode::Math)
        return isGeneration6_ || operation_.IsDivision();
    return IsNarrow(operation_.type) && IsNarrow(operation_.resultType);
}

void CAluEmission::Compute() {
    // A select gives every channel one of its two sources, so no channel is left with a previous
    // value to keep.
    if (operation_.form != EAluForm::Select)
        emitter_.KeepPreviousValue();
    emitter_.ForEachPart(!NeedsHalves(), [&](const SExecution& part, uint32_t half) {
        SExecution execution = emitter_.ForResult(part);
        execution.condition = operation_.condition;
        execution.function = operation_.function;
        const SNativeOperand result = emitter_.GetResultPlace(0, operation_.resultType, half);
        SNativeOperand first = emitter_.GetValue(0, operation_.type, half);
        if (operation_.form == EAluForm::OneSource) {
            // "math" has a place for a second source even if the function takes only one, and the
            // null register fills it.
            if (operation_.native == EUOpcode::Math)
                emitter_.Emit(EUOpcode::Math, execution, result, first, NullRegister(EUType::F));
            else
                emitter_.Emit(operation_.native, execution, result, first);
            // Leaves only the function for this part; the other half is still emitted.
            return;
        }

        SNativeOperand second = emitter_.GetValue(1, operation_.type, half);
        // There is no native subtraction in use here: 7 - 5 is emitted as 7 + (-5). Unsigned
        // results wrap around, so 3 - 5 gives 0xFFFFFFFE for doublewords.
        if (operation_.form == EAluForm::Difference) {
            second.isNegated = true;
            second.isAbsolute = false;
        }
        // Here the predicate chooses between the sources instead of holding back the write. The
        // flag is the instruction's fixed source 0; where it is set, the first source is taken,
        // and where the predicate is inverted, the second.
        if (operation_.form == EAluForm::Select) {
            execution.predicate = EUPredicate::Normal;
            execution.isPredicateInverted = instruction_.IsPredicateInverted();
            execution.flag = instruction_.FixedSourceRegister(0);
        }
        // The divisor is source 0 of the instruction, but the second source in hardware.
        if (operation_.IsDivision())
            std::swap(first, second);
        emitter_.Emit(operation_.native, execution, result, first, second);
    });
}

void CAluEmission::ComputeFromThree() {
    emitter_.KeepPreviousValue();
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        SNativeOperand sources[3];
        // For a * b + c, "mad" puts the sources 0, 1, 2 into the places 1, 2, 0, so the hardware
        // sees c, a, b. Other instructions keep the order.
        for (uint32_t i = 0; i < 3; ++i) {
            // The hardware adds source 0 to the product of the others.
            const uint32_t place = operation_.native == EUOpcode::Mad ? (i + 1) % 3 : i;
            sources[place] = emitter_.GetValue(i, operation_.type, half);
        }
        emitter_.Emit(operation_.native, emitter_.ForResult(execution),
            emitter_.GetResultPlace(0, operation_.type, half), sources[0], sources[1], sources[2]);
    });
}

// "mul" begins a product of doublewords, "mach" completes it in the accumulator.
void CAluEmission::Multiply() {
    // The product of 0x80000000 and 4 is 0x200000000, so destination 0 gets 2 and destination 1
    // gets 0.
    const EUType type = operation_.type;
    const SNativeOperand accumulator = CChannelEmitter::GetAccumulator(type);
    emitter_.KeepPreviousValue(0);
    emitter_.KeepPreviousValue(1);
    emitter_.ForEachPart(true, [&](const SExecution& execution, uint32_t) {
        const SNativeOperand first = emitter_.GetValue(0, type);
        const SNativeOperand second = emitter_.GetValue(1, type);
        SExecution completion = emitter_.ForResult(execution);
        // "mach" gives the high half as its result and leaves the low half in the accumulator. The
        // flag must be set so that the move below finds it there.
        completion.writesAccumulator = true;
        // Takes `execution` as it is, since it writes only the accumulator. The instructions that
        // write destinations get theirs from ForResult.
        emitter_.Emit(EUOpcode::Mul, execution, accumulator, first, second);
        emitter_.Emit(EUOpcode::Mach, completion, emitter_.GetResultPlace(0, type), first, second);
        emitter_.Move(
            emitter_.ForResult(execution, 1), emitter_.GetResultPlace(1, type), accumulator);
    });
}

// There are three ways. Narrow values are multiplied by one "mul" in halves, a word times a
// doubleword by one "mul" for all channels, and two doublewords by "mul" and "mach". The sum is
// then taken from the accumulator, except where a narrow addend is zero.
void CAluEmission::MultiplyAdd() {
    const EUType type = operation_.type;
    const bool isNarrow = IsNarrow(type);
    const bool isMixed = operation_.form == EAluForm::MixedMultiplyAdd;
    // Products are held as doublewords even for narrow values: 300 * 300 = 90000 does not fit into
    // 16 bits. The signedness follows the operands.
    const EUType productType = IsSignedInteger(type) ? EUType::D : EUType::UD;

    const auto multiply = [&](const SExecution& execution, uint32_t half,
                              const SNativeOperand& product) {
        const SNativeOperand first = emitter_.GetValue(0, isMixed ? EUType::W : type, half);
        const SNativeOperand second = emitter_.GetValue(1, type, half);
        emitter_.Emit(EUOpcode::Mul, execution, product, first, second);
        // A factor of 16 bits lets a single "mul" form the whole product, so only two full
        // doublewords need the second step. It repeats the same sources and has to follow
        // directly, because it continues from the accumulator.
        if (!isNarrow && !isMixed) {
            SExecution completion = execution;
            completion.writesAccumulator = true;
            emitter_.Emit(EUOpcode::Mach, completion, product, first, second);
        }
    };
    const auto add = [&](const SExecution& execution, uint32_t half) {
        emitter_.Emit(EUOpcode::Add, emitter_.ForResult(execution),
            emitter_.GetResultPlace(0, type, half),
            CChannelEmitter::GetAccumulator(productType, half), emitter_.GetValue(2, type, half));
    };

    emitter_.KeepPreviousValue();
    if (!isNarrow) {
        multiply(emitter_.GetWhole(), 0, CChannelEmitter::GetAccumulator(productType));
        return emitter_.ForEachPart(true, add);
    }
    // With an addend of zero the product is the result. It is then written straight to its place,
    // which saves the addition; as "mul" now writes the destination, it needs the execution from
    // ForResult.
    const bool isProductAlone = instruction_.IsImmediate(2) && instruction_.GetImmediate(2) == 0;
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        if (isProductAlone)
            return multiply(
                emitter_.ForResult(execution), half, emitter_.GetResultPlace(0, type, half));
        // Product and sum of one half are emitted together before the next half begins.
        multiply(execution, half, CChannelEmitter::GetAccumulator(productType, half));
        add(execution, half);
    });
}

// The first pair is multiplied into the accumulator and the others are added to it. For (1, 2, 3)
// and (4, 5, 6) it holds 4, then 14, and the last "mac" gives 32.
void CAluEmission::AddDotProduct() {
    constexpr EUType kType = EUType::F;
    const SExecution execution = emitter_.GetWhole();
    const SNativeOperand accumulator = CChannelEmitter::GetAccumulator(kType);
    const uint32_t terms = instruction_.Is(FDP4) ? 4 : 3;
    emitter_.KeepPreviousValue();
    for (uint32_t i = 0; i < terms; ++i) {
        // The last term can go directly to the result only if the result's registers lie side by
        // side, since one instruction covers all channels. Otherwise the sum stays in the
        // accumulator and is moved out in halves below.
        const bool isResult = i + 1 == terms && emitter_.AreResultsAdjacent();
        emitter_.Emit(i ? EUOpcode::Mac : EUOpcode::Mul,
            isResult ? emitter_.ForResult(execution) : execution,
            isResult ? emitter_.GetResultPlace(0, kType) : accumulator,
            emitter_.GetValue(2 * i, kType), emitter_.GetValue(2 * i + 1, kType));
    }
    if (emitter_.AreResultsAdjacent())
        return;
    emitter_.ForEachPart(false, [&](const SExecution& part, uint32_t half) {
        emitter_.Move(emitter_.ForResult(part), emitter_.GetResultPlace(0, kType, half),
            CChannelEmitter::GetAccumulator(kType, half));
    });
}

// Four channels are a square of pixels, row by row. The opcodes differ in which pixels of the
// square are subtracted from each other.
void CAluEmission::TakeGradient() {
    // A region is the step between rows, the row's width and the step within a row. {4, 4, 0}
    // repeats pixel 0 for the whole square, {2, 2, 0} repeats the first pixel of each row. For the
    // values 1, 2, 5, 9, GRADIENT_X gives 1 everywhere, GRADIENT_Y gives 4 everywhere, and
    // DERIV_RTX_FINE gives 1, 1, 4, 4.
    constexpr SEURegion kFirstOfSquare = {4, 4, 0};
    constexpr SEURegion kFirstOfRow = {2, 2, 0};
    const SEURegion region = instruction_.Is(DERIV_RTX_FINE) ? kFirstOfRow : kFirstOfSquare;
    const uint32_t distance = instruction_.Is(GRADIENT_Y) ? 2 : 1;
    emitter_.KeepPreviousValue();
    emitter_.ForEachPart(true, [&](const SExecution& execution, uint32_t half) {
        SNativeOperand far = emitter_.GetValue(0, EUType::F, half);
        if (!instruction_.Source(0).isScalar)
            far = far.In(region);
        // The copy has to be taken before `far` is moved on by `distance`, or both operands would
        // name the same pixel. Flipping the sign keeps the gradient right for a source that is
        // itself negated.
        SNativeOperand near = far;
        near.isNegated = !far.isNegated;
        if (!instruction_.Source(0).isScalar)
            far = far.Skip(distance);
        emitter_.Emit(EUOpcode::Add, emitter_.ForResult(execution),
            emitter_.GetResultPlace(0, EUType::F, half), far, near);
    });
}

void CAluEmission::Interpolate() {
    // One register holds the planes of two components.
    const uint32_t plane = instruction_.Is(FBARYCENTRICINTERPOLATE2) ? 4 : 0;
    emitter_.KeepPreviousValue();
    // The plane is the same for all channels, so each part reads the same elements. The
    // coordinates take two registers for every 8 channels, which is why the second half starts at
    // 2 * 1 = 2.
    emitter_.ForEachPart(true, [&](const SExecution& execution, uint32_t half) {
        emitter_.Emit(EUOpcode::Plane, emitter_.ForResult(execution),
            emitter_.GetResultPlace(0, EUType::F, half),
            emitter_.GetValue(0, EUType::F).Skip(plane).ForAllChannels(),
            emitter_.GetValue(1, EUType::F, 2 * half));
    });
}

// Sources 0 to 3 supply pixel masks, source 4 the rest of the header. The masks 0xFF, 0x3C, 0x0F
// and 0xFF join to 0x0C.
void CAluEmission::JoinMasks() {
    constexpr uint32_t kMasks = 4;
    const auto getHeader = [&](uint32_t source) {
        return emitter_.GetRegister(instruction_.SourceRegisters(source)[0]);
    };
    const SNativeOperand result = emitter_.GetResultPlace(0, EUType::UD);
    const SNativeOperand joined = CChannelEmitter::GetPixelMask(result);
    // The pixel masks are joined in the result, or in the address register if the result goes into
    // a message: a message cannot be read again.
    const SNativeOperand scratch = instruction_.passState.writesPayload
                                       ? ArchitectureRegister(EURegister::kAddress, EUType::UW)
                                       : joined;
    // The copy covers the register's own pixel mask too, so it must come before the joined mask is
    // written. It is left out if the result already is that register.
    if (result.file != EURegisterFile::General || result.number != getHeader(kMasks).number)
        emitter_.Move(kWholeRegister, result, getHeader(kMasks));
    SNativeOperand soFar = CChannelEmitter::GetPixelMask(getHeader(0));
    for (uint32_t i = 1; i < kMasks; ++i) {
        // Neighbouring sources in the same register have the same mask, and joining it again would
        // change nothing. Only direct neighbours are compared; a repetition further apart costs
        // one more "and" with the same outcome.
        if (getHeader(i).number == getHeader(i - 1).number)
            continue;
        emitter_.Emit(
            EUOpcode::And, kOnce, scratch, soFar, CChannelEmitter::GetPixelMask(getHeader(i)));
        // From the first "and" on, the intermediate mask lies in `scratch`; until then `soFar`
        // names the mask of source 0 itself.
        soFar = scratch;
    }
    // The mask is not yet in place if the four sources share one register, so that no "and" was
    // emitted, or if it was joined in the address register.
    if (soFar.number != joined.number || soFar.file != joined.file)
        emitter_.Move(kOnce, joined, soFar);
}

} // namespace

// Generation 7 also ends up here for forms that it does not treat itself, so a change to a method
// above can affect both.
uint32_t CVorn6CSALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return CAluEmission(context, *this).Emit();
}

} // namespace Dovr3D
