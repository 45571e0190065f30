// What an arithmetic instruction becomes when some of its sources are constant.

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <utility>

#include "dovr3d/compiler/lir/alu_folding.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/exact_float.h"
#include "dovr3d/compiler/lir/typed_value.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

// Folds one instruction. The constructor looks up which sources are constant, and Fold first tries
// to compute the whole result, then applies the rules for the operation's form. Where no rule
// fits, the instruction stays as it is and the answer is still kSuccess.
class CChannelFolding : public CAluFolding<CVorn4CSALUInstruction, SAluOperation> {
public:
    CChannelFolding(CVorn4CSALUInstruction& instruction, CVorn4SSAMappingTable& table,
        const CVorn4RegImmedMap& known);

    // Changes the instruction or makes the one that replaces it.
    uint32_t Fold();

private:
    // Sizes both constants_ and the array in EvaluateConstants, which refuses instructions with
    // more sources than this.
    static constexpr uint32_t kMostConstants = 4;
    static constexpr uint32_t kMinusOne = kOne | kSign;

    // A source of a replacement: a source of the instruction, perhaps with its sign flipped, or a
    // constant.
    struct SOperand {
        // Index of a source in the instruction being folded, not in its replacement. CopyOperand
        // ignores it when a constant is given.
        uint32_t source = 0;
        bool isFlipped = false;
        std::optional<uint32_t> constant = {};
    };
    static SOperand Constant(uint32_t value) { return {.constant = value}; }

    // Leaves the sign bit out, so that −0 counts as zero too.
    static constexpr bool IsFloatZero(uint32_t bits) { return (bits & ~kSign) == 0; }

    // Answers nothing unless all sources are constant.
    std::optional<uint32_t> EvaluateConstants() const;
    uint32_t FoldTwoSources();
    uint32_t FoldShift();
    uint32_t FoldFloatMultiplyAdd();
    uint32_t FoldIntegerMultiplyAdd();
    bool CancelsOut() const;

    // Tells whether the operand's value reaches the result unchanged. A flip cancels a negation
    // already there: −x times −1 is plain x, while x times −1 is not plain.
    bool IsPlain(const SOperand& operand) const {
        return instruction_.IsSourceNegated(operand.source) == operand.isFlipped &&
               !instruction_.IsSourceAbsolute(operand.source) &&
               !instruction_.IsDestinationSaturated(0);
    }
    bool CanMove(const SOperand& operand) const;
    uint32_t MakeMove(const SOperand& operand);
    uint32_t MakeInstruction(EAluOpcode opcode, const SOperand& first, const SOperand& second);
    uint32_t CopyOperand(CVorn4CSALUInstruction& to, uint32_t source, const SOperand& operand);

    // An empty entry means that the source's value is not known, which differs from a known 0.
    std::array<std::optional<uint32_t>, kMostConstants> constants_;
};

CChannelFolding::CChannelFolding(CVorn4CSALUInstruction& instruction, CVorn4SSAMappingTable& table,
    const CVorn4RegImmedMap& known)
    : CAluFolding(instruction, GetAluOperation(instruction.GetAluOpcode()), table) {
    const uint32_t count = std::min(instruction.GetSourceCount(), kMostConstants);
    for (uint32_t i = 0; i < count; ++i)
        constants_[i] = instruction.GetConstant(i, operation_.type, known);
}

