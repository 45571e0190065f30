/*
 * Manages the hardware registers behind one shader register while its instructions are translated.
 * Register numbers are kept in the translator's slots, found by row, column and half, while the
 * object records who owns them and which components are split. Registers come through the owning
 * scope, whose walk also decides the current row and whether split or joined form is wanted.
 * Failures are reported to that scope rather than returned, so callers learn of them from its
 * result.
 */
#include "dovr3d/compiler/lir/registers/temporary_register.h"

#include <algorithm>
#include <iterator>

#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/registers/register_scope.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kColumns = 4;

uint8_t GetOwnerRows(const CChannelSerialRegisterScope& owner) {
    return static_cast<uint8_t>(owner.GetSymbols().rows.GetCount());
}
uint8_t GetOwnerHalves(const CChannelSerialRegisterScope& owner) {
    return static_cast<uint8_t>(owner.GetSymbols().GetHalfCount());
}

} // namespace

CTemporaryRegister::CTemporaryRegister(CChannelSerialRegisterScope& owner, const SShape& shape)
    : owner_(owner), shape_(shape), slot_(owner.TakeSymbolSlot()) {}

CTemporaryRegister::CTemporaryRegister(CChannelSerialRegisterScope& owner)
    : CTemporaryRegister(owner,
          {.rows = GetOwnerRows(owner), .columns = kColumns, .halves = GetOwnerHalves(owner)}) {}

CTemporaryRegister::CTemporaryRegister(CChannelSerialRegisterScope& owner, SScalar)
    : CTemporaryRegister(
          owner, {.rows = GetOwnerRows(owner), .columns = 1, .halves = GetOwnerHalves(owner)}) {}

CTemporaryRegister::CTemporaryRegister(CChannelSerialRegisterScope& owner, SFlags)
    : CTemporaryRegister(owner, {.rows = GetOwnerRows(owner), .columns = kColumns, .halves = 1}) {
    // The temporary counts as assigned before it has registers, so EnsureForm takes none for it;
    // AllocateHigh or SetRegister has to supply them.
    assignment_ = EAssignment::High;
}

CTemporaryRegister::CTemporaryRegister(CChannelSerialRegisterScope& owner, SScalarOneHalf)
    : CTemporaryRegister(owner, {.rows = GetOwnerRows(owner), .columns = 1, .halves = 1}) {
    isScalar_ = true;
    isNeverSplit_ = true;
}

CTemporaryRegister::CTemporaryRegister(
    CChannelSerialRegisterScope& owner, const SPreassigned& preassigned)
    : CTemporaryRegister(owner, {.rows = 1, .columns = 1, .halves = preassigned.halves}) {
    // Counting as assigned from the start keeps EnsureForm from taking fresh registers in place of
    // those that SetRegister names. As ownsRegisters_ stays false, the destructor doesn't give
    // them back.
    assignment_ = EAssignment::Low;
    isNeverSplit_ = true;
}

// Registers go back before the slots, because their numbers are read out of the slots.
CTemporaryRegister::~CTemporaryRegister() {
    CTranslatorRegisters& registers = owner_.GetRegisters();
    if (ownsRegisters_)
        GiveBackRegisters(slot_);
    GiveBackRegisters(alternateSlot_);
    registers.GiveBackSymbolSlot(alternateSlot_);
    registers.GiveBackSymbolSlot(slot_);
}

// ---- Taking and giving back registers

void CTemporaryRegister::Allocate() {
    Assign(EAssignment::Low);
    // Fresh registers hold no value yet, so no split instruction is needed: each component is just
    // noted in the form in which the owner works now.
    for (uint32_t row = 0; row < shape_.rows; ++row) {
        for (uint32_t column = 0; column < shape_.columns; ++column)
            UpdateSplit(row, column);
    }
}

void CTemporaryRegister::AllocateHigh() {
    Assign(EAssignment::High);
}

// Replaces whatever registers the temporary had. When a take fails, the scope remembers it and
// answers kNone for the remaining places, so the loops need no exit of their own.
void CTemporaryRegister::Assign(EAssignment assignment) {
    if (IsAssigned())
        Release();
    for (uint32_t row = 0; row < shape_.rows; ++row) {
        for (uint32_t column = 0; column < shape_.columns; ++column) {
            for (uint32_t half = 0; half < shape_.halves; ++half) {
                const uint32_t reg = assignment == EAssignment::High ? owner_.TakeHighRegister()
                                                                     : owner_.TakeRegister();
                owner_.GetRegisters().SetSlotRegister(slot_, row, column, half, reg);
            }
        }
    }
    assignment_ = assignment;
    ownsRegisters_ = true;
}

void CTemporaryRegister::Release() {
    // Registers that somebody else owns are joined again: their owner doesn't know that they were
    // split.
    if (!ownsRegisters_)
        JoinAll();
    if (ownsRegisters_)
        GiveBackRegisters(slot_);
    // The alternate slot itself is kept, and a later split uses it again.
    GiveBackRegisters(alternateSlot_);
    assignment_ = EAssignment::None;
    ownsRegisters_ = usesAlternateSlot_ = isConstant_ = false;
    splitMask_ = 0;
    elementOffset_ = 0;
}

