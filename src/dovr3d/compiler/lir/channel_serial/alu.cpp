/*
 * Describes arithmetic instructions that work on one value per channel: which operands an opcode
 * has, and what the optimizer may do with it. The form that the operation table gives an opcode
 * decides the number and size of its operands, and SetUpOperands allocates them from that. The
 * queries further down tell other passes about swapping sources, folding modifiers, sharing
 * registers and the accumulator. Two analyses build on the same operands: one tracks which results
 * are multiples of a number, the other fills the key by which equal instructions are found.
 */
#include "dovr3d/compiler/lir/channel_serial/alu.h"

#include <algorithm>
#include <array>
#include <bit>

#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/channel_serial/alu_vorn7.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

using enum EAluOpcode;

// Picks the class for the platform's generation. `out` is null from the start, so a caller that
// gets kUnsupportedGeneration never sees an old pointer.
uint32_t CVorn4CSALUInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EAluOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, bool isPredicated, CVorn4CSALUInstruction*& out) {
    out = nullptr;
    if (!IsCompilerGeneration(descriptor.renderCoreGeneration))
        return kUnsupportedGeneration;
    return CreateInstructionFor<CVorn6CSALUInstruction, CVorn7CSALUInstruction>(
        descriptor, out, pool, descriptor, opcode, simdWidth, registerCount, isPredicated);
}

CVorn4CSALUInstruction::CVorn4CSALUInstruction(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EAluOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, bool isPredicated)
    : CArithmeticInstruction(pool, descriptor, EInstructionKind::ChannelSerialAlu,
          static_cast<uint32_t>(opcode), simdWidth, registerCount, isPredicated) {}

// ---- Operands

namespace {

// How many registers an operand has.
enum class ECount : uint8_t { None, One, Two, Value, TwoValues };
using enum ECount;

// Both lists end at their first None. A form that does not mention destinations has one result of
// the instruction's full register count.
struct SOperands {
    std::array<ECount, 8> sources{};
    std::array<ECount, 3> destinations{Value};
    uint32_t immediates = 0; // immediates of the instruction besides one for each source
};

// Chooses by the form, and looks at the opcode only where opcodes of one form differ in their
// operands.
SOperands GetOperands(EAluOpcode opcode) {
    switch (GetAluOperation(opcode).form) {
    case EAluForm::None:
    case EAluForm::Comparison:
    case EAluForm::ComparisonDiscard:
    case EAluForm::InverseTrigonometry:
    case EAluForm::ReadElement:
        // The empty list replaces the default of one result. SetUpOperands then finds no result
        // and rejects these forms.
        return {.destinations = {}};
    case EAluForm::MoveImmediate:
        return {.immediates = 1};
    case EAluForm::OneSource:
    case EAluForm::Gradient:
    case EAluForm::VerticalGradient:
        return {.sources = {Value}};
    case EAluForm::TwoSources:
    case EAluForm::Difference:
    case EAluForm::Select:
        return {.sources = {Value, Value}};
    case EAluForm::ThreeSources:
    case EAluForm::MultiplyAdd:
    case EAluForm::MixedMultiplyAdd:
        return {.sources = {Value, Value, Value}};
    case EAluForm::WideProduct:
    case EAluForm::CarryArithmetic:
        return {.sources = {Value, Value}, .destinations = {Value, Value}};
    case EAluForm::DotProduct:
        // Each component of both vectors is a source of its own: 2 times 3 here, 2 times 4 for the
        // other dot product.
        if (opcode == FDP3)
            return {.sources = {Value, Value, Value, Value, Value, Value}};
        return {.sources = {Value, Value, Value, Value, Value, Value, Value, Value}};
    case EAluForm::Interpolation:
        return {.sources = {One, TwoValues}};
    case EAluForm::PullInterpolation:
        return {.sources = {Value}, .destinations = {TwoValues}};
    case EAluForm::MaskConjunction:
        return {.sources = {One, One, One, One, One}, .destinations = {One}};
    case EAluForm::BitFieldInsert:
        return {.sources = {Value, Value, Value, Value}};
    case EAluForm::ReplaceElement:
        // The added immediate comes after the one reserved for the source, so it has index 1.
        return {.sources = {One}, .destinations = {One}, .immediates = 1};
    case EAluForm::UnpackWords:
        return {.sources = {One}, .destinations = {Two}};
    case EAluForm::RecalculateScratch:
        return {.sources = {One}, .destinations = {One}};
    case EAluForm::ChannelSum:
        if (opcode == SCALAR_ATOMIC_IADD)
            return {.sources = {Value}, .destinations = {Value, Value}};
        if (opcode == SCALAR_ATOMIC_ALLOC)
            return {.destinations = {Value, Value}, .immediates = 1};
        if (opcode == SCALAR_ATOMIC_IADD_PSMASK)
            return {.sources = {Value, Value, One}, .destinations = {Value, Value, Value}};
        return {.sources = {Value, One, Value}, .destinations = {Value, Value, Value}};
    case EAluForm::ChannelSumRest:
        if (opcode == SCALAR_ATOMIC_IADD_POST)
            return {.sources = {Value, Value, Value}};
        return {.sources = {Value, Value, Value, Value}, .destinations = {Value, Value}};
    }
    return {};
}

// Gives the position of the first None, or the full length when all places are taken, as with the
// 8 sources of a dot product.
uint32_t CountOperands(std::span<const ECount> operands) {
    return static_cast<uint32_t>(
        std::find(operands.begin(), operands.end(), None) - operands.begin());
}

} // namespace

