// What an arithmetic instruction becomes when some of its operands are constant, as far as vector
// and channel-serial instructions agree. Each of the two families derives CAluFolding and adds its
// own formulas.
#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <span>

#include "dovr3d/compiler/lir/alu_evaluation.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

namespace Dovr3D {

template <class Instruction, class Operation>
class CAluFolding {
public:
    // Answers null where the instruction itself stays, perhaps changed.
    CVorn4LIRInstruction* GetReplacement() const { return replacement_; }

protected:
    static constexpr uint32_t kSign = 0x80000000;
    static constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);

    CAluFolding(Instruction& instruction, const Operation& operation, CVorn4SSAMappingTable& table)
        : instruction_(instruction), operation_(operation), table_(table),
          destination_(operation.form == EAluForm::WideProduct ? 1 : 0) {}

    // Answers nothing for a result that is left to the hardware.
    std::optional<uint32_t> Evaluate(std::span<const uint32_t> values) const {
        // Modifiers of a half-float would apply to the whole doubleword in which it lies.
        if (operation_.native == EUOpcode::F16To32 &&
            (instruction_.IsSourceNegated(0) || instruction_.IsSourceAbsolute(0)))
            return std::nullopt;
        return EvaluateAlu(operation_,
            {.sources = values,
                .saturates = instruction_.IsDestinationSaturated(destination_),
                .isGeneration7 =
                    instruction_.GetPlatformDescriptor().renderCoreGeneration >= kGeneration7});
    }
    uint32_t Saturate(uint32_t value) const {
        return instruction_.IsDestinationSaturated(destination_) ? SaturateFloat(value) : value;
    }

    // Makes a constant source an immediate. An immediate can only be the last source, so the
    // instruction's two sources must be allowed to change places.
    uint32_t MakeSourceImmediate(uint32_t source, uint32_t value) {
        const uint32_t result = instruction_.ReplaceSourceByImmediate(source, value, table_);
        return Succeeded(result) && source == 0 ? instruction_.SwapSources(0, 1) : result;
    }

    // ---- Replacements

    // The new instruction saturates as the old one does. `copySources(made)` gives it operands.
    template <class Opcode, class CopySources>
    uint32_t Replace(Opcode opcode, CopySources copySources) {
        Instruction* made;
        const uint32_t result = Create(opcode, made);
        if (!Succeeded(result))
            return result;
        made->SetDestinationSaturate(0, instruction_.IsDestinationSaturated(destination_));
        return TakeOver(*made, copySources(*made));
    }
    template <class Opcode>
    uint32_t ReplaceByImmediate(Opcode move, uint32_t value) {
        Instruction* made;
        const uint32_t result = Create(move, made);
        if (!Succeeded(result))
            return result;
        // The constant is saturated already, as a value of its own type; a saturating move would
        // take it for a float.
        made->SetImmediate(0, value);
        return TakeOver(*made, kSuccess);
    }
    uint32_t ReplaceByCopy(uint32_t source) {
        CVorn4CommonDataMovementInstruction* copy;
        const uint32_t result = CVorn4CommonDataMovementInstruction::Create(instruction_.GetPool(),
            instruction_.GetPlatformDescriptor(), ECommonOpcode::COPYREG,
            instruction_.GetSimdWidth(), instruction_.Destination(destination_).count, copy);
        return Succeeded(result) ? TakeOver(*copy, copy->CopySource(instruction_, source, 0))
                                 : result;
    }
    // Copies the source `from` of the instruction, with its modifiers, perhaps with its sign
    // flipped.
    uint32_t CopySource(Instruction& to, uint32_t source, uint32_t from, bool isFlipped) const {
        to.SetSourceNegate(source, instruction_.IsSourceNegated(from) != isFlipped);
        to.SetSourceAbsolute(source, instruction_.IsSourceAbsolute(from));
        to.Source(source).swizzle = instruction_.Source(from).swizzle;
        return to.CopySource(instruction_, from, source);
    }

    Instruction& instruction_;
    const Operation& operation_;
    CVorn4SSAMappingTable& table_;
    // The destination whose value is folded; of a product with two results it is the low half.
    const uint32_t destination_;
    CVorn4LIRInstruction* replacement_ = nullptr;

private:
    template <class Opcode>
    uint32_t Create(Opcode opcode, Instruction*& out) {
        const SWrittenSlot& destination = instruction_.Destination(destination_);
        const uint32_t result = Instruction::Create(instruction_.GetPool(),
            instruction_.GetPlatformDescriptor(), opcode, instruction_.GetSimdWidth(),
            destination.count, instruction_.IsPredicated(), out);
        if (Succeeded(result)) {
            out->Destination(0).writeMask = destination.writeMask;
            out->Destination(0).liveMask = destination.liveMask;
        }
        return result;
    }
    // Copies to the replacement all that the instruction has besides its operands. `result` tells
    // whether copying the operands succeeded; after a failure the replacement is released.
    uint32_t TakeOver(CVorn4LIRInstruction& replacement, uint32_t result) {
        replacement.SetFlags(instruction_.GetFlags());
        replacement.SetQuarter(instruction_.GetQuarter());
        replacement.passState = instruction_.passState;
        if (replacement.GetFixedSourceCount()) {
            replacement.SetPredicateInverse(instruction_.IsPredicateInverted());
            replacement.FixedSourceRegister(0) = instruction_.FixedSourceRegister(0);
            replacement.ReadSlots()[0].swizzle = instruction_.ReadSlots()[0].swizzle;
        }
        if (Succeeded(result))
            result = replacement.CopyWrittenRegisters(instruction_, destination_, 0);
        if (Succeeded(result))
            result = CopyPreviousValue(replacement);
        if (Succeeded(result))
            replacement_ = &replacement;
        else
            replacement.Release();
        return result;
    }
    // Copies to the replacement the source with the old value: components that are not written keep
    // it, and so do channels where the predicate fails.
    uint32_t CopyPreviousValue(CVorn4LIRInstruction& replacement) const {
        const uint32_t added = instruction_.GetAddedSourceCount();
        if (!added)
            return kSuccess;
        replacement.AddPartialWriteSources();
        if (!replacement.GetAddedSourceCount())
            return kSuccess;
        const uint32_t from = instruction_.GetSourceCount() - added + destination_;
        const uint32_t to = replacement.GetSourceCount() - 1;
        SReadSlot& slot = replacement.Source(to);
        slot.neededMask = instruction_.Source(from).neededMask;
        if (instruction_.Source(from).count)
            return replacement.CopySource(instruction_, from, to);
        while (slot.count)
            replacement.RemoveReadRegister(slot.offset);
        return kSuccess;
    }
};

// `record(move, known)` notes the constants that readers may take instead of a move's registers.
template <class Folding, class Instruction, class Record>
uint32_t FoldConstants(Instruction& instruction, CVorn4LIRInstruction*& replacement,
    CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known, Record record) {
    replacement = nullptr;
    if (instruction.IsMoveImmediate())
        return record(instruction, known);
    Folding folding(instruction, table, known);
    const uint32_t result = folding.Fold();
    replacement = folding.GetReplacement();
    if (!Succeeded(result) || !replacement || !replacement->IsMoveImmediate())
        return result;
    const uint32_t recorded = record(static_cast<const Instruction&>(*replacement), known);
    if (!Succeeded(recorded)) {
        replacement->Release();
        replacement = nullptr;
    }
    return recorded;
}

} // namespace Dovr3D