uint32_t CChannelFolding::Fold() {
    // An instruction that keeps old values in some channels has no constant result.
    if (instruction_.GetAddedSourceCount())
        return kSuccess;
    // The evaluation yields a single value, which cannot stand for both halves of a wide product.
    // While the high half in destination 0 has readers the product is therefore not evaluated;
    // with a use count of 0 it may be lost.
    const bool needsHighHalf = destination_ && instruction_.Destination(0).count &&
                               table_.GetUseCount(instruction_.DestinationRegisters(0)[0]);
    if (const auto value = needsHighHalf ? std::nullopt : EvaluateConstants())
        return ReplaceByImmediate(MOV_I, *value);

    switch (operation_.form) {
    case EAluForm::OneSource:
        // A constant that gets this far could not be evaluated, so it is at least put into the
        // instruction as an immediate.
        if (instruction_.Is(FRND_NE) && constants_[0])
            return instruction_.ReplaceSourceByImmediate(0, *constants_[0], table_);
        return kSuccess;
    case EAluForm::TwoSources:
    case EAluForm::Select:
    case EAluForm::WideProduct:
        return FoldTwoSources();
    case EAluForm::ThreeSources:
        return instruction_.Is(FMAD) ? FoldFloatMultiplyAdd() : kSuccess;
    case EAluForm::MultiplyAdd:
        return IsNarrow(operation_.type) ? kSuccess : FoldIntegerMultiplyAdd();
    case EAluForm::BitFieldInsert: {
        constexpr uint32_t kOffset = 1;
        if (constants_[kOffset])
            return instruction_.ReplaceSourceByImmediate(kOffset, *constants_[kOffset], table_);
        return kSuccess;
    }
    default:
        return kSuccess;
    }
}

std::optional<uint32_t> CChannelFolding::EvaluateConstants() const {
    const uint32_t count = instruction_.GetSourceCount();
    std::array<uint32_t, kMostConstants> values;
    // Without sources there is nothing to evaluate, and more than kMostConstants would not fit
    // into the array.
    if (!count || count > kMostConstants)
        return std::nullopt;
    for (uint32_t i = 0; i < count; ++i) {
        if (!constants_[i])
            return std::nullopt;
        values[i] = *constants_[i];
    }
    // The divisor is source 0 of the instruction, but the second operand of the evaluation.
    if (operation_.IsDivision())
        std::swap(values[0], values[1]);
    return Evaluate(std::span(values).first(count));
}

// ---- Two sources, of which one is constant

// Whether the instruction adds x and −x.
bool CChannelFolding::CancelsOut() const {
    const SReadSlot& first = instruction_.Source(0);
    const SReadSlot& second = instruction_.Source(1);
    const auto firstRegisters = instruction_.RegistersOf(first);
    const auto secondRegisters = instruction_.RegistersOf(second);
    // Two sources without registers would compare as equal, hence the check of first.count.
    // Exactly one side must be negated and the absolute modifiers must agree: |x| + −|x| cancels
    // out, but |x| + −x does not for a negative x.
    return instruction_.Is(FADD) && !instruction_.IsPredicated() && first.count &&
           std::equal(firstRegisters.begin(), firstRegisters.end(), secondRegisters.begin(),
               secondRegisters.end()) &&
           first.isScalar == second.isScalar && first.subRegister == second.subRegister &&
           instruction_.IsSourceAbsolute(0) == instruction_.IsSourceAbsolute(1) &&
           instruction_.IsSourceNegated(0) != instruction_.IsSourceNegated(1);
}

uint32_t CChannelFolding::FoldShift() {
    // Zero stays zero even when the shift amount is unknown. An empty constant does not compare
    // equal to 0, so it needs no check of its own.
    if (constants_[0] == 0u)
        return ReplaceByImmediate(MOV_I, 0);
    // A constant source 0 alone is of no use here, since the sources of a shift cannot change
    // places.
    if (!constants_[1])
        return kSuccess;
    // If the move is not allowed, the code goes on and keeps the shift with an immediate amount of
    // 0.
    if (*constants_[1] == 0 && CanMove({.source = 0}))
        return MakeMove({.source = 0});
    return instruction_.ReplaceSourceByImmediate(1, *constants_[1], table_);
}