// Lays out the instruction's operands in a fixed order: the tables first, then the register count
// of each operand, then the register arrays. Fails for opcodes without a result and, on generation
// 6, for those that only later generations have.
uint32_t CVorn4CSALUInstruction::SetUpOperands() {
    const SOperands operands = GetOperands(GetAluOpcode());
    const uint32_t sources = CountOperands(operands.sources);
    const uint32_t results = CountOperands(operands.destinations);
    const bool isGeneration6 = GetPlatformDescriptor().renderCoreGeneration == kGeneration6;
    if (!results || (isGeneration6 && IsFromGeneration7(GetAluOpcode())))
        return kInvalidRequest;
    // The thread has one pixel mask, which is read and written whole, whichever channels run.
    if (Is(EAluOpcode::AND_COMPOSED))
        SetFlags(kNoMask);

    // A select reads a flag to choose between its sources, so it needs the fixed source even when
    // it is not predicated.
    const bool isSelect = GetAluOperation(GetAluOpcode()).form == EAluForm::Select;
    const uint32_t temporaryCount = GetTemporaryRegisterCount();
    // Temporaries count as one more destination behind the results. Each source has an immediate
    // at its own index, whether it uses it or not, and further ones follow: ReplaceElement with
    // one source gets 1 + 1 = 2.
    const uint32_t result = AllocateOperandTables({.fixedSources = IsPredicated() || isSelect,
        .sources = sources,
        .destinations = results + (temporaryCount != 0),
        .immediates = sources + operands.immediates});
    if (!Succeeded(result))
        return result;

    // Value and TwoValues grow with the instruction, One and Two do not. With a register count of
    // 2, Value takes 2 registers and TwoValues 4, while Two stays at 2.
    const auto getCount = [&](ECount count) {
        switch (count) {
        case Value:
            return GetRegisterCount();
        case TwoValues:
            return 2 * GetRegisterCount();
        default:
            return count == Two ? 2u : 1u;
        }
    };
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, getCount(operands.sources[i]));
    for (uint32_t i = 0; i < results; ++i)
        SetDestinationRegisterCount(i, getCount(operands.destinations[i]));
    if (temporaryCount)
        SetDestinationRegisterCount(results, temporaryCount);
    // Comes last, once every source and destination has its register count.
    return AllocateRegisterArrays();
}

// Exchanges two sources together with their modifiers and keeps the result the same. For a select
// that takes a where p holds and b elsewhere, this means taking b where p does not hold and a
// elsewhere.
uint32_t CVorn4CSALUInstruction::SwapSources(uint32_t first, uint32_t second) {
    const uint32_t result = ExchangeModifiedSources(first, second);
    // Swapping a source with itself must end here: the inversion below would otherwise make a
    // select choose the wrong value.
    if (!Succeeded(result) || first == second)
        return result;
    // The predicate is inverted so that the select still chooses the same value.
    if (GetAluOperation(GetAluOpcode()).form == EAluForm::Select)
        SetPredicateInverse(!IsPredicateInverted());
    return kSuccess;
}

