/*
 * Emits the native code for channelwise comparisons and for the discards that narrow the pixel
 * mask. EmitCode builds a CComparisonEmission for the one call, and its Emit picks a path by the
 * operation's form and then by the opcode. A discard first copies the old header to the new one,
 * then works out a mask of pixels that stay and ANDs it with the old pixel mask. Plain comparisons
 * and comparing discards share Compare, which writes the flag. Failures gather in the emitter,
 * whose result Emit returns at the end.
 */
#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/typed_value.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

// The equal case changes sides too, so Less turns into GreaterEqual and not into Greater. A
// condition outside the six gives None, which DiscardByComparison refuses.
constexpr EUCondition Invert(EUCondition condition) {
    switch (condition) {
    case EUCondition::Zero:
        return EUCondition::NotZero;
    case EUCondition::NotZero:
        return EUCondition::Zero;
    case EUCondition::Greater:
        return EUCondition::LessEqual;
    case EUCondition::GreaterEqual:
        return EUCondition::Less;
    case EUCondition::Less:
        return EUCondition::GreaterEqual;
    case EUCondition::LessEqual:
        return EUCondition::Greater;
    default:
        return EUCondition::None;
    }
}

class CComparisonEmission {
public:
    CComparisonEmission(
        CVorn4CodeGeneratorContext& context, const CVorn4CSComparisonInstruction& instruction)
        : instruction_(instruction), operation_(GetAluOperation(instruction.GetAluOpcode())),
          emitter_(context, instruction),
          needsHalves_(context.GetAdapterFlags().IsSet(EAdapterFlag::SplitComparisons)) {}

    uint32_t Emit();

private:
    void Compare(EUCondition condition, EMask mask);
    void DiscardByComparison();
    void DiscardKilled();
    void DiscardByFlag();

    // Starts the new header as a copy of the old one, in whose pixel mask the discard then clears
    // bits.
    void CopyHeader(uint32_t source);
    SNativeOperand GetNewMask() const {
        return emitter_.GetPixelMask(instruction_.DestinationRegisters(0)[0]);
    }
    SNativeOperand GetOldMask(uint32_t source) const {
        return emitter_.GetPixelMask(instruction_.SourceRegisters(source)[0]);
    }
    // Pixel masks are combined as 16-bit words, hence the type. Only the two KILLPIX discards may
    // ask for this, as they have a destination 1.
    SNativeOperand GetScratch() const { return emitter_.GetDestination(1).As(EUType::UW); }

    const CVorn4CSComparisonInstruction& instruction_;
    const SAluOperation& operation_;
    CChannelEmitter emitter_;
    const bool needsHalves_;
};

uint32_t CComparisonEmission::Emit() {
    if (operation_.form == EAluForm::Comparison)
        Compare(ToEUCondition(instruction_.GetConditionalModifier()), EMask::Own);
    else if (operation_.form == EAluForm::ComparisonDiscard)
        DiscardByComparison();
    else if (instruction_.Is(DISCARD_KILLPIX))
        DiscardKilled();
    else
        DiscardByFlag();
    return emitter_.GetResult();
}

void CComparisonEmission::Compare(EUCondition condition, EMask mask) {
    if (condition == EUCondition::None)
        return emitter_.Follow(kInvalidRequest);
    const EUType type = operation_.type;
    // A comparison's answer fills a doubleword, whatever type was compared.
    const EUType resultType = !IsNarrow(type)         ? type
                              : IsSignedInteger(type) ? EUType::D
                                                      : EUType::UD;
    // Destination 0 of a discard is the new header, which a comparison's answer would overwrite.
    // Such an instruction, like a comparison without a register destination, writes the null
    // register and leaves its answer in the flag alone.
    const bool hasResult =
        operation_.form == EAluForm::Comparison && instruction_.GetDestinationCount();
    emitter_.ForEachPart(!needsHalves_, [&](SExecution execution, uint32_t half) {
        execution.mask = mask;
        execution.condition = condition;
        execution.flag = instruction_.FixedDestinationRegister(0);
        emitter_.Emit(operation_.native, execution,
            hasResult ? emitter_.GetDestination(0, half).As(resultType) : NullRegister(type),
            emitter_.GetValue(0, type, half), emitter_.GetValue(1, type, half));
    });
}

// ---- Discards. They clear bits of a pixel mask, which has one for each pixel that is still drawn.