void CTemporaryRegister::GiveBackRegisters(uint32_t slot) {
    CTranslatorRegisters& registers = owner_.GetRegisters();
    for (uint32_t row = 0; row < shape_.rows; ++row) {
        for (uint32_t column = 0; column < shape_.columns; ++column) {
            for (uint32_t half = 0; half < shape_.halves; ++half) {
                registers.GiveBackRegister(registers.GetSlotRegister(slot, row, column, half));
                // Emptying the place matters for the alternate slot, which the destructor goes
                // through again after a Release: it then finds kNoRegister, not a register that
                // may have a new holder.
                registers.SetSlotRegister(slot, row, column, half, kNoRegister);
            }
        }
    }
}

// Registers are left alone, and GetOperand prefers them to the constant for as long as the
// temporary is assigned.
void CTemporaryRegister::SetConstant(const uint32_t (&values)[4]) {
    std::copy(std::begin(values), std::end(values), componentValues_);
    isConstant_ = true;
}

void CTemporaryRegister::SetComponentValue(uint32_t column, uint32_t value) {
    if (column >= kColumns)
        return;
    componentValues_[column] = value;
    isConstant_ = true;
}

// ---- Registers

uint32_t CTemporaryRegister::GetRegister(uint32_t row, uint32_t column, uint32_t half) const {
    // Clamping lets a narrow temporary be read like a full one: with one column, column 3 reads
    // column 0, and with one half, half 1 reads half 0. The shape must therefore have at least one
    // of each.
    row = std::min<uint32_t>(row, shape_.rows - 1);
    column = std::min<uint32_t>(column, shape_.columns - 1);
    half = std::min<uint32_t>(half, shape_.halves - 1);
    const CTranslatorRegisters& registers = owner_.GetRegisters();
    // Split halves may live in the alternate slot. A component that has not been split there yet
    // has kNoRegister in it and is read from the main slot.
    if (usesAlternateSlot_ && owner_.IsSplit()) {
        const uint32_t reg = registers.GetSlotRegister(alternateSlot_, row, column, half);
        if (reg != kNoRegister)
            return reg;
    }
    return registers.GetSlotRegister(slot_, row, column, half);
}

// Doesn't change ownsRegisters_, which speaks for the whole slot. After Allocate, a register named
// here would be given back as if it were the temporary's own.
void CTemporaryRegister::SetRegister(uint32_t row, uint32_t column, uint32_t half, uint32_t reg) {
    if (row >= shape_.rows || column >= shape_.columns || half >= shape_.halves)
        return;
    if (!IsAssigned())
        assignment_ = EAssignment::Low;
    owner_.GetRegisters().SetSlotRegister(slot_, row, column, half, reg);
}

uint32_t CTemporaryRegister::GetCurrentRow() const {
    return shape_.rows > 1 ? owner_.GetCurrentRow() : 0;
}

uint32_t CTemporaryRegister::GetCurrentColumn() const {
    return shape_.columns > 1 ? owner_.GetCurrentColumn() : 0;
}

// In a joined walk the current half is 0, so offsets 0 and 1 pick the two registers of a
// component. In a split walk the offset counts from the half being visited.
uint32_t CTemporaryRegister::GetRegisterAtCurrentRow(uint32_t column, uint32_t halfOffset) const {
    return GetRegister(GetCurrentRow(), column, owner_.GetCurrentHalf() + halfOffset);
}

uint32_t CTemporaryRegister::GetRegisterAtCurrent(uint32_t halfOffset) const {
    return GetRegisterAtCurrentRow(GetCurrentColumn(), halfOffset);
}

uint32_t CTemporaryRegister::GetEffectiveHalves(uint32_t row, uint32_t column) const {
    return IsSplit(row, column) ? 1 : shape_.halves;
}

uint32_t CTemporaryRegister::GetEffectiveHalvesAtCurrent() const {
    return GetEffectiveHalves(GetCurrentRow(), GetCurrentColumn());
}

// ---- Operands for the builder

void CTemporaryRegister::Bind(uint32_t column, const SLirOperand& registers) {
    // If the component were split in place, its halves would overwrite what others still read.
    UseAlternateSymbol();
    // Only the current row is bound, so a temporary with several rows needs a call at each of
    // them.
    for (uint32_t half = 0; half < shape_.halves; ++half)
        SetRegister(GetCurrentRow(), column, half, registers.GetRegister(half));
}

SLirOperand CTemporaryRegister::GetOperand(uint32_t column) const {
    // The constant is returned as it is; the inversion below applies to registers alone.
    if (isConstant_ && !IsAssigned())
        return Bits(GetComponentValue(column));
    SLirOperand operand;
    // One missing half makes the whole operand kNoOperand, so a caller never gets part of a
    // component.
    for (uint32_t half = 0; half < shape_.halves; ++half) {
        const uint32_t reg = GetRegister(GetCurrentRow(), column, half);
        if (reg == kNoRegister)
            return kNoOperand;
        operand.AddRegister(reg);
    }
    return operand.NegatedIf(isInverted_);
}

