/*
 * Shortens one kernel in place and then repairs what depended on instruction positions. Compact
 * first lists the jumps with their targets as instruction indices, then CompactAll packs the code
 * toward the front and records in positions_ where each instruction went, and at last the jumps'
 * distances and the attached tables are recomputed from that record. The jumps must be listed
 * first, since packing makes their old distances meaningless. An unknown target or a lack of
 * memory ends the work before the first byte of code changes.
 */
#include "dovr3d/compiler/backend/eu/compaction_block.h"

#include <cstring>

#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kUnit = kCompactInstructionSize;
constexpr uint32_t kNativeUnits = kNativeInstructionSize / kUnit;

// Copies the bytes instead of casting the pointer: once code is packed, a native instruction may
// begin at any multiple of 8 bytes.
template <class Value>
Value Read(const uint8_t* place) {
    Value value;
    std::memcpy(&value, place, sizeof(value));
    return value;
}

template <class Value>
void Write(uint8_t* place, const Value& value) {
    std::memcpy(place, &value, sizeof(value));
}

bool HasImmediate(const SEUInstruction& instruction, uint32_t source) {
    return instruction.Get<EURegisterFile>(EUField::kSourceRegisterFile[source]) ==
           EURegisterFile::Immediate;
}

// Such an "add" is a relative jump: with the instruction pointer as both destination and first
// source, the second source is the distance in bytes.
bool AddsToInstructionPointer(const SEUInstruction& instruction) {
    const auto destinationFile = instruction.Get<EURegisterFile>(EUField::kDestinationRegisterFile);
    const auto sourceFile = instruction.Get<EURegisterFile>(EUField::kSourceRegisterFile[0]);
    return destinationFile == EURegisterFile::Architecture &&
           sourceFile == EURegisterFile::Architecture &&
           instruction.Get(EUField::kDestinationRegister) == EURegister::kInstructionPointer &&
           instruction.Get(EUField::kSourceRegister[0]) == EURegister::kInstructionPointer;
}

} // namespace

CVorn6InstCompactBlock::CVorn6InstCompactBlock(uint32_t generation, uint8_t* code, uint32_t size)
    : generation_(generation), code_(code), size_(size),
      instructionCount_(size / kNativeInstructionSize) {}

void CVorn6InstCompactBlock::AttachPositionTables(
    CCallSites& callSites, CFunctionBodies& functionBodies) {
    callSites_ = &callSites;
    functionBodies_ = &functionBodies;
}

uint32_t CVorn6InstCompactBlock::Compact() {
    if (!code_)
        return kInvalidRequest;
    uint32_t result = kSuccess;
    // An unknown target leaves kSuccess in the result, so the untouched kernel counts as done; a
    // failed allocation changes it to kOutOfMemory.
    if (!CollectJumps(result))
        return result;
    // The extra element holds the kernel's end, which FixJump needs to measure the last
    // instruction.
    if (!positions_.Resize(instructionCount_ + 1))
        return kOutOfMemory;
    CompactAll();
    // An end at the native size means that nothing got shorter, so all distances and positions
    // still hold.
    if (positions_.GetElement(instructionCount_) == instructionCount_ * kNativeUnits)
        return kSuccess;
    for (const SJump& jump : jumps_)
        FixJump(jump);
    FixPositions(callSites_);
    FixPositions(functionBodies_);
    return kSuccess;
}

// Unknown makes CollectJumps give up on the whole kernel, while None lets it pass over the
// instruction.
CVorn6InstCompactBlock::EJumpForm CVorn6InstCompactBlock::GetJumpForm(
    uint32_t index, const SEUInstruction& instruction) const {
    const bool isVorn6 = generation_ == kGeneration6;
    switch (instruction.Get<EUOpcode>(EUField::kOpcode)) {
    case EUOpcode::Jmpi:
        return HasImmediate(instruction, 1) ? EJumpForm::FromNext : EJumpForm::Unknown;
    case EUOpcode::Call:
        return EJumpForm::Immediate;
    case EUOpcode::Add:
        if (!AddsToInstructionPointer(instruction))
            return EJumpForm::None;
        return HasImmediate(instruction, 1) ? EJumpForm::InstructionPointer : EJumpForm::Unknown;
    case EUOpcode::Break:
    case EUOpcode::Cont:
    case EUOpcode::Halt:
        return EJumpForm::JumpAndUpdate;
    case EUOpcode::If:
        return isVorn6 ? EJumpForm::JumpCount : EJumpForm::JumpAndUpdate;
    case EUOpcode::Else:
    case EUOpcode::Endif:
    case EUOpcode::While:
        return isVorn6 ? EJumpForm::JumpCount : EJumpForm::JumpTarget;
    case EUOpcode::Case:
    case EUOpcode::Fork:
        return isVorn6 ? EJumpForm::JumpCount : EJumpForm::None;
    case EUOpcode::Brd:
        if (HasImmediate(instruction, 0))
            return EJumpForm::Immediate;
        // A call through an interface takes its distances from function tables, which are written
        // after compaction.
        return IsCallSite(index) ? EJumpForm::None : EJumpForm::Unknown;
    case EUOpcode::Brc:
        return HasImmediate(instruction, 0) ? EJumpForm::JumpAndUpdate : EJumpForm::Unknown;
    default:
        return EJumpForm::None;
    }
}

// Compares with native positions, so this must run before FixPositions: instruction 5 is found as
// position 10. The position is the entry's value, not its key, hence the walk.
bool CVorn6InstCompactBlock::IsCallSite(uint32_t index) const {
    if (callSites_) {
        for (const auto& callSite : *callSites_) {
            if (callSite.GetValue() == index * kNativeUnits)
                return true;
        }
    }
    return false;
}