uint32_t CChannelFolding::FoldTwoSources() {
    // Past this test at least one source is constant, which the lines below rely on when they read
    // its value.
    if (!constants_[0] && !constants_[1])
        return CancelsOut() ? ReplaceByImmediate(MOV_I, 0) : kSuccess;

    // Both may be constant if the evaluation gave no answer. Source 1 is then the one treated as
    // the constant.
    const uint32_t constant = constants_[1] ? 1 : 0;
    const uint32_t other = 1 - constant;
    const uint32_t value = *constants_[constant];
    switch (instruction_.GetAluOpcode()) {
    case SHL:
    case SHR:
    case ASR:
    case ISHL:
    case ISHR:
        return FoldShift();
    case FADD:
        if (IsFloatZero(value))
            return MakeMove({.source = other});
        break;
    case FMUL:
        if (IsFloatZero(value))
            return ReplaceByImmediate(MOV_I, 0);
        // The sign of the factor passes to the other source: x × −1 becomes a move of −x.
        if (value == kOne || value == kMinusOne)
            return MakeMove({.source = other, .isFlipped = value == kMinusOne});
        break;
    case IADD:
    case UADD:
    case SADD:
    case USADD:
    case TGSM_OFFSET_IADD:
        // Adding 0 to a saturated unsigned source, for instance, fails CanMove. It remains an
        // addition and only gets its 0 as an immediate.
        if (value == 0 && CanMove({.source = other}))
            return MakeMove({.source = other});
        break;
    // For these no value gets special treatment; the constant merely becomes an immediate. An
    // opcode that is not listed in this switch is left alone.
    case AND:
    case OR:
    case XOR:
    case SMUL:
    case USMUL:
    case IMUL:
    case UMUL:
    case FMAX:
    case IMAX:
    case UMAX:
    case FMIN:
    case IMIN:
    case UMIN:
    case FSEL:
    case ISEL:
    case USEL:
        break;
    default:
        return kSuccess;
    }
    return MakeSourceImmediate(constant, value);
}

// ---- a × b + c

uint32_t CChannelFolding::FoldFloatMultiplyAdd() {
    constexpr uint32_t kAddend = 2;
    const std::optional<uint32_t> addend = constants_[kAddend];
    // The product is worked out now, which leaves one addition: 2 × 3 + c becomes c + 6. If either
    // factor is zero, not even that is needed and c is moved.
    if (constants_[0] && constants_[1]) {
        const uint32_t product = MultiplyHardwareExact(*constants_[0], *constants_[1]);
        if (IsFloatZero(*constants_[0]) || IsFloatZero(*constants_[1]))
            return MakeMove({.source = kAddend});
        return MakeInstruction(FADD, {.source = kAddend}, Constant(product));
    }
    const bool isAddendZero = addend && IsFloatZero(*addend);
    if (!constants_[0] && !constants_[1]) {
        // a × b + 0 is a plain product. With an addend that is unknown or not zero there is
        // nothing to gain.
        return isAddendZero ? MakeInstruction(FMUL, {.source = 0}, {.source = 1}) : kSuccess;
    }

    const uint32_t constant = constants_[0] ? 0 : 1;
    const uint32_t factor = *constants_[constant];
    // Only a factor of −1 is absorbed into the sign of the other source. Any other factor keeps
    // its own sign, so flipping here as well would negate twice.
    const SOperand other = {.source = 1 - constant, .isFlipped = factor == kMinusOne};
    // Only the addend is left of x × 0 + c. A known addend is written as an immediate, so
    // saturation has to be applied to the value beforehand: 1.5 becomes 1 if the destination
    // saturates.
    if (IsFloatZero(factor))
        return addend ? ReplaceByImmediate(MOV_I, Saturate(*addend))
                      : MakeMove({.source = kAddend});
    if (factor == kOne || factor == kMinusOne) {
        if (isAddendZero)
            return MakeMove(other);
        // x × −1 + c becomes −x + c, with c as a constant if it is known and as source 2
        // otherwise.
        return MakeInstruction(
            FADD, other, addend ? Constant(*addend) : SOperand{.source = kAddend});
    }
    // A factor such as 3 with an addend other than zero leaves the multiply-add unchanged; its
    // constants are not made immediates here.
    return isAddendZero ? MakeInstruction(FMUL, other, Constant(factor)) : kSuccess;
}