// ---- Joined and split form

uint32_t CTemporaryRegister::GetSplitBit(uint32_t row, uint32_t column) const {
    row = std::min<uint32_t>(row, shape_.rows - 1);
    column = std::min<uint32_t>(column, shape_.columns - 1);
    // Row 1, column 2 is bit 6. The mask that holds these bits is eight wide, enough for two rows
    // of four columns.
    return 1u << (row * kColumns + column);
}

bool CTemporaryRegister::IsSplit(uint32_t row, uint32_t column) const {
    return splitMask_ & GetSplitBit(row, column);
}

// Only changes the note and emits nothing, so it suits a component that is about to be written
// whole. EnsureForm is the one that converts a value already there.
void CTemporaryRegister::UpdateSplit(uint32_t row, uint32_t column) {
    if (IsAssigned() && owner_.IsSplit() && CanSplit())
        splitMask_ |= GetSplitBit(row, column);
    else
        splitMask_ &= ~GetSplitBit(row, column);
}

void CTemporaryRegister::EnsureForm(uint32_t column) {
    if (!IsAssigned()) {
        // A constant without registers has no form to change and stays a constant.
        if (!isConstant_)
            Allocate();
        return;
    }
    const uint32_t row = std::min<uint32_t>(GetCurrentRow(), shape_.rows - 1);
    // Clamped as in GetRegister, so that all columns of a one-component temporary share one split
    // bit and are converted once.
    column = std::min<uint32_t>(column, shape_.columns - 1);
    if (!CanSplit() || IsSplit(row, column) == owner_.IsSplit())
        return;
    if (owner_.IsSplit())
        Split(row, column);
    else
        Join(row, column);
}

void CTemporaryRegister::JoinAll() {
    for (uint32_t row = 0; row < shape_.rows; ++row) {
        for (uint32_t column = 0; column < shape_.columns; ++column) {
            if (IsSplit(row, column))
                Join(row, column);
        }
    }
}

// The split and the join are each for a whole row, whichever half the owner's walk stands at.

void CTemporaryRegister::Split(uint32_t row, uint32_t column) {
    // Reads the joined pair from the main slot and writes one register for each half. In place,
    // source and destination are the same registers; with the alternate slot, the joined pair
    // stays intact for its other readers.
    CTranslatorRegisters& registers = owner_.GetRegisters();
    CVorn4CommonSplitInstruction* split;
    if (!owner_.Report(CVorn4CommonSplitInstruction::Create(owner_.GetList().GetPool(),
            registers.GetPlatformDescriptor(), ECommonOpcode::SIMDSPLITREG,
            registers.GetSimdWidth(), {.registersPerPart = 1, .registerCount = 2}, split)))
        return;
    if (usesAlternateSlot_ && alternateSlot_ == kNoRegister)
        alternateSlot_ = owner_.TakeSymbolSlot();
    const uint32_t target = usesAlternateSlot_ ? alternateSlot_ : slot_;
    for (uint32_t half = 0; half < 2; ++half) {
        // Takes registers only for empty places: the main slot is filled already, and the
        // alternate one may be from an earlier split.
        if (registers.GetSlotRegister(target, row, column, half) == kNoRegister)
            registers.SetSlotRegister(target, row, column, half, owner_.TakeRegister());
        split->SourceRegisters(0)[half] = registers.GetSlotRegister(slot_, row, column, half);
        split->DestinationRegisters(half)[0] = registers.GetSlotRegister(target, row, column, half);
    }
    // Quarters count groups of eight channels and a row has two of them, so row 1 begins at
    // quarter 2.
    split->SetQuarter(2 * row);
    // The bit changes only once the instruction is in the list; after a failure the component
    // still counts as joined.
    if (owner_.Append(split))
        splitMask_ |= GetSplitBit(row, column);
}

void CTemporaryRegister::Join(uint32_t row, uint32_t column) {
    constexpr uint32_t kWidth = 16;
    const CTranslatorRegisters& registers = owner_.GetRegisters();
    CVorn4CommonJoinInstruction* join;
    if (!owner_.Report(CVorn4CommonJoinInstruction::Create(owner_.GetList().GetPool(),
            registers.GetPlatformDescriptor(), ECommonOpcode::JOINREG, kWidth,
            {.registersPerPart = 1, .registerCount = 2}, join)))
        return;
    for (uint32_t half = 0; half < 2; ++half) {
        const uint32_t reg = registers.GetSlotRegister(slot_, row, column, half);
        // Each half is joined in place: its register in the main slot is both the source and its
        // part of the destination pair, so no new registers are taken.
        join->SourceRegisters(half)[0] = join->DestinationRegisters(0)[half] = reg;
    }
    join->SetQuarter(2 * row);
    if (owner_.Append(join))
        splitMask_ &= ~GetSplitBit(row, column);
}

} // namespace Dovr3D