// Brings each form to units counted from the jump itself. A FromNext distance of 4 becomes 6, and
// 48 bytes become 6 as well. Forms with one target leave the update distance at 0, which names the
// jump itself and so passes the range check.
CVorn6InstCompactBlock::SDistances CVorn6InstCompactBlock::ReadDistances(
    EJumpForm form, const SEUInstruction& instruction) {
    const auto jumpTarget = instruction.Get<int16_t>(EUField::kJumpTarget);
    switch (form) {
    case EJumpForm::JumpCount:
        return {instruction.Get<int16_t>(EUField::kJumpCount)};
    case EJumpForm::JumpAndUpdate:
        return {jumpTarget, instruction.Get<int16_t>(EUField::kUpdateTarget)};
    case EJumpForm::FromNext:
        return {jumpTarget + int32_t{kNativeUnits}};
    case EJumpForm::InstructionPointer:
        return {instruction.Get<int32_t>(EUField::kImmediate) / int32_t{kUnit}};
    default:
        return {jumpTarget};
    }
}

// Expects distances already in the form's own unit and origin, as FixJump prepares them. The last
// case fills the whole word, so a negative distance keeps its sign in all 32 bits.
void CVorn6InstCompactBlock::WriteDistances(
    EJumpForm form, SDistances distances, SEUInstruction& instruction) {
    switch (form) {
    case EJumpForm::JumpCount:
        instruction.Set(EUField::kJumpCount, static_cast<uint16_t>(distances.target));
        break;
    case EJumpForm::JumpTarget:
    case EJumpForm::JumpAndUpdate:
        instruction.Set(EUField::kJumpTarget, static_cast<uint16_t>(distances.target));
        instruction.Set(EUField::kUpdateTarget, static_cast<uint16_t>(distances.update));
        break;
    default:
        instruction.Set(EUField::kImmediate, distances.target);
    }
}

bool CVorn6InstCompactBlock::CollectJumps(uint32_t& result) {
    for (uint32_t index = 0; index < instructionCount_; ++index) {
        const auto instruction = Read<SEUInstruction>(code_ + index * kNativeInstructionSize);
        const EJumpForm form = GetJumpForm(index, instruction);
        if (form == EJumpForm::None)
            continue;
        // A target before the kernel wraps round to one far behind it, which is no target either.
        const SDistances distances = ReadDistances(form, instruction);
        // The casts keep the division signed: a jump at index 5 with distance -6 goes to 5 - 3 =
        // 2.
        const SJump jump = {form, index, index + distances.target / int32_t{kNativeUnits},
            index + distances.update / int32_t{kNativeUnits}};
        // A target just behind the last instruction is refused too.
        if (form == EJumpForm::Unknown || jump.target >= instructionCount_ ||
            jump.update >= instructionCount_)
            return false;
        if (!jumps_.Append(jump)) {
            result = kOutOfMemory;
            return false;
        }
    }
    return true;
}

void CVorn6InstCompactBlock::CompactAll() {
    const CBasicInstCompaction compaction(generation_);
    uint32_t position = 0;
    // Packing in place works because the write position never passes the read position, and each
    // instruction is copied out before anything is written. A compact, a native and a compact
    // instruction get positions 0, 1 and 3, with the end at 4.
    for (uint32_t index = 0; index < instructionCount_; ++index) {
        const auto instruction = Read<SEUInstruction>(code_ + index * kNativeInstructionSize);
        positions_.GetElement(index) = position;
        uint64_t compact;
        if (compaction.Compact(instruction, compact)) {
            Write(code_ + position * kUnit, compact);
            position += 1;
        } else {
            Write(code_ + position * kUnit, instruction);
            position += kNativeUnits;
        }
    }
    positions_.GetElement(instructionCount_) = position;
    std::memset(code_ + position * kUnit, 0, size_ - position * kUnit);
}

void CVorn6InstCompactBlock::FixJump(const SJump& jump) {
    SDistances distances = {
        GetDistance(jump.source, jump.target), GetDistance(jump.source, jump.update)};
    // This is 1 when the jump itself was compacted and 2 when it stayed native.
    const int32_t ownSize = GetDistance(jump.source, jump.source + 1);
    // Undoes what ReadDistances added, but with the jump's new size: 3 units from a compact jump
    // are 2 from the instruction behind it.
    if (jump.form == EJumpForm::FromNext)
        distances.target -= ownSize;
    if (jump.form == EJumpForm::InstructionPointer)
        distances.target *= kUnit;

    uint8_t* place = code_ + positions_.GetElement(jump.source) * kUnit;
    if (ownSize == 1) {
        // The compact immediate still has room, because compaction makes no distance longer.
        Write(
            place, CBasicInstCompaction::ReplaceImmediate(Read<uint64_t>(place), distances.target));
        return;
    }
    auto instruction = Read<SEUInstruction>(place);
    WriteDistances(jump.form, distances, instruction);
    Write(place, instruction);
}

// Corrects recorded positions. One beyond the kernel was left by an earlier kernel and stays.
template <class Table>
void CVorn6InstCompactBlock::FixPositions(Table* table) {
    if (!table)
        return;
    for (auto entry = table->Begin(); entry != table->End(); ++entry) {
        // Recorded positions are still native here, so position 6 means instruction 3. An index
        // equal to the count is the kernel's end, which has a position too.
        const uint32_t index = entry.GetValue() / kNativeUnits;
        if (index <= instructionCount_)
            entry.ReplaceValue(positions_.GetElement(index));
    }
}

} // namespace Dovr3D
