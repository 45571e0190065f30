#include "dovr3d/compiler/lir/urb/urb_message_header.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

namespace {

enum ESource : uint32_t { kHeader, kValue };

constexpr uint32_t kElements = 8;
constexpr uint32_t kElementBits = 32;

} // namespace

uint32_t CVorn7CPURBMessageHeaderInstruction::SetUpOperands() {
    const auto [element, firstBit, bitCount, value, isOfSecondObject] = field_;
    const bool isWhole = firstBit == 0 && bitCount == kElementBits;
    const bool isHalf = firstBit % 16 == 0 && bitCount == 16;
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    if ((!IsComputed() && !Is(EVorn7ParallelOpcode::URB_MESSAGE_HEADER_SET_IMM_VALUE)) ||
        !CVectorEmitter::HasWidth(GetSimdWidth()) || element >= kElements || !bitCount ||
        bitCount > kElementBits || firstBit > kElementBits - bitCount ||
        (IsComputed() && !isWhole && !isHalf) || (isOfSecondObject && whole > 1))
        return kInvalidRequest;
    const uint32_t sources = 1 + IsComputed();
    const uint32_t result =
        AllocateOperandTables({.sources = sources, .destinations = 1, .immediates = sources});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(kHeader, whole);
    if (IsComputed())
        SetSourceRegisterCount(kValue, 1);
    SetDestinationRegisterCount(0, whole);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CPURBMessageHeaderInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    return FillVectorKey<SVorn7CPURBMessageHeaderValueNumberingHashKey>(header, *this,
        {field_.value, field_.element, field_.firstBit, field_.bitCount, field_.isOfSecondObject});
}

uint32_t CVorn7CPURBMessageHeaderInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {

    CVectorEmitter emitter(context, *this);
    const SNativeOperand header = emitter.GetSource(kHeader);
    const SNativeOperand changed = emitter.GetDestination(0);
    SNativeOperand value = IsComputed() ? emitter.GetElement(kValue, field_.isOfSecondObject)
                                        : Immediate(field_.value);
    if (changed.number != header.number) {
        // The changed header may take the very register that has the new value, so the value is
        // saved first.
        if (IsComputed() && changed.number == value.number) {
            const SNativeOperand kept = ArchitectureRegister(EURegister::kAccumulator);
            emitter.Move(kOnce, kept, value);
            value = kept.ForAllChannels();
        }
        emitter.Move(kWholeRegister, changed, header);
    }

    const SNativeOperand field = changed.Skip(field_.element);
    if (field_.bitCount == kElementBits) {
        emitter.Move(kOnce, field, value);
    } else if (IsComputed()) {
        emitter.Move(kOnce, field.As(EUType::UW).Skip(field_.firstBit / 16), value.As(EUType::UW));
    } else {
        const uint32_t mask = ((1u << field_.bitCount) - 1) << field_.firstBit;
        const uint32_t bits = field_.value << field_.firstBit & mask;
        if (bits)
            emitter.Emit(EUOpcode::Or, kOnce, field, field.ForAllChannels(), Immediate(bits));
        if (bits != mask)
            emitter.Emit(
                EUOpcode::And, kOnce, field, field.ForAllChannels(), Immediate(bits | ~mask));
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