// Makes a form of the instruction that runs in all of at most eight channels, for a result that is
// the same in each. There are two ways to succeed: a narrow instruction is changed in place and
// `out` stays null, while a wider one is left alone and `out` gets a new instruction. Callers must
// tell the two apart by `out`.
uint32_t CVorn4CSALUInstruction::CreateUnmaskedSIMD8Copy(CVorn4CSALUInstruction*& out) {
    out = nullptr;
    const uint32_t flags = GetFlags() | kNoMask;
    if (GetSimdWidth() <= 8) {
        SetFlags(flags);
        passState.uniformMark = SPassState::kScalarForm;
        return kSuccess;
    }
    // The copy has no predicate and one result. A temporary counts as a destination too, so an
    // instruction that needs one is refused here.
    if (IsPredicated() || GetDestinationCount() != 1)
        return kInvalidRequest;
    const uint32_t result =
        Create(GetPool(), GetPlatformDescriptor(), GetAluOpcode(), 8, 1, false, out);
    if (!Succeeded(result))
        return result;
    // One register holds the eight channels, so only the first register of the old destination is
    // written.
    out->DestinationRegisters(0)[0] = DestinationRegisters(0)[0];
    out->SetDestinationSaturate(0, IsDestinationSaturated(0));
    if (IsMoveImmediate())
        out->SetImmediate(0, GetImmediate(0));
    for (uint32_t i = 0; i < GetSourceCount(); ++i) {
        const SReadSlot& source = Source(i);
        if (!source.count) {
            out->SetSourceImmediate(i, GetImmediate(i));
            continue;
        }
        // Every channel of the copy reads a single element. A source that was already scalar keeps
        // its element; of any other the first element stands for all, which holds only if its
        // channels agree.
        out->SetScalarSource(i, SourceRegisters(i)[0], source.isScalar ? source.subRegister : 0);
        out->SetSourceNegate(i, IsSourceNegated(i));
        out->SetSourceAbsolute(i, IsSourceAbsolute(i));
    }
    out->SetQuarter(GetQuarter());
    // The old flags are kept and kNoMask is added, so the copy also writes the channels that do
    // not run.
    out->SetFlags(flags);
    out->passState.uniformMark = SPassState::kScalarForm;
    return kSuccess;
}

// ---- What kind of instruction it is

bool CVorn4CSALUInstruction::IsCommutative() const {
    // Commutative here means that SwapSources may exchange the sources. That is why selects are
    // included: their predicate is inverted along with the swap.
    switch (GetAluOpcode()) {
    case AND:
    case OR:
    case XOR:
    case FADD:
    case FMUL:
    case IADD:
    case UADD:
    case SADD:
    case USADD:
    case BADD:
    case UBADD:
    case SMUL:
    case USMUL:
    case BMUL:
    case UBMUL:
    case IMUL:
    case UMUL:
    case FSEL:
    case ISEL:
    case USEL:
    case TGSM_OFFSET_IADD:
    case DADD:
    case DMUL:
    case DMIN:
    case DMAX:
        return true;
    default:
        // Relies on the order of the opcodes: whatever stands between FMAX and UBMIN in the
        // enumeration counts as commutative.
        return IsBetween(GetAluOpcode(), FMAX, UBMIN);
    }
}

bool CVorn4CSALUInstruction::IsExtendedMath() const {
    return GetAluOperation(GetAluOpcode()).native == EUOpcode::Math;
}

bool CVorn4CSALUInstruction::IsFusableAddOrMultiply() const {
    // The instruction must do nothing besides writing its result: no flag written, no old value to
    // keep and no part in a message payload.
    return (Is(FADD) || Is(FMUL)) && !ReadsUnwrittenChannel() && !GetFixedDestinationCount() &&
           !GetAddedSourceCount() && !passState.writesPayload && !passState.payloadLength;
}

// Names the forms whose code may overwrite the accumulator, so no value can be kept there across
// them.
bool CVorn4CSALUInstruction::ClobbersAccumulator() const {
    switch (GetAluOperation(GetAluOpcode()).form) {
    case EAluForm::WideProduct:
    case EAluForm::MultiplyAdd:
    case EAluForm::MixedMultiplyAdd:
    case EAluForm::DotProduct:
    case EAluForm::CarryArithmetic:
    case EAluForm::RecalculateScratch:
        return true;
    default:
        return false;
    }
}

// Only instructions whose sources are floats can take over a producer's negate or absolute, which
// is that of a float.
bool CVorn4CSALUInstruction::IsFoldTargetOpcode() const {
    switch (GetAluOpcode()) {
    case FMOV:
    case FFRC:
    case FRND_NE:
    case FRND_NI:
    case FRND_PI:
    case FRND_Z:
    case FADD:
    case FMUL:
    case FMAD:
    case FDP3:
    case FDP4:
    case FSEL:
    case FMAX:
    case FMIN:
    case FLERP:
    case DADD:
    case DMUL:
    case DMAD:
    case DMIN:
    case DMAX:
    case F32TO16:
    case F32TO16_NE:
    case F32TO16_NI:
    case F32TO16_PI:
    case FBARYCENTRICINTERPOLATE:
    case FBARYCENTRICINTERPOLATE2:
        return true;
    default:
        return false;
    }
}

// Leaves out moves of immediates and gradients, besides what the base class rules out.
bool CVorn4CSALUInstruction::IsPlainComputation() const {
    return CVorn4LIRInstruction::IsPlainComputation() && !IsMoveImmediate() &&
           !DependsOnNeighbours();
}

// A gradient is a difference between pixels, so a channel's result depends on its neighbours'
// values and not just on its own.
bool CVorn4CSALUInstruction::DependsOnNeighbours() const {
    const EAluForm form = GetAluOperation(GetAluOpcode()).form;
    return form == EAluForm::Gradient || form == EAluForm::VerticalGradient;
}

