// What an instruction on vectors becomes when some of its operands are constant.

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>
#include <span>

#include "dovr3d/compiler/lir/alu_folding.h"
#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_constant.h"
#include "dovr3d/compiler/lir/exact_float.h"

namespace Dovr3D {

using enum EParallelOpcode;

namespace {

// Folds a single instruction and is then done with. Returning kSuccess without a replacement means
// that the instruction stays, perhaps with a source turned into an immediate; it is no error.
class CVectorFolding : public CAluFolding<CVorn4CPALUInstruction, SParallelOperation> {
public:
    CVectorFolding(CVorn4CPALUInstruction& instruction, CVorn4SSAMappingTable& table,
        const CVorn4RegImmedMap& known);

    // Changes the instruction or makes the one that replaces it.
    uint32_t Fold();

private:
    static constexpr uint32_t kMostOperands = 4;
    // The operands of a × b + c, in this order.
    enum { kFactor0, kFactor1, kAddend };

    // An operand of a replacement: one of the instruction, perhaps with its sign flipped.
    struct SOperand {
        // Counts operands in the order of the operation, not source slots. GetIndex turns it into
        // the index of a source or immediate.
        uint32_t operand = 0;
        bool isFlipped = false;
    };

    // Compares bits without the sign, so 0x80000000 counts as zero as well. A missing value, which
    // is also what a constant with differing components gives as its uniform value, is never zero.
    static constexpr bool IsZero(std::optional<uint32_t> value) {
        return value && (*value & ~kSign) == 0;
    }
    // True for −1 too: callers have to look at IsNegative, or compare with kOne, where the sign
    // matters.
    static constexpr bool IsOne(std::optional<uint32_t> value) {
        return value && (*value & ~kSign) == kOne;
    }
    static constexpr bool IsNegative(std::optional<uint32_t> value) {
        return value && *value & kSign;
    }

    uint32_t FoldTwoSources();
    uint32_t FoldConstantSource(uint32_t constant);
    uint32_t FoldMultiplyAdd();
    uint32_t FoldConstantFactor(uint32_t factor);
    uint32_t FoldInterpolation();
    std::optional<CVectorConstant> Evaluate() const;
    std::optional<uint32_t> EvaluateComponent(uint32_t component) const;

    uint32_t MakeImmediateMove(const CVectorConstant& value);
    uint32_t MakeMove(const SOperand& operand);
    uint32_t MakeInstruction(
        EParallelOpcode opcode, const SOperand& first, const SOperand* second = nullptr);
    // Makes an instruction with a constant as second operand: with `opcode` when all components
    // have the same value, with `packedOpcode` when the constant can be packed into an immediate.
    uint32_t MakeInstruction(EParallelOpcode opcode, EParallelOpcode packedOpcode,
        const SOperand& first, const CVectorConstant& second);

