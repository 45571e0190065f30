/*
 * Turns each call into one instruction at the end of the list. The opcode picks a class, Create
 * makes the instruction, Append adds the flags and quarter of the form and hands it to the list,
 * and the Fill functions then write registers, masks, swizzles, modifiers and immediates into its
 * slots. Each step reports to one shared result, and after a failure nothing more is appended.
 * Because filling comes after appending, an instruction whose operands do not fit is already in
 * the list when the caller gets null; the list still owns it.
 */
#include "dovr3d/compiler/lir/lir_builder.h"

#include <algorithm>
#include <array>

#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/channel_parallel/double_alu.h"
#include "dovr3d/compiler/lir/channel_parallel/double_comparison.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/channel_serial/double_alu.h"
#include "dovr3d/compiler/lir/channel_serial/double_comparison.h"
#include "dovr3d/compiler/lir/channel_serial/double_join_split.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/lir/common/init_instruction.h"
#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/label_instruction.h"

namespace Dovr3D {

namespace {

// The slot decides how many registers are named, not the operand: a slot of two takes the
// operand's registers 0 and 1.
void NameRegisters(std::span<uint32_t> registers, const SLirOperand& operand) {
    uint32_t index = 0;
    for (uint32_t& reg : registers)
        reg = operand.GetRegister(index++);
}

bool FillWrittenSlot(CVorn4LIRInstruction& instruction, uint32_t slot, const SLirOperand& operand) {
    // Past the last slot only kNoOperand fits. That lets Compare pass its missing destination to
    // an instruction that was made without one.
    if (slot >= instruction.GetWrittenSlotCount())
        return operand.IsNone();
    SWrittenSlot& written = instruction.WrittenSlots()[slot];
    if (operand.IsNone())
        instruction.DropRegisters(written);
    NameRegisters(instruction.RegistersOf(written), operand);
    written.writeMask = operand.mask;
    // Fixed destinations come first among the slots but do not count as destinations here. With
    // one flag in front, slot 1 is destination 0.
    if (operand.isSaturated && slot >= instruction.GetFixedDestinationCount())
        instruction.SetDestinationSaturate(slot - instruction.GetFixedDestinationCount(), true);
    // An immediate cannot be written to, so the caller has to report a failure.
    return !operand.IsImmediate();
}

bool FillFlagSource(CVorn4LIRInstruction& instruction, uint32_t slot, const SLirOperand& flag) {
    SReadSlot& read = instruction.ReadSlots()[slot];
    NameRegisters(instruction.RegistersOf(read), flag);
    read.swizzle = flag.swizzle;
    if (flag.isNegated)
        instruction.SetPredicateInverse(true);
    // A flag slot must get a register; kNoOperand or an immediate makes the whole fill fail.
    return flag.IsRegister();
}

bool FillSource(CVorn4LIRInstruction& instruction, uint32_t source, const SLirOperand& operand,
    bool readsFloats) {
    if (operand.IsImmediate()) {
        // An immediate in place of a source takes the number of that source, so it needs an
        // immediate of the same number and must lie within the first kMostImmediateSources.
        if (source >= std::min(instruction.GetImmediateCount(), instruction.kMostImmediateSources))
            return false;
        instruction.SetSourceImmediate(source, operand.GetImmediate(readsFloats));
        return true;
    }
    SReadSlot& read = instruction.Source(source);
    if (operand.IsNone())
        instruction.DropRegisters(read);
    // A single element of a register is read as a scalar, while other operands name all registers
    // of the slot.
    if (operand.element != SLirOperand::kNoElement)
        instruction.SetScalarSource(source, operand.GetRegister(), operand.element);
    else
        NameRegisters(instruction.RegistersOf(read), operand);
    read.swizzle = operand.swizzle;
    // Modifiers are only ever switched on here; an operand without them leaves the instruction's
    // state alone.
    if (operand.isNegated)
        instruction.SetSourceNegate(source, true);
    if (operand.isAbsolute)
        instruction.SetSourceAbsolute(source, true);
    return true;
}

bool FillDestinations(CVorn4LIRInstruction& instruction, CLirOperands destinations) {
    uint32_t slot = 0;
    // Stops at the first operand that does not fit, so the slots behind it stay unfilled.
    return std::ranges::all_of(destinations,
        [&](const SLirOperand& operand) { return FillWrittenSlot(instruction, slot++, operand); });
}

// Numbers the operands through fixed sources, ordinary sources and then the instruction's own
// immediates. With one fixed source and three read slots in all, slot 0 is the flag, slots 1 and 2
// are sources 0 and 1, and slot 3 is immediate 0. Callers that have filled the flag already start
// at slot 1.
bool FillSources(
    CVorn4LIRInstruction& instruction, uint32_t firstSlot, CLirOperands sources, bool readsFloats) {
    const uint32_t fixedCount = instruction.GetFixedSourceCount();
    const uint32_t slotCount = instruction.GetReadSlotCount();
    uint32_t next = firstSlot;
    return std::ranges::all_of(sources, [&](const SLirOperand& operand) {
        const uint32_t slot = next++;
        if (slot < fixedCount)
            return FillFlagSource(instruction, slot, operand);
        if (slot < slotCount)
            return FillSource(instruction, slot - fixedCount, operand, readsFloats);
        // Behind the last read slot only immediates are accepted, and only as many as the
        // instruction has.
        if (!operand.IsImmediate() || slot - slotCount >= instruction.GetImmediateCount())
            return false;
        instruction.SetImmediate(slot - slotCount, operand.GetImmediate(readsFloats));
        return true;
    });
}

void SetImmediates(CVorn4LIRInstruction& instruction, CLirBuilder::Immediates immediates) {
    uint32_t index = 0;
    for (const uint32_t value : immediates) {
        // Surplus values are skipped without a failure, unlike surplus operands in FillSources.
        if (index < instruction.GetImmediateCount())
            instruction.SetImmediate(index++, value);
    }
}

} // namespace

// ---- The same builder with one thing changed

CLirBuilder CLirBuilder::If(Operand flag) const {
    // The copy's result_ still points to the word of the original, so a failure in the copy also
    // stops the original.
    CLirBuilder changed = *this;
    changed.predicate_ = flag;
    return changed;
}

CLirBuilder CLirBuilder::With(const SLirForm& form) const {
    // Replaces the whole form, while a predicate set with If stays.
    CLirBuilder changed = *this;
    changed.form_ = form;
    return changed;
}

CLirBuilder CLirBuilder::Width(uint32_t width) const {
    CLirBuilder changed = *this;
    // A register count of 0 in the form follows the new width; one that was set explicitly stays
    // as it is.
    changed.form_.width = width;
    return changed;
}

CLirBuilder CLirBuilder::Quarter(uint32_t quarter) const {
    CLirBuilder changed = *this;
    changed.form_.quarter = quarter;
    return changed;
}

CLirBuilder CLirBuilder::RegisterCount(uint32_t count) const {
    CLirBuilder changed = *this;
    changed.form_.registerCount = count;
    return changed;
}

CLirBuilder CLirBuilder::Flags(uint32_t flags) const {
    CLirBuilder changed = *this;
    // Replaces the flags instead of adding to them, which is why NoMask passes the old ones along.
    changed.form_.flags = flags;
    return changed;
}

uint32_t CLirBuilder::GetRegisterCount() const {
    // A count in the form wins. Otherwise width 16 gives 2 and width 8 gives 1.
    return form_.registerCount ? form_.registerCount : form_.width > 8 ? 2 : 1;
}

uint32_t CLirBuilder::GetDoubleRegisterCount() const {
    // Two registers whatever the width. Only the channel-serial double opcodes use this; the
    // channel-parallel ones take GetRegisterCount.
    return form_.registerCount ? form_.registerCount : 2;
}

// ---- Any class

bool CLirBuilder::Append(CVorn4LIRInstruction* instruction) const {
    // The reference is taken over even on failure: it is released here, or by the list when that
    // has no room. After an answer of false the caller must not touch the instruction.
    if (!HasSucceeded()) {
        SafeReleaseToPool(instruction);
        return false;
    }
    // Flags and quarter are combined with what the constructor has set, so that an instruction's
    // own kNoMask, for example, survives.
    instruction->SetFlags(instruction->GetFlags() | form_.flags);
    instruction->SetQuarter(instruction->GetQuarter() | form_.quarter);
    return Report(list_->Append(instruction));
}

bool CLirBuilder::Fill(CVorn4LIRInstruction& instruction, CLirOperands destinations,
    CLirOperands sources, bool readsFloats) const {
    // Starts at slot 0, so a flag to read has to be the first of the sources. The predicate from
    // If plays no part here.
    const bool fits = FillDestinations(instruction, destinations) &&
                      FillSources(instruction, 0, sources, readsFloats);
    return Report(fits ? kSuccess : kInvalidRequest);
}

// ---- Arithmetic

CVorn4LIRInstruction* CLirBuilder::FillComputation(CVorn4LIRInstruction* made,
    CLirOperands destinations, CLirOperands sources, bool readsFloats) const {
    if (!made)
        return nullptr;
    // The only fixed source expected here is the flag that If supplies.
    const bool hasFlag = made->GetFixedSourceCount() != 0;
    // A predicate must be given exactly when the instruction has a place for it: a missing flag
    // fails just as a superfluous one does. All ordinary sources are required, and operands beyond
    // them become immediates. hasFlag doubles as the first slot to fill, 1 behind a flag and 0
    // without one.
    const bool fits = hasFlag != predicate_.IsNone() && sources.size() >= made->GetSourceCount() &&
                      (!hasFlag || FillFlagSource(*made, 0, predicate_)) &&
                      FillDestinations(*made, destinations) &&
                      FillSources(*made, hasFlag, sources, readsFloats);
    return Report(fits ? kSuccess : kInvalidRequest) ? made : nullptr;
}

CVorn4LIRInstruction* CLirBuilder::CreateComputation(EAluOpcode opcode, bool isPredicated) const {
    using enum EAluOpcode;
    const uint32_t width = form_.width;
    if (opcode == JOIN_DP)
        return Create<CVorn7CSJoinDPInstruction>(opcode, width, SDoubleHalves{1, 2});
    if (opcode == SPLIT_DP)
        return Create<CVorn7CSSplitDPInstruction>(opcode, width, SDoubleHalves{2, 1});
    // Relies on the double opcodes lying together in the enumeration. The predicate is not passed
    // on, so If works with them only where the opcode itself has a flag to read.
    if (IsBetween(opcode, DMOV, ITOD))
        return Create<CVorn7CSALUDPInstruction>(opcode, width, GetDoubleRegisterCount());
    // A selection reads the flag as its own operand and is therefore not made as a predicated
    // instruction. FillComputation still puts the flag from If into its fixed source.
    return Create<CVorn4CSALUInstruction>(opcode, width, GetRegisterCount(),
        isPredicated && GetAluOperation(opcode).form != EAluForm::Select);
}

CVorn4LIRInstruction* CLirBuilder::CreateComputation(
    EParallelOpcode opcode, bool isPredicated) const {
    if (IsBetween(opcode, EParallelOpcode::DMOV, EParallelOpcode::ITOD))
        return Create<CVorn7CPALUDPInstruction>(opcode, form_.width, GetRegisterCount());
    return Create<CVorn4CPALUInstruction>(opcode, form_.width, GetRegisterCount(),
        isPredicated && GetParallelOperation(opcode).form != EAluForm::Select);
}

CVorn4LIRInstruction* CLirBuilder::Compute(
    EAluOpcode opcode, CLirOperands destinations, CLirOperands sources) const {
    // The opcode's type decides whether immediates are read as floats.
    return FillComputation(CreateComputation(opcode, !predicate_.IsNone()), destinations, sources,
        GetAluOperation(opcode).type == EUType::F);
}

CVorn4LIRInstruction* CLirBuilder::Compute(
    EParallelOpcode opcode, CLirOperands destinations, CLirOperands sources) const {
    using enum EParallelOpcode;
    CVorn4LIRInstruction* made = CreateComputation(opcode, !predicate_.IsNone());
    // The sources of double opcodes are already in slot order and skip the sorting below. Of these
    // opcodes only FTOD reads floats.
    if (IsBetween(opcode, DMOV, ITOD))
        return FillComputation(made, destinations, sources, opcode == FTOD);

    // For opcodes that have immediates of their own, operands are numbered as immediates and
    // sources separately.
    const SParallelOperation& operation = GetParallelOperation(opcode);
    std::array<SLirOperand, 4> ordered;
    // Checked before the loop, which uses the operand's position to look up its description and
    // its place in the array. An earlier failure, such as one in creating the instruction, ends
    // here too.
    if (!Report(sources.size() == operation.operandCount ? kSuccess : kInvalidRequest))
        return nullptr;
    for (uint32_t i = 0; i < sources.size(); ++i) {
        // Sources go to the front and immediates behind them, as FillSources expects. The operands
        // a, immediate, c have two sources, so a goes to 0, c to 1 and the immediate to 2 + 0 = 2,
        // where it becomes immediate 0.
        const uint32_t first = operation.IsImmediate(i) ? operation.GetSourceCount() : 0;
        ordered[first + operation.GetIndex(i)] = sources[i];
    }
    return FillComputation(
        made, destinations, {ordered.data(), sources.size()}, operation.type == EUType::F);
}

CVorn4LIRInstruction* CLirBuilder::CreateComparison(
    EAluOpcode opcode, EComparison comparison, bool hasDestination) const {
    CVorn4CSComparisonInstruction* made;
    // The class for doubles is not told whether there is a destination. If one is given that it
    // has no slot for, the later Fill fails.
    if (opcode == EAluOpcode::DCMP) {
        made =
            Create<CVorn7CSComparisonDPInstruction>(opcode, form_.width, GetDoubleRegisterCount());
    } else {
        made = Create<CVorn6CSComparisonInstruction>(
            opcode, form_.width, GetRegisterCount(), hasDestination);
    }
    // Nothing was made if this or an earlier step failed.
    if (made)
        made->SetConditionalModifier(comparison);
    return made;
}

CVorn4LIRInstruction* CLirBuilder::CreateComparison(
    EParallelOpcode opcode, EComparison comparison, bool hasDestination) const {
    CVorn4CPComparisonInstruction* made;
    if (opcode == EParallelOpcode::DCMP)
        made = Create<CVorn7CPComparisonDPInstruction>(opcode, form_.width, GetRegisterCount());
    else
        made = Create<CVorn4CPComparisonInstruction>(opcode, form_.width, hasDestination);
    if (made)
        made->SetConditionalModifier(comparison);
    return made;
}

CVorn4LIRInstruction* CLirBuilder::Compare(EAluOpcode opcode, EComparison comparison, Operand flag,
    Operand first, Operand second, Operand destination) const {
    CVorn4LIRInstruction* made = CreateComparison(opcode, comparison, !destination.IsNone());
    const bool readsFloats = GetAluOperation(opcode).type == EUType::F;
    // The flag takes the first written slot and the destination the second. The operands are
    // filled without regard to a predicate from If.
    return made && Fill(*made, {flag, destination}, {first, second}, readsFloats) ? made : nullptr;
}

CVorn4LIRInstruction* CLirBuilder::Compare(EParallelOpcode opcode, EComparison comparison,
    Operand flag, Operand first, Operand second, Operand destination) const {
    CVorn4LIRInstruction* made = CreateComparison(opcode, comparison, !destination.IsNone());
    const bool readsFloats = GetParallelOperation(opcode).type == EUType::F;
    return made && Fill(*made, {flag, destination}, {first, second}, readsFloats) ? made : nullptr;
}

// ---- Moving data

CVorn4CommonDataMovementInstruction* CLirBuilder::Move(
    ECommonOpcode opcode, CLirOperands destinations, CLirOperands sources) const {
    return Move(opcode, {.registerCount = GetRegisterCount()}, destinations, sources);
}

CVorn4CommonDataMovementInstruction* CLirBuilder::Move(ECommonOpcode opcode,
    const SDataMovementOptions& options, CLirOperands destinations, CLirOperands sources) const {
    CVorn4CommonDataMovementInstruction* made = nullptr;
    // Goes through the steps of Create by hand because the options need another factory function.
    // The order matters: the instruction belongs to the list before its operands are filled.
    const bool isMade = HasSucceeded() &&
                        Report(CVorn4CommonDataMovementInstruction::CreateWithOptions(
                            list_->GetPool(), *descriptor_, opcode, form_.width, options, made)) &&
                        Append(made) && Fill(*made, destinations, sources);
    return isMade ? made : nullptr;
}

CVorn4CommonJoinInstruction* CLirBuilder::Join(
    ECommonOpcode opcode, Operand whole, CLirOperands parts, uint32_t registersPerPart) const {
    // The size of the whole in registers: four parts of two registers make 8.
    const auto count = static_cast<uint32_t>(parts.size()) * registersPerPart;
    return Add<CVorn4CommonJoinInstruction>(
        {whole}, parts, opcode, form_.width, SRegisterGroup{registersPerPart, count});
}

CVorn4CommonSplitInstruction* CLirBuilder::Split(
    ECommonOpcode opcode, CLirOperands parts, Operand whole, uint32_t registersPerPart) const {
    const auto count = static_cast<uint32_t>(parts.size()) * registersPerPart;
    return Add<CVorn4CommonSplitInstruction>(
        parts, {whole}, opcode, form_.width, SRegisterGroup{registersPerPart, count});
}

void CLirBuilder::Init(Operand registers, uint32_t count) const {
    // The empty form keeps the builder's flags, quarter and width away from this instruction.
    // Failures still reach the shared result.
    With({}).Add<CVorn4InitInstruction>({registers}, {}, EInitOpcode::Registers, count);
}

// ---- Control flow

void CLirBuilder::Label(uint32_t label) const {
    // A label takes neither flags nor quarter from the builder, hence the empty form.
    With({}).Create<CVorn4LabelInstruction>(label);
}

CVorn6CommonFlowControlInstruction* CLirBuilder::CreateBranch(
    ECommonOpcode opcode, Immediates immediates) const {
    using CBranch = CVorn6CommonFlowControlInstruction;
    CBranch* made = nullptr;
    if (!form_.isChannelParallel) {
        made = Create<CBranch>(opcode, form_.width, GetRegisterCount());
    } else if (!HasSucceeded() ||
               !Report(CBranch::CreateAlign16(
                   list_->GetPool(), *descriptor_, opcode, form_.width, made)) ||
               !Append(made)) {
        // Has to leave at once: after a failed Append the pointer is still set, but the reference
        // is gone.
        return nullptr;
    }
    if (made)
        SetImmediates(*made, immediates);
    return made;
}

CVorn6CommonFlowControlInstruction* CLirBuilder::Branch(
    ECommonOpcode opcode, Immediates labels, Operand flag) const {
    auto* made = CreateBranch(opcode, labels);
    // Without a flag the branch is complete only if it reads nothing. Otherwise the missing flag
    // goes to Fill, which refuses it for a fixed source. A flag for a branch without read slots
    // fails there as well.
    if (!made || (flag.IsNone() && !made->GetReadSlotCount()))
        return made;
    return Fill(*made, {}, {flag}) ? made : nullptr;
}

CVorn6CommonFlowControlInstruction* CLirBuilder::Branch(ECommonOpcode opcode, Immediates immediates,
    EComparison comparison, CLirOperands sources) const {
    auto* made = CreateBranch(opcode, immediates);
    // A constant to compare with must come in the immediates, which CreateBranch has stored by
    // now; as a source it is refused.
    const bool areRegisters = std::ranges::all_of(sources, &SLirOperand::IsRegister);
    if (!made || !Report(areRegisters ? kSuccess : kInvalidRequest) || !Fill(*made, {}, sources))
        return nullptr;
    made->SetConditionalModifier(comparison);
    return made;
}

CVorn6CommonFunctionInstruction* CLirBuilder::Function(
    ECommonOpcode opcode, uint32_t functionId, Immediates immediates, CLirOperands sources) const {
    auto* made = Add<CVorn6CommonFunctionInstruction>(
        {}, sources, opcode, form_.width, GetRegisterCount(), functionId);
    if (made)
        SetImmediates(*made, immediates);
    return made;
}

} // namespace Dovr3D