// For these forms the destination must not share registers with a source. The base class decides
// for the rest.
bool CVorn4CSALUInstruction::HasSourceDestinationConflict() const {
    switch (GetAluOperation(GetAluOpcode()).form) {
    case EAluForm::Gradient:
    case EAluForm::VerticalGradient:
    case EAluForm::MaskConjunction:
    case EAluForm::Interpolation:
        return true;
    default:
        return CVorn4LIRInstruction::HasSourceDestinationConflict();
    }
}

// ---- Which results are known to be multiples of a number

void CVorn4CSALUInstruction::UpdateNonMultipleSet(
    uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const {
    // The set holds registers that may not be multiples of the divisor. This method only adds to
    // it, and `changed` tells the caller that another pass over the instructions may find more.
    const auto isMultiple = [&](uint32_t source) {
        return IsSourceKnownMultiple(source, divisor, nonMultiples);
    };
    // Where the predicate fails the old value stays, and saturation ends at an odd number: such
    // results need not be multiples.
    bool mayDiffer = false;
    // The old values that a destination keeps are the last sources. With 3 sources, 1 of them
    // added, only source 2 is checked here.
    for (uint32_t i = GetSourceCount() - GetAddedSourceCount(); i < GetSourceCount(); ++i)
        mayDiffer |= !isMultiple(i);
    for (uint32_t i = 0; i < GetDestinationCount(); ++i)
        mayDiffer |= IsDestinationSaturated(i);
    if (mayDiffer)
        return CVorn4LIRInstruction::UpdateNonMultipleSet(divisor, nonMultiples, changed);

    bool keepsMultiples = false;
    switch (GetAluOpcode()) {
    case MOV_I:
    case IMOV:
        keepsMultiples = isMultiple(0);
        break;
    case OR:
        // Works for powers of two only, where a multiple has zeros in its low bits and OR keeps
        // them. With divisor 3 it would fail: 3 | 6 is 7.
        keepsMultiples = std::has_single_bit(divisor) && isMultiple(0) && isMultiple(1);
        break;
    case IADD:
    case UADD:
    case ISEL:
    case USEL:
        // Both sources must be multiples: a sum needs both, as in 8 + 12 = 20 for divisor 4, and a
        // select may pass on either.
        keepsMultiples = isMultiple(0) && isMultiple(1);
        break;
    case TGSM_OFFSET_IADD:
        // A source that is a single element tells where the dispatch has put group memory, and that
        // place is aligned.
        keepsMultiples =
            (Source(0).isScalar || isMultiple(0)) && (Source(1).isScalar || isMultiple(1));
        break;
    case IMUL:
    case UMUL:
        // Nothing is known of the high half of a product.
        AddDestinationRegistersToSet(0, nonMultiples, changed);
        // One factor that is a multiple is enough for the low half, which is destination 1: 4 * 3
        // = 12 for divisor 4.
        if (!isMultiple(0) && !isMultiple(1))
            AddDestinationRegistersToSet(1, nonMultiples, changed);
        // Both destinations are dealt with, while the code after the switch looks at destination 0
        // only.
        return;
    case IMAD:
    case UMAD:
        // One factor is enough for the product, but the addend must be a multiple as well: 8 * 3 +
        // 4 = 28 for divisor 4.
        keepsMultiples = (isMultiple(0) || isMultiple(1)) && isMultiple(2);
        break;
    case SHL:
    case ISHL:
        // Shifting left keeps a multiple a multiple. Any other value becomes one if enough zeros
        // come in from below: divisor 16 needs a shift of at least 4. Only the low five bits of
        // the amount count, so 36 shifts by 4 and is enough, while 32 shifts by 0 and is not.
        keepsMultiples = isMultiple(0) || (IsImmediate(1) && std::has_single_bit(divisor) &&
                                              (GetImmediate(1) & 31) >=
                                                  static_cast<uint32_t>(std::countr_zero(divisor)));
        break;
    default:
        return CVorn4LIRInstruction::UpdateNonMultipleSet(divisor, nonMultiples, changed);
    }
    if (!keepsMultiples)
        AddDestinationRegistersToSet(0, nonMultiples, changed);
}

// Adds the source modifiers and the conditional modifier to the key, since instructions that
// differ in these do not compute the same. The header passed in must be the start of an
// SVorn6CSALUValueNumberingHashKey, because the cast does not check it.
uint32_t CVorn4CSALUInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    auto& key = static_cast<SVorn6CSALUValueNumberingHashKey&>(header);
    DescribeModifiers(key);
    key.conditionalModifier = conditionalModifier_;
    return FillSourceKey(*this, key);
}

} // namespace Dovr3D