uint32_t CChannelFolding::FoldIntegerMultiplyAdd() {
    constexpr uint32_t kAddend = 2;
    if (constants_[0] && constants_[1]) {
        // The unsigned product wraps to its low 32 bits, which are the same for signed and
        // unsigned factors. So 0x10000 × 0x10000 gives 0, and one multiplication serves both
        // opcodes.
        return MakeInstruction(instruction_.Is(IMAD) ? IADD : UADD, {.source = kAddend},
            Constant(*constants_[0] * *constants_[1]));
    }
    uint32_t result = kSuccess;
    // This does not end the folding: a constant addend and a constant factor are both handled in
    // the same call, unless the first step fails.
    if (constants_[kAddend])
        result = instruction_.ReplaceSourceByImmediate(kAddend, *constants_[kAddend], table_);
    if (!Succeeded(result) || (!constants_[0] && !constants_[1]))
        return result;
    // At most one factor is constant here, as the case of two has returned above.
    const uint32_t factor = constants_[0] ? 0 : 1;
    return MakeSourceImmediate(factor, *constants_[factor]);
}

// ---- Replacements

uint32_t CChannelFolding::CopyOperand(
    CVorn4CSALUInstruction& to, uint32_t source, const SOperand& operand) {
    if (!operand.constant && !instruction_.IsImmediate(operand.source))
        return CopySource(to, source, operand.source, operand.isFlipped);
    to.SetSourceImmediate(
        source, operand.constant ? *operand.constant : instruction_.GetImmediate(operand.source));
    return kSuccess;
}

uint32_t CChannelFolding::MakeInstruction(
    EAluOpcode opcode, const SOperand& first, const SOperand& second) {
    // A move has one source, so the second operand is ignored for it; MakeMove passes an empty
    // one. If copying the first operand fails, the second is not tried.
    return Replace(opcode, [&](CVorn4CSALUInstruction& made) {
        const uint32_t result = CopyOperand(made, 0, first);
        return Succeeded(result) && made.GetSourceCount() > 1 ? CopyOperand(made, 1, second)
                                                              : result;
    });
}

// Integer moves are signed: they would saturate or negate an unsigned value wrongly.
bool CChannelFolding::CanMove(const SOperand& operand) const {
    return operation_.type == EUType::F || IsSignedInteger(operation_.type) || IsPlain(operand);
}

// Integer callers must have asked CanMove first, because the opcode chosen here is a signed one
// even for unsigned types.
uint32_t CChannelFolding::MakeMove(const SOperand& operand) {
    // A modifier, a predicate or a scalar source, which has one value for all channels, calls for
    // a real move. Only what remains is a mere copy: x + 0 is one, −x + 0 needs an FMOV.
    if (!IsPlain(operand) || instruction_.IsPredicated() ||
        instruction_.Source(operand.source).isScalar) {
        const EAluOpcode opcode = operation_.type == EUType::F ? FMOV
                                  : IsNarrow(operation_.type)  ? SMOV
                                                               : IMOV;
        return MakeInstruction(opcode, operand, {});
    }
    return ReplaceByCopy(operand.source);
}

// Notes the constants that readers of the move's registers may take instead.
uint32_t RecordImmediate(const CVorn4CSALUInstruction& move, CVorn4RegImmedMap& known) {
    // A predicated move may leave some channels unwritten, so its registers cannot be said to hold
    // the constant.
    if (move.IsPredicated() || !move.IsImmediate(0))
        return kSuccess;
    const uint32_t value = move.GetImmediate(0);
    uint32_t result = kSuccess;
    // Each register of the destination gets an entry, with the value as the move writes it: a
    // saturated 2.0 is noted as 1.0. After a failed insertion the others are skipped.
    for (uint32_t reg : move.DestinationRegisters(0)) {
        if (Succeeded(result))
            result =
                known.Insert(reg, move.IsDestinationSaturated(0) ? SaturateFloat(value) : value);
    }
    return result;
}

} // namespace

// RecordImmediate fills the map of known constants that CChannelFolding reads in its constructor.
// A constant therefore helps only those instructions that are simplified after the move that sets
// it.
uint32_t CVorn4CSALUInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    return FoldConstants<CChannelFolding>(*this, replacement, table, known, RecordImmediate);
}

} // namespace Dovr3D