void CComparisonEmission::CopyHeader(uint32_t source) {
    const uint32_t from = instruction_.SourceRegisters(source)[0];
    const uint32_t to = instruction_.DestinationRegisters(0)[0];
    // With both headers in one register the content is already in place. Otherwise the whole
    // register is copied, because later steps write only the pixel mask.
    if (from != to)
        emitter_.Move(kWholeRegister, emitter_.GetRegister(to), emitter_.GetRegister(from));
}

void CComparisonEmission::DiscardByComparison() {
    constexpr uint32_t kHeader = 2;
    // The flag has to mark the pixels that stay, so the opposite of the discard's condition is
    // tested. To drop pixels where a < b, the code tests a >= b; a pixel with 1 and 2 fails that
    // and gets a 0 bit.
    const EUCondition condition = Invert(ToEUCondition(instruction_.GetConditionalModifier()));
    if (condition == EUCondition::None)
        return emitter_.Follow(kInvalidRequest);
    const SNativeOperand flag = emitter_.GetFlag(instruction_.FixedDestinationRegister(0));
    CopyHeader(kHeader);
    // Pixels whose channels are switched off stay, whatever the comparison would say.
    emitter_.Move(kOnce, flag, Immediate(0xFFFF, EUType::UW));
    Compare(condition, EMask::Active);
    // The AND keeps pixels dropped earlier from coming back. If only pixel 1 fails the test, the
    // flag is 0xFFFD, and an old mask of 0x000F becomes 0x000D.
    emitter_.Emit(EUOpcode::And, kOnce, GetNewMask(), flag, GetOldMask(kHeader));
}

void CComparisonEmission::DiscardKilled() {
    enum { Header, Kept };
    const SNativeOperand scratch = GetScratch();
    const SNativeOperand kept =
        emitter_.GetRegister(instruction_.SourceRegisters(Kept)[0], EUType::UW);
    CopyHeader(Header);
    // The sampler's answer for eight channels says nothing of the other eight pixels, which stay.
    if (instruction_.GetSimdWidth() > 8) {
        emitter_.Move(kOnce, scratch, kept);
    } else if (instruction_.IsUpperHalf()) {
        // The upper eight channels stand for pixels 8 to 15, so their bits move up and the low
        // byte is filled with ones. An answer of 0x00F3 becomes 0xF300 and then 0xF3FF, which
        // drops pixels 10 and 11.
        emitter_.Emit(EUOpcode::Shl, kOnce, scratch, kept, Immediate(8, EUType::UW));
        emitter_.Emit(EUOpcode::Or, kOnce, scratch, scratch, Immediate(0x00FF, EUType::UW));
    } else {
        // Here the answer is for pixels 0 to 7, and the high byte is filled instead: 0x00F3
        // becomes 0xFFF3.
        emitter_.Emit(EUOpcode::Or, kOnce, scratch, kept, Immediate(0xFF00, EUType::UW));
    }
    emitter_.Emit(EUOpcode::And, kOnce, GetNewMask(), GetOldMask(Header), scratch);
}

void CComparisonEmission::DiscardByFlag() {
    enum { Kept, Predicate };
    constexpr uint32_t kHeader = 0;
    const SNativeOperand scratch = GetScratch();
    const auto getFlag = [&](uint32_t source) {
        return emitter_.GetFlag(instruction_.FixedSourceRegister(source));
    };
    CopyHeader(kHeader);
    // A pixel stays if it is kept or its predicate does not hold, so the predicate is needed
    // negated. An inverted predicate is negated already, and a plain move will do.
    emitter_.Emit(instruction_.IsPredicateInverted() ? EUOpcode::Mov : EUOpcode::Not, kOnce,
        scratch, getFlag(Predicate));
    // With a predicate of 0x00FF and a kept mask of 0x000F, the scratch goes from 0xFF00 to
    // 0xFF0F, so pixels 4 to 7 are dropped.
    emitter_.Emit(EUOpcode::Or, kOnce, scratch, getFlag(Kept), scratch);
    emitter_.Emit(EUOpcode::And, kOnce, GetNewMask(), scratch, GetOldMask(kHeader));
}

} // namespace

uint32_t CVorn6CSComparisonInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return CComparisonEmission(context, *this).Emit();
}

} // namespace Dovr3D
