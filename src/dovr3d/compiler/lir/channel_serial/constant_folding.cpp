// What an arithmetic instruction becomes when some of its sources are constant.

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <utility>

#include "dovr3d/compiler/lir/alu_evaluation.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/exact_float.h"
#include "dovr3d/compiler/lir/typed_value.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

constexpr uint32_t kSign = 0x80000000;
constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);
constexpr uint32_t kMinusOne = kOne | kSign;

constexpr bool IsFloatZero(uint32_t bits) {
    return (bits & ~kSign) == 0;
}

class CAluFolding {
public:
    CAluFolding(CVorn4CSALUInstruction& instruction, CVorn4SSAMappingTable& table,
        const CVorn4RegImmedMap& known);

    // Changes the instruction or makes the one that replaces it.
    uint32_t Fold();
    CVorn4LIRInstruction* GetReplacement() const { return replacement_; }

private:
    static constexpr uint32_t kMostConstants = 4;

    // A source of a replacement: a source of the instruction, perhaps with its sign flipped, or a
    // constant.
    struct SOperand {
        uint32_t source = 0;
        bool isFlipped = false;
        std::optional<uint32_t> constant = {};
    };
    static SOperand Constant(uint32_t value) { return {.constant = value}; }

    uint32_t FoldTwoSources();
    uint32_t FoldShift();
    uint32_t FoldFloatMultiplyAdd();
    uint32_t FoldIntegerMultiplyAdd();
    bool CancelsOut() const;
    uint32_t Saturate(uint32_t value) const {
        return instruction_.IsDestinationSaturated(0) ? SaturateFloat(value) : value;
    }

    uint32_t MakeImmediateMove(uint32_t destination, uint32_t value);
    bool IsPlain(const SOperand& operand) const {
        return instruction_.IsSourceNegated(operand.source) == operand.isFlipped &&
               !instruction_.IsSourceAbsolute(operand.source) &&
               !instruction_.IsDestinationSaturated(0);
    }
    bool CanMove(const SOperand& operand) const;
    uint32_t MakeMove(const SOperand& operand);
    uint32_t MakeInstruction(EAluOpcode opcode, const SOperand& first, const SOperand& second);
    uint32_t CopyOperand(CVorn4CSALUInstruction& to, uint32_t source, const SOperand& operand);
    uint32_t Replace(CVorn4LIRInstruction& replacement, uint32_t result);

    CVorn4CSALUInstruction& instruction_;
    CVorn4SSAMappingTable& table_;
    const SAluOperation& operation_;
    std::array<std::optional<uint32_t>, kMostConstants> constants_;
    CVorn4LIRInstruction* replacement_ = nullptr;
};

CAluFolding::CAluFolding(CVorn4CSALUInstruction& instruction, CVorn4SSAMappingTable& table,
    const CVorn4RegImmedMap& known)
    : instruction_(instruction), table_(table),
      operation_(GetAluOperation(instruction.GetAluOpcode())) {
    const uint32_t count = std::min(instruction.GetSourceCount(), kMostConstants);
    for (uint32_t i = 0; i < count; ++i)
        constants_[i] = instruction.GetConstant(i, operation_.type, known);
}