    // The components that the result needs. Constants are gathered for these alone.
    const uint32_t mask_;
    // In the order of the operands; empty where the value is not known.
    std::array<std::optional<CVectorConstant>, kMostOperands> constants_;
};

CVectorFolding::CVectorFolding(CVorn4CPALUInstruction& instruction, CVorn4SSAMappingTable& table,
    const CVorn4RegImmedMap& known)
    : CAluFolding(instruction, GetParallelOperation(instruction.GetParallelOpcode()), table),
      mask_(instruction.Destination(destination_).GetEffectiveMask()) {
    // A source is constant only if `known` has its values. An immediate always is: a packed one is
    // spread over its components, another one gives the same value to each.
    for (uint32_t i = 0; i < operation_.operandCount; ++i) {
        const uint32_t index = operation_.GetIndex(i);
        constants_[i] =
            !operation_.IsImmediate(i)
                ? CVectorConstant::FromSource(instruction, index, operation_.type, mask_, known)
            : operation_.isPacked ? CVectorConstant::Unpack(instruction.GetImmediate(index), mask_)
                                  : CVectorConstant(mask_, instruction.GetImmediate(index));
    }
}

uint32_t CVectorFolding::Fold() {
    // Folding yields a single value, so a wide product is left alone as long as anything reads its
    // high half in destination 0.
    const bool needsHighHalf = operation_.form == EAluForm::WideProduct &&
                               table_.GetUseCount(instruction_.DestinationRegisters(0)[0]);
    if (!mask_ || needsHighHalf)
        return kSuccess;
    const auto end = constants_.begin() + operation_.operandCount;
    const bool areAllConstant = std::all_of(
        constants_.begin(), end, [](const auto& constant) { return constant.has_value(); });
    // Without a value for all components the code goes on to the partial folds below. With one, it
    // returns even if MakeImmediateMove finds no way to encode the value.
    if (areAllConstant) {
        if (const auto value = Evaluate())
            return MakeImmediateMove(*value);
    }

    switch (operation_.form) {
    case EAluForm::TwoSources:
    case EAluForm::WideProduct:
    case EAluForm::Select:
        return FoldTwoSources();
    case EAluForm::ThreeSources:
    case EAluForm::MultiplyAdd:
        if (instruction_.Is(FLERP))
            return FoldInterpolation();
        return operation_.type == EUType::F ? FoldMultiplyAdd() : kSuccess;
    case EAluForm::BitFieldInsert: {
        constexpr uint32_t kOffset = 1;
        // Only the offset can become an immediate here, and it must be the same for all
        // components, as one immediate serves them all.
        const auto offset = constants_[kOffset] ? constants_[kOffset]->GetUniform() : std::nullopt;
        return offset ? instruction_.ReplaceSourceByImmediate(kOffset, *offset, table_) : kSuccess;
    }
    default:
        return kSuccess;
    }
}

// ---- All operands are constant

std::optional<CVectorConstant> CVectorFolding::Evaluate() const {
    // One component without a value spoils the whole vector, because the replacement has to write
    // all of them. The zero stored in its place is then thrown away.
    CVectorConstant result(mask_);
    bool isComplete = true;
    result.ForEachComponent([&](uint32_t component) {
        const std::optional<uint32_t> value = EvaluateComponent(component);
        isComplete &= value.has_value();
        result[component] = value.value_or(0);
    });
    return isComplete ? std::optional(result) : std::nullopt;
}

// Handles inverse trigonometry and float multiply-adds itself and leaves the rest, integer
// multiply-adds included, to the base. Operands are read as raw bits.
std::optional<uint32_t> CVectorFolding::EvaluateComponent(uint32_t component) const {
    std::array<uint32_t, kMostOperands> values{};
    for (uint32_t i = 0; i < operation_.operandCount; ++i)
        values[i] = (*constants_[i])[component];

    const auto number = std::bit_cast<float>(values[0]);
    const bool isFloat = operation_.type == EUType::F;
    switch (operation_.form) {
    case EAluForm::InverseTrigonometry:
        if (instruction_.Is(FATAN))
            return Saturate(std::bit_cast<uint32_t>(std::atan(number)));
        // Written as a negated comparison so that NaN is refused along with values beyond ±1.
        if (!(std::fabs(number) <= 1))
            return std::nullopt;
        return Saturate(std::bit_cast<uint32_t>(std::acos(number)));
    case EAluForm::ThreeSources:
    case EAluForm::MultiplyAdd: {
        if (!isFloat)
            break;
        // Product and sum are rounded separately.
        const uint32_t product = MultiplyHardwareExact(values[kFactor0], values[kFactor1]);
        if (!instruction_.Is(FLERP))
            return Saturate(AddHardwareExact(product, values[kAddend]));
        // Flipping the sign of a gives 1 − a. With a = 0.25, b = 8 and c = 4 the product is 2, the
        // rest 0.75, and the result 2 + 3 = 5.
        const uint32_t rest = AddHardwareExact(kOne, values[0] ^ kSign);
        return Saturate(AddHardwareExact(product, MultiplyHardwareExact(rest, values[2])));
    }
    default:
        break;
    }
    return CAluFolding::Evaluate(std::span(values).first(operation_.operandCount));
}

// ---- Two sources, of which one is constant

uint32_t CVectorFolding::FoldTwoSources() {
    // Instructions that have their immediate already, or cannot have one, stay as they are.
    if (operation_.immediateOperands || operation_.native == EUOpcode::Math ||
        instruction_.IsDotProduct())
        return kSuccess;
    // The second source is tried first, because it can become an immediate without an exchange;
    // the first can do so only in commutative instructions.
    if (constants_[1])
        return FoldConstantSource(1);
    return constants_[0] ? FoldConstantSource(0) : kSuccess;
}

// Looks for a neutral or absorbing constant first, then for a packed immediate where the
// components differ, and at last for a plain immediate.
uint32_t CVectorFolding::FoldConstantSource(uint32_t constant) {
    const uint32_t other = 1 - constant;
    const CVectorConstant& value = *constants_[constant];
    const std::optional<uint32_t> uniform = value.GetUniform();
    switch (instruction_.GetParallelOpcode()) {
    case FADD:
        if (IsZero(uniform))
            return MakeMove({other});
        if (!uniform)
            return MakeInstruction(FADD_I, VFADD_I, {other}, value);
        break;
    case FMUL:
        if (IsZero(uniform))
            return MakeImmediateMove(CVectorConstant(mask_));
        // x × −1 becomes a move with the sign flipped.
        if (IsOne(uniform))
            return MakeMove({other, IsNegative(uniform)});
        if (!uniform)
            return MakeInstruction(FMUL_I, VFMUL_I, {other}, value);
        break;
    // A constant in source 0 leaves source 1 as the first operand of the new select;
    // MakeInstruction inverts the predicate for that.
    case FSEL:
        if (!uniform)
            return MakeInstruction(FSEL_I, VFSEL_I, {other}, value);
        break;
    case ASR:
    case SHL:
    case SHR:
    case ISHL:
    case ISHR:
        // Zero shifted by any amount is zero, and a value shifted by zero is the value itself.
        if (uniform == 0u)
            return constant == 0 ? MakeImmediateMove(value) : MakeMove({other});
        break;
    default:
        break;
    }
    // A shift with a constant first source, such as 1 << x, stays as it is, since its sources
    // cannot change places.
    return uniform && (constant == 1 || instruction_.IsCommutative())
               ? MakeSourceImmediate(constant, *uniform)
               : kSuccess;
}

// ---- a × b + c

uint32_t CVectorFolding::FoldMultiplyAdd() {
    const auto& addend = constants_[kAddend];
    // The addend is unknown here, as three constants have been evaluated before. Factors 2 and 3
    // turn the instruction into c + 6.
    if (constants_[kFactor0] && constants_[kFactor1]) {
        if (IsZero(constants_[kFactor0]->GetUniform()) ||
            IsZero(constants_[kFactor1]->GetUniform()))
            return MakeMove({kAddend});
        CVectorConstant product(mask_);
        product.ForEachComponent([&](uint32_t component) {
            product[component] = MultiplyHardwareExact(
                (*constants_[kFactor0])[component], (*constants_[kFactor1])[component]);
        });
        return MakeInstruction(FADD_I, VFADD_I, {kAddend}, product);
    }
    if (constants_[kFactor0] || constants_[kFactor1])
        return FoldConstantFactor(constants_[kFactor0] ? kFactor0 : kFactor1);
    // With no constant factor, only an addend of zero helps: a × b + 0 is a plain product.
    constexpr SOperand kSecond = {kFactor1};
    return addend && IsZero(addend->GetUniform()) ? MakeInstruction(FMUL, {kFactor0}, &kSecond)
                                                  : kSuccess;
}

// One factor is constant and the other is not; the addend may be either.
uint32_t CVectorFolding::FoldConstantFactor(uint32_t factor) {
    const auto& addend = constants_[kAddend];
    const std::optional<uint32_t> uniform = constants_[factor]->GetUniform();
    const bool isAddendZero = addend && IsZero(addend->GetUniform());
    // The sign is flipped only for a factor of −1, where the multiplication disappears: −1 × b + c
    // becomes −b + c. Any other negative factor keeps its sign in the immediate.
    const SOperand other = {1 - factor, IsOne(uniform) && IsNegative(uniform)};
    if (IsZero(uniform)) {
        if (!addend)
            return MakeMove({kAddend});
        // The replacement is a move of an immediate, so a saturation of the result has to be
        // applied to the value now: an addend of 1.5 becomes 1 if the instruction saturates.
        CVectorConstant result = *addend;
        result.ForEachComponent(
            [&](uint32_t component) { result[component] = Saturate(result[component]); });
        return MakeImmediateMove(result);
    }
    if (IsOne(uniform)) {
        constexpr SOperand kSecond = {kAddend};
        if (isAddendZero)
            return MakeMove(other);
        return addend ? MakeInstruction(FADD_I, VFADD_I, other, *addend)
                      : MakeInstruction(FADD, other, &kSecond);
    }
    // With a nonzero or unknown addend nothing is gained by folding, so the instruction stays.
    return isAddendZero ? MakeInstruction(FMUL_I, VFMUL_I, other, *constants_[factor]) : kSuccess;
}

// a × b + (1 − a) × c
uint32_t CVectorFolding::FoldInterpolation() {
    // The weight must be the same in all components, because the replacement is a move of one
    // operand. Weight 0 leaves c, weight 1 leaves b; −1 is excluded by the exact comparison.
    const auto weight = constants_[0] ? constants_[0]->GetUniform() : std::nullopt;
    if (IsZero(weight))
        return MakeMove({2});
    return weight == kOne ? MakeMove({1}) : kSuccess;
}

// ---- Replacements

uint32_t CVectorFolding::MakeImmediateMove(const CVectorConstant& value) {
    if (const std::optional<uint32_t> uniform = value.GetUniform())
        return ReplaceByImmediate(MOV_I, *uniform);
    // Components that differ need the packed form. If the value does not fit it, the instruction
    // stays.
    const std::optional<uint32_t> packed = value.Pack();
    return packed ? ReplaceByImmediate(VFMOV_I, *packed) : kSuccess;
}

uint32_t CVectorFolding::MakeInstruction(
    EParallelOpcode opcode, const SOperand& first, const SOperand* second) {
    // Copies the operands with their modifiers into the sources of the new instruction. A failure
    // in the first copy skips the second.
    return Replace(opcode, [&](CVorn4CPALUInstruction& made) {
        const auto copy = [&](uint32_t source, const SOperand& from) {
            return CopySource(made, source, operation_.GetIndex(from.operand), from.isFlipped);
        };
        const uint32_t result = copy(0, first);
        return Succeeded(result) && second ? copy(1, *second) : result;
    });
}

uint32_t CVectorFolding::MakeInstruction(EParallelOpcode opcode, EParallelOpcode packedOpcode,
    const SOperand& first, const CVectorConstant& second) {
    // Checked before anything is made: a constant that is neither uniform nor packable must not
    // leave a half-finished replacement behind.
    const std::optional<uint32_t> uniform = second.GetUniform();
    const std::optional<uint32_t> immediate = uniform ? uniform : second.Pack();
    if (!immediate)
        return kSuccess;
    const uint32_t result = MakeInstruction(uniform ? opcode : packedOpcode, first);
    // Without a replacement there is nothing to take the immediate, and the result already tells
    // why.
    if (!replacement_)
        return result;
    replacement_->SetImmediate(0, *immediate);
    // The select's second source has become its first, so the predicate is inverted.
    if (operation_.form == EAluForm::Select && first.operand == 1)
        replacement_->SetPredicateInverse(!replacement_->IsPredicateInverted());
    return result;
}

uint32_t CVectorFolding::MakeMove(const SOperand& operand) {
    const uint32_t from = operation_.GetIndex(operand.operand);
    const SReadSlot& source = instruction_.Source(from);
    // A negated source whose sign is to be flipped is plain again: −x × −1 is x. An absolute value
    // or a saturation always needs a real move.
    const bool isPlain = instruction_.IsSourceNegated(from) == operand.isFlipped &&
                         !instruction_.IsSourceAbsolute(from) &&
                         !instruction_.IsDestinationSaturated(destination_);
    // A copy stands for the whole register, so a predicate, a partial mask or a swizzle that
    // rearranges components calls for a move as well.
    const bool isWhole = !instruction_.IsPredicated() && mask_ == kAllChannels &&
                         !source.isScalar && !source.isReplicatedVector &&
                         source.swizzle == kIdentitySwizzle;
    if (!isPlain || !isWhole) {
        // Integer moves are signed: they would saturate or negate an unsigned value wrongly.
        if (!isPlain && operation_.type == EUType::UD)
            return kSuccess;
        return MakeInstruction(operation_.type == EUType::F ? FMOV : IMOV, operand);
    }
    // Nothing changes on the way, so readers of the result can use the source itself.
    return ReplaceByCopy(from);
}

// Notes the constants that readers of the move's register may take instead.
uint32_t RecordImmediate(const CVorn4CPALUInstruction& move, CVorn4RegImmedMap& known) {
    // The register then does not surely hold the immediate: a predicated move leaves some channels
    // as they were, and a saturated one may write another value.
    if (move.IsPredicated() || move.IsDestinationSaturated(0))
        return kSuccess;
    const uint32_t mask = move.Destination(0).GetEffectiveMask();
    const CVectorConstant value = move.Is(VFMOV_I)
                                      ? CVectorConstant::Unpack(move.GetImmediate(0), mask)
                                      : CVectorConstant(mask, move.GetImmediate(0));
    uint32_t result = kSuccess;
    // Constants are kept for each component, so a move that writes only x says nothing about y.
    // After a failure the remaining components are skipped.
    value.ForEachComponent([&](uint32_t component) {
        if (Succeeded(result))
            result =
                known.InsertComponent(move.DestinationRegisters(0)[0], component, value[component]);
    });
    return result;
}

} // namespace

// RecordImmediate goes along as a callback, so that constants found in a move of an immediate
// reach `known` and help to fold later instructions.
uint32_t CVorn4CPALUInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    return FoldConstants<CVectorFolding>(*this, replacement, table, known, RecordImmediate);
}

} // namespace Dovr3D