uint32_t CAluFolding::Fold() {
    const uint32_t count = instruction_.GetSourceCount();
    // The modifiers of a half are not those of the doubleword in which it lies.
    const bool isModifiedHalf =
        operation_.native == EUOpcode::F16To32 &&
        (instruction_.IsSourceNegated(0) || instruction_.IsSourceAbsolute(0));
    const bool areAllConstant = count && count <= kMostConstants && !isModifiedHalf &&
                                std::all_of(constants_.begin(), constants_.begin() + count,
                                    [](const auto& constant) { return constant.has_value(); });
    if (areAllConstant) {
        std::array<uint32_t, kMostConstants> values{};
        for (uint32_t i = 0; i < count; ++i)
            values[i] = *constants_[i];
        // The divisor comes first here.
        if (operation_.IsDivision())
            std::swap(values[0], values[1]);
        const auto value = EvaluateAlu(operation_,
            {.sources = std::span(values).first(count),
                .saturates = instruction_.IsDestinationSaturated(0),
                .isGeneration7 =
                    instruction_.GetPlatformDescriptor().renderCoreGeneration >= kGeneration7});
        if (value && operation_.form != EAluForm::WideProduct)
            return MakeImmediateMove(0, *value);
        if (value) {
            const auto high = instruction_.DestinationRegisters(0);
            if (high.empty() || !table_.GetUseCount(high[0]))
                return MakeImmediateMove(1, *value);
        }
    }

    switch (operation_.form) {
    case EAluForm::OneSource:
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

// ---- Two sources, of which one is constant

// x + −x
bool CAluFolding::CancelsOut() const {
    const SReadSlot& first = instruction_.Source(0);
    const SReadSlot& second = instruction_.Source(1);
    const auto firstRegisters = instruction_.RegistersOf(first);
    const auto secondRegisters = instruction_.RegistersOf(second);
    return instruction_.Is(FADD) && !instruction_.IsPredicated() && first.count &&
           std::equal(firstRegisters.begin(), firstRegisters.end(), secondRegisters.begin(),
               secondRegisters.end()) &&
           first.isScalar == second.isScalar && first.subRegister == second.subRegister &&
           instruction_.IsSourceAbsolute(0) == instruction_.IsSourceAbsolute(1) &&
           instruction_.IsSourceNegated(0) != instruction_.IsSourceNegated(1);
}

uint32_t CAluFolding::FoldShift() {
    if (constants_[0] == 0u)
        return MakeImmediateMove(0, 0);
    if (!constants_[1])
        return kSuccess;
    if (*constants_[1] == 0 && CanMove({.source = 0}))
        return MakeMove({.source = 0});
    return instruction_.ReplaceSourceByImmediate(1, *constants_[1], table_);
}

uint32_t CAluFolding::FoldTwoSources() {
    if (!constants_[0] && !constants_[1])
        return CancelsOut() ? MakeImmediateMove(0, 0) : kSuccess;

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
            return MakeImmediateMove(0, 0);
        if (value == kOne || value == kMinusOne)
            return MakeMove({.source = other, .isFlipped = value == kMinusOne});
        break;
    case IADD:
    case UADD:
    case SADD:
    case USADD:
    case TGSM_OFFSET_IADD:
        if (value == 0 && CanMove({.source = other}))
            return MakeMove({.source = other});
        break;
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
    // An immediate can only be the last source.
    const uint32_t result = instruction_.ReplaceSourceByImmediate(constant, value, table_);
    return Succeeded(result) && constant == 0 ? instruction_.SwapSources(0, 1) : result;
}

// ---- a × b + c

uint32_t CAluFolding::FoldFloatMultiplyAdd() {
    constexpr uint32_t kAddend = 2;
    const std::optional<uint32_t> addend = constants_[kAddend];
    if (constants_[0] && constants_[1]) {
        const uint32_t product = MultiplyHardwareExact(*constants_[0], *constants_[1]);
        if (IsFloatZero(*constants_[0]) || IsFloatZero(*constants_[1]))
            return MakeMove({.source = kAddend});
        return MakeInstruction(FADD, {.source = kAddend}, Constant(product));
    }
    const bool isAddendZero = addend && IsFloatZero(*addend);
    if (!constants_[0] && !constants_[1]) {
        return isAddendZero ? MakeInstruction(FMUL, {.source = 0}, {.source = 1}) : kSuccess;
    }

    const uint32_t constant = constants_[0] ? 0 : 1;
    const uint32_t factor = *constants_[constant];
    const SOperand other = {.source = 1 - constant, .isFlipped = factor == kMinusOne};
    if (IsFloatZero(factor))
        return addend ? MakeImmediateMove(0, Saturate(*addend)) : MakeMove({.source = kAddend});
    if (factor == kOne || factor == kMinusOne) {
        if (isAddendZero)
            return MakeMove(other);
        return MakeInstruction(
            FADD, other, addend ? Constant(*addend) : SOperand{.source = kAddend});
    }
    return isAddendZero ? MakeInstruction(FMUL, other, Constant(factor)) : kSuccess;
}

uint32_t CAluFolding::FoldIntegerMultiplyAdd() {
    constexpr uint32_t kAddend = 2;
    if (constants_[0] && constants_[1]) {
        return MakeInstruction(instruction_.Is(IMAD) ? IADD : UADD, {.source = kAddend},
            Constant(*constants_[0] * *constants_[1]));
    }
    uint32_t result = kSuccess;
    if (constants_[kAddend])
        result = instruction_.ReplaceSourceByImmediate(kAddend, *constants_[kAddend], table_);
    for (uint32_t i = 0; i < kAddend && Succeeded(result); ++i) {
        if (!constants_[i])
            continue;
        result = instruction_.ReplaceSourceByImmediate(i, *constants_[i], table_);
        if (Succeeded(result) && i == 0)
            result = instruction_.SwapSources(0, 1);
        break;
    }
    return result;
}

// ---- Replacements

uint32_t CAluFolding::Replace(CVorn4LIRInstruction& replacement, uint32_t result) {
    if (!Succeeded(result)) {
        replacement.Release();
        return result;
    }
    replacement.SetFlags(instruction_.GetFlags());
    replacement.SetQuarter(instruction_.GetQuarter());
    replacement.passState = instruction_.passState;
    if (instruction_.IsPredicated()) {
        replacement.SetPredicateInverse(instruction_.IsPredicateInverted());
        replacement.FixedSourceRegister(0) = instruction_.FixedSourceRegister(0);
    }
    replacement_ = &replacement;
    return kSuccess;
}

uint32_t CAluFolding::MakeImmediateMove(uint32_t destination, uint32_t value) {
    CVorn4CSALUInstruction* move;
    uint32_t result = CVorn4CSALUInstruction::Create(instruction_.GetPool(),
        instruction_.GetPlatformDescriptor(), MOV_I, instruction_.GetSimdWidth(),
        instruction_.Destination(destination).count, instruction_.IsPredicated(), move);
    if (!Succeeded(result))
        return result;
    // The value is saturated already, as what it is; the move would take it for a float.
    move->SetImmediate(0, value);
    result = move->CopyWrittenRegisters(instruction_, destination, 0);
    return Replace(*move, result);
}

uint32_t CAluFolding::CopyOperand(
    CVorn4CSALUInstruction& to, uint32_t source, const SOperand& operand) {
    if (operand.constant || instruction_.IsImmediate(operand.source)) {
        to.SetSourceImmediate(source,
            operand.constant ? *operand.constant : instruction_.GetImmediate(operand.source));
        return kSuccess;
    }
    to.SetSourceNegate(source, instruction_.IsSourceNegated(operand.source) != operand.isFlipped);
    to.SetSourceAbsolute(source, instruction_.IsSourceAbsolute(operand.source));
    return to.CopySource(instruction_, operand.source, source);
}

uint32_t CAluFolding::MakeInstruction(
    EAluOpcode opcode, const SOperand& first, const SOperand& second) {
    CVorn4CSALUInstruction* instruction;
    uint32_t result = CVorn4CSALUInstruction::Create(instruction_.GetPool(),
        instruction_.GetPlatformDescriptor(), opcode, instruction_.GetSimdWidth(),
        instruction_.Destination(0).count, instruction_.IsPredicated(), instruction);
    if (!Succeeded(result))
        return result;
    instruction->SetDestinationSaturate(0, instruction_.IsDestinationSaturated(0));
    result = instruction->CopyWrittenRegisters(instruction_, 0, 0);
    if (Succeeded(result))
        result = CopyOperand(*instruction, 0, first);
    if (Succeeded(result) && instruction->GetSourceCount() > 1)
        result = CopyOperand(*instruction, 1, second);
    return Replace(*instruction, result);
}

// The moves of integers are signed: they would saturate or turn an unsigned value wrongly.
bool CAluFolding::CanMove(const SOperand& operand) const {
    return operation_.type == EUType::F || IsSignedInteger(operation_.type) || IsPlain(operand);
}

uint32_t CAluFolding::MakeMove(const SOperand& operand) {
    if (!IsPlain(operand) || instruction_.IsPredicated() ||
        instruction_.Source(operand.source).isScalar) {
        const EAluOpcode opcode = operation_.type == EUType::F ? FMOV
                                  : IsNarrow(operation_.type)  ? SMOV
                                                               : IMOV;
        return MakeInstruction(opcode, operand, {});
    }
    CVorn4CommonDataMovementInstruction* copy;
    uint32_t result = CVorn4CommonDataMovementInstruction::Create(instruction_.GetPool(),
        instruction_.GetPlatformDescriptor(), ECommonOpcode::COPYREG, instruction_.GetSimdWidth(),
        instruction_.Destination(0).count, copy);
    if (!Succeeded(result))
        return result;
    result = copy->CopyWrittenRegisters(instruction_, 0, 0);
    if (Succeeded(result))
        result = copy->CopySource(instruction_, operand.source, 0);
    return Replace(*copy, result);
}

// What readers of the registers may take instead.
uint32_t RecordImmediate(const CVorn4CSALUInstruction& move, CVorn4RegImmedMap& known) {
    if (move.IsPredicated() || !move.IsImmediate(0))
        return kSuccess;
    const uint32_t value = move.GetImmediate(0);
    uint32_t result = kSuccess;
    for (uint32_t reg : move.DestinationRegisters(0)) {
        if (Succeeded(result))
            result =
                known.Insert(reg, move.IsDestinationSaturated(0) ? SaturateFloat(value) : value);
    }
    return result;
}

} // namespace

uint32_t CVorn4CSALUInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    replacement = nullptr;
    if (IsMoveImmediate())
        return RecordImmediate(*this, known);
    // Where old values are kept the result is not constant.
    if (GetAddedSourceCount())
        return kSuccess;
    CAluFolding folding(*this, table, known);
    const uint32_t result = folding.Fold();
    replacement = folding.GetReplacement();
    if (!Succeeded(result) || !replacement || !replacement->IsMoveImmediate())
        return result;
    const uint32_t recorded =
        RecordImmediate(static_cast<const CVorn4CSALUInstruction&>(*replacement), known);
    if (!Succeeded(recorded)) {
        replacement->Release();
        replacement = nullptr;
    }
    return recorded;
}

} // namespace Dovr3D
