// How passes change the operands of an instruction, and how it keeps the SSA mapping table true.

#include <algorithm>
#include <bit>

#include "containers/queue.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

namespace Dovr3D {

namespace {

// Takes the register at a position out of the slot that owns it and moves the later slots down.
template <class Slot>
void ForgetPosition(std::span<Slot> slots, uint32_t position) {
    // A slot behind the position keeps its registers and only moves down by one, while the slot
    // that holds the position loses one register. An empty slot at exactly this position stays as
    // it is. With slots {offset 0, count 2} and {2, 1}, taking out position 1 leaves {0, 1} and
    // {1, 1}. The first test also keeps `position - slot.offset` from wrapping.
    for (Slot& slot : slots) {
        if (slot.offset > position)
            --slot.offset;
        else if (position - slot.offset < slot.count)
            --slot.count;
    }
}

void RemoveAt(uint32_t* registers, uint32_t& count, uint32_t position) {
    // The ranges overlap, which a forward copy allows because the target begins before the source.
    // The order of the remaining registers is kept.
    std::copy(registers + position + 1, registers + count, registers + position);
    --count;
}

} // namespace

void CVorn4LIRInstruction::RemoveReadRegister(uint32_t position) {
    if (position >= readRegisterCount_)
        return;
    // The register array and the slots describe the same list, so both steps belong together:
    // without the second one, the later slots would name the wrong registers.
    RemoveAt(readRegisters_, readRegisterCount_, position);
    ForgetPosition(ReadSlots(), position);
}

void CVorn4LIRInstruction::DropPreloadedRegisters() {
    // The loop runs backwards, because the positions count all registers that were read when the
    // message got its place.
    for (uint64_t left = passState.preloadedPayload; left;) {
        // Takes the highest set bit first: for 0b1010 that is position 3, then position 1.
        // Removing 3 leaves the meaning of position 1 unchanged.
        const uint32_t position = std::bit_width(left) - 1;
        left ^= uint64_t{1} << position;
        // The slot must note the register before it is removed. Only higher positions are gone by
        // now, so the bit is the index that the register had in its slot at the start. IsInPlace
        // reads these bits later. For slots that begin behind the position the subtraction wraps
        // to a large number and the test fails.
        for (SReadSlot& slot : ReadSlots()) {
            if (position - slot.offset < slot.count)
                slot.preloaded |= 1u << (position - slot.offset);
        }
        RemoveReadRegister(position);
    }
}

void CVorn4LIRInstruction::RemoveWrittenRegister(uint32_t position) {
    if (position >= writtenRegisterCount_)
        return;
    // The flags run parallel to the written registers. They move first, while the count still has
    // its old value, because RemoveAt lowers it.
    std::copy(writtenRegisterFlags_ + position + 1, writtenRegisterFlags_ + writtenRegisterCount_,
        writtenRegisterFlags_ + position);
    RemoveAt(writtenRegisters_, writtenRegisterCount_, position);
    ForgetPosition(WrittenSlots(), position);
}

// Takes a destination away together with its registers. The destinations behind it are numbered
// one lower afterwards, so numbers that a caller has kept go stale.
uint32_t CVorn4LIRInstruction::RemoveWrittenSlot(uint32_t destination) {
    if (destination >= destinationCount_)
        return kInvalidRequest;
    SWrittenSlot* const slot = &Destination(destination);
    DropRegisters(*slot);
    // The move needs the old number of slots, so `destinationCount_` is lowered only after it.
    std::copy(slot + 1, writtenSlots_ + GetWrittenSlotCount(), slot);
    --destinationCount_;
    return kSuccess;
}

// Appends a register to the end of a read slot. The number counts the fixed sources first, so
// source n is slot `fixedSourceCount_ + n`. The array does not grow: when it is full the request
// is refused and nothing has changed.
uint32_t CVorn4LIRInstruction::InsertReadRegister(uint32_t slot, uint32_t reg) {
    if (slot >= GetReadSlotCount() || readRegisterCount_ == readRegisterCapacity_)
        return kInvalidRequest;
    const uint32_t position = readSlots_[slot].offset + readSlots_[slot].count;
    // The copy runs from the back because the target overlaps the source from above. With
    // registers a b c and a first slot that holds only a, the position is 1, and b and c move to 2
    // and 3.
    std::copy_backward(readRegisters_ + position, readRegisters_ + readRegisterCount_,
        readRegisters_ + readRegisterCount_ + 1);
    readRegisters_[position] = reg;
    ++readRegisterCount_;
    ++readSlots_[slot].count;
    // The later slots are found by number, not by position: empty slots share the position of the
    // next one.
    for (uint32_t later = slot + 1; later < GetReadSlotCount(); ++later)
        ++readSlots_[later].offset;
    return kSuccess;
}

void CVorn4LIRInstruction::SetImmediate(uint32_t source, uint32_t value) {
    // A source without a place for an immediate is ignored silently, so a caller that needs to
    // know must check beforehand.
    if (source >= kMostImmediateSources || source >= immediateCount_)
        return;
    immediateMask_ |= 1u << source;
    immediates_[source] = value;
}

// Turns a source from registers into a constant. The slot stays, but empty, so the numbers of the
// other sources do not change.
void CVorn4LIRInstruction::SetSourceImmediate(uint32_t source, uint32_t value) {
    // A source that is an immediate already keeps its old value, even when `value` differs.
    if (IsImmediate(source))
        return;
    SReadSlot& slot = Source(source);
    DropRegisters(slot);
    // Nothing that described the registers may stay behind. `value` stands for the whole source,
    // and GetConstant hands an immediate out without applying absolute or negate, so the caller
    // must have worked them in already.
    slot.subRegister = 0;
    slot.swizzle = kIdentitySwizzle;
    slot.isScalar = slot.isReplicatedVector = false;
    SetSourceAbsolute(source, false);
    SetSourceNegate(source, false);
    SetImmediate(source, value);
}

// Makes two sources change places, together with their registers, slot settings and immediates.
// The order of the two numbers does not matter.
uint32_t CVorn4LIRInstruction::ExchangeSources(uint32_t first, uint32_t second) {
    if (first > second)
        std::swap(first, second);
    // As soon as one of the two is an immediate, both numbers need a place in the immediate array,
    // because the value moves from one to the other.
    const bool hasImmediate = IsImmediate(first) || IsImmediate(second);
    if (second >= sourceCount_ ||
        (hasImmediate && second >= std::min(immediateCount_, kMostImmediateSources)))
        return kInvalidRequest;
    if (first == second)
        return kSuccess;
    SReadSlot& lower = Source(first);
    SReadSlot& upper = Source(second);
    // The range reaches from the first register of the lower source to the last one of the upper
    // source. This relies on the slots lying in the array in the order of their numbers.
    uint32_t* const begin = readRegisters_ + lower.offset;
    uint32_t* const end = readRegisters_ + upper.offset + upper.count;
    // Exchanges the registers of a lower and an upper source: the first rotation puts the upper
    // ones first, the second puts those between the two sources in front of the lower ones.
    std::rotate(begin, end - upper.count, end);
    // With lower registers a b, one register c between and an upper register d, a b c d becomes d
    // a b c and then d c a b.
    std::rotate(begin + upper.count, begin + upper.count + lower.count, end);
    // The slots are exchanged whole, so swizzle and scalar marks go along with their registers.
    // Only the offset belongs to the place and is put back.
    const uint32_t offset = lower.offset;
    std::swap(lower, upper);
    lower.offset = offset;
    // The two sources may differ in length, so the offsets between them shift. Counts 2, 1, 1 at
    // offsets 0, 2, 3 become counts 1, 1, 2 at offsets 0, 1, 2. Behind `second` nothing moves,
    // since the total is the same.
    for (uint32_t i = first + 1; i <= second; ++i)
        Source(i).offset = Source(i - 1).offset + Source(i - 1).count;

    if (hasImmediate) {
        // The values are exchanged in any case, but the mask changes only when exactly one source
        // is an immediate. For sources 0 and 2, flipping both bits turns 0b001 into 0b100.
        std::swap(immediates_[first], immediates_[second]);
        if (IsImmediate(first) != IsImmediate(second))
            immediateMask_ ^= 1u << first | 1u << second;
    }
    return kSuccess;
}

// Replaces all registers of a source, whether it had registers or an immediate before. The swizzle
// stays. `registers` must not point into this instruction's own read registers, because they move
// during the insertions. When the array runs full, the source keeps those registers that still
// found room.
uint32_t CVorn4LIRInstruction::SetSourceRegisters(
    uint32_t source, std::span<const uint32_t> registers) {
    SReadSlot& slot = Source(source);
    DropRegisters(slot);
    slot.subRegister = 0;
    slot.isScalar = slot.isReplicatedVector = false;
    // The mask has bits only for the first sources, and a shift by a larger number could exceed
    // its width.
    if (source < kMostImmediateSources)
        immediateMask_ &= ~(1u << source);
    for (const uint32_t reg : registers) {
        const uint32_t result = InsertReadRegister(fixedSourceCount_ + source, reg);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

void CVorn4LIRInstruction::ShrinkToScalar(uint32_t source, uint32_t reg, uint32_t subRegister) {
    SReadSlot& slot = Source(source);
    // Removes registers at the front of the slot until one is left. Each removal moves the later
    // slots down, while this slot's offset stays valid.
    while (slot.count > 1)
        RemoveReadRegister(slot.offset);
    slot.subRegister = subRegister;
    // The register that is left is only a place for the new one. A slot that was empty stays
    // empty.
    if (slot.count)
        readRegisters_[slot.offset] = reg;
}

void CVorn4LIRInstruction::SetScalarSource(uint32_t source, uint32_t reg, uint32_t subRegister) {
    ShrinkToScalar(source, reg, subRegister);
    Source(source).isScalar = true;
}

void CVorn4LIRInstruction::SetReplicatedVectorSource(
    uint32_t source, uint32_t reg, uint32_t subRegister) {
    ShrinkToScalar(source, reg, subRegister);
    Source(source).isReplicatedVector = true;
}

uint32_t CVorn4LIRInstruction::CopyRegisters(
    std::span<const uint32_t> from, std::span<uint32_t> to) {
    // Both lists must have the same length. Otherwise nothing is copied, rather than a part.
    if (from.size() != to.size())
        return kInvalidRequest;
    std::copy(from.begin(), from.end(), to.begin());
    return kSuccess;
}

// Gives a source the registers of a source of another instruction. A scalar or replicated source
// brings its form along and shrinks this one to a single register. In the remaining case this
// source must already have the same number of registers, and its swizzle stays as it was.
uint32_t CVorn4LIRInstruction::CopySource(
    const CVorn4LIRInstruction& other, uint32_t otherSource, uint32_t source) {
    const SReadSlot& slot = other.Source(otherSource);
    if (slot.isScalar)
        SetScalarSource(source, other.SourceRegisters(otherSource)[0], slot.subRegister);
    else if (slot.isReplicatedVector)
        SetReplicatedVectorSource(source, other.SourceRegisters(otherSource)[0], slot.subRegister);
    else
        return CopyRegisters(other.SourceRegisters(otherSource), SourceRegisters(source));
    return kSuccess;
}

uint32_t CVorn4LIRInstruction::CopySourceRegister(const CVorn4LIRInstruction& other,
    uint32_t otherSource, uint32_t otherIndex, uint32_t source, uint32_t index) {
    const auto from = other.SourceRegisters(otherSource);
    // A scalar source has one register for all positions, so the source is copied whole and both
    // indexes are ignored.
    if (other.Source(otherSource).isScalar)
        return CopySource(other, otherSource, source);
    const auto to = SourceRegisters(source);
    if (otherIndex >= from.size() || index >= to.size())
        return kInvalidRequest;
    to[index] = from[otherIndex];
    return kSuccess;
}

void CVorn4LIRInstruction::InsertFixedSourceEntry() {
    SReadSlot* const end = readSlots_ + GetReadSlotCount();
    SReadSlot* const inserted = readSlots_ + fixedSourceCount_;
    // Makes room behind the last fixed source by moving the slots of the ordinary sources up. The
    // slot array must have one free entry.
    std::copy_backward(inserted, end, end + 1);
    // The fixed sources before the new one hold one register each.
    *inserted =
        SReadSlot{.offset = inserted == readSlots_ ? 0 : inserted[-1].offset + inserted[-1].count};
    // The count must rise first, because InsertReadRegister finds the slot by its number. Register
    // 0 only holds the place until the caller fills it in. If no register fits, the slot stays
    // empty.
    ++fixedSourceCount_;
    InsertReadRegister(fixedSourceCount_ - 1, 0);
}

// An instruction that writes only part of a register must also read the old value, so that the
// rest survives. This adds the old values as further sources, which name the same registers as the
// destinations.
void CVorn4LIRInstruction::AddPartialWriteSources() {
    // The sources are added at most once: a second call finds them and returns.
    if (addedSourceCount_ || addedFixedSourceCount_ || !GetWrittenSlotCount())
        return;
    const bool isPredicated = IsPredicated();
    const auto isPartial = [&](const SWrittenSlot& slot) {
        return isPredicated || slot.GetEffectiveMask() != kAllChannels;
    };
    const auto isAdded = [&](uint32_t destination) {
        return !IsFixedRegisterWrittenSlot(destination);
    };

    // One partial write is enough to add sources for all eligible destinations. This keeps a fixed
    // order, by which FindOldValue and FindFixedOldValue find them again.
    bool isNeeded = false;
    for (uint32_t i = 0; i < fixedDestinationCount_; ++i)
        isNeeded |= isPartial(writtenSlots_[i]);
    for (uint32_t i = 0; i < destinationCount_; ++i)
        isNeeded |= isAdded(i) && isPartial(Destination(i));
    if (!isNeeded)
        return;

    const auto fill = [&](uint32_t readSlot, const SWrittenSlot& written) {
        SReadSlot& slot = readSlots_[readSlot];
        // The mask tells which channels of the old value matter. With a predicate any channel may
        // stay unwritten, so all count. Otherwise they are those the write leaves out: written
        // 0b0011 of 0b1111 needs 0b1100. A zero mask lets DropUnneededPartialWriteSources take the
        // registers away.
        slot.neededMask = !slot.count    ? 0
                          : isPredicated ? kAllChannels
                                         : written.GetEffectiveMask() ^ kAllChannels;
        CopyRegisters(RegistersOf(written).first(slot.count), RegistersOf(slot));
    };
    for (uint32_t i = 0; i < fixedDestinationCount_; ++i) {
        InsertFixedSourceEntry();
        ++addedFixedSourceCount_;
        fill(fixedSourceCount_ - 1, writtenSlots_[i]);
    }
    for (uint32_t i = 0; i < destinationCount_; ++i) {
        if (!isAdded(i))
            continue;
        // The new slot goes behind the last one and its registers behind the last register. No
        // capacity is checked here, so the arrays must have been made with room for them.
        readSlots_[GetReadSlotCount()] =
            SReadSlot{.offset = readRegisterCount_, .count = Destination(i).count};
        readRegisterCount_ += Destination(i).count;
        ++sourceCount_;
        ++addedSourceCount_;
        fill(GetReadSlotCount() - 1, Destination(i));
    }
}

uint32_t CVorn4LIRInstruction::CopyAddedSources(const CVorn4LIRInstruction& other) {
    const auto slots = other.ReadSlots().last(other.addedSourceCount_);
    uint32_t registerCount = readRegisterCount_;
    for (const SReadSlot& slot : slots)
        registerCount += slot.count;
    // The total is computed before anything is copied, so a refused request leaves the instruction
    // unchanged.
    if (addedSourceCount_ || slots.size() > GetWrittenSlotCount() ||
        registerCount > readRegisterCapacity_)
        return kInvalidRequest;
    for (const SReadSlot& slot : slots) {
        SReadSlot& copy = readSlots_[GetReadSlotCount()];
        copy = slot;
        // Everything in the slot is taken over, the needed mask included, except the offset, which
        // must point into this instruction's own array.
        copy.offset = readRegisterCount_;
        readRegisterCount_ += slot.count;
        ++sourceCount_;
        ++addedSourceCount_;
        CopyRegisters(other.RegistersOf(slot), RegistersOf(copy));
    }
    return kSuccess;
}

// Makes this instruction run on the channels for which `writer` produced `reg`, so that a copy of
// the register covers the same ones.
void CVorn4LIRInstruction::TakeChannelsOf(const CVorn4LIRInstruction& writer, uint32_t reg) {
    quarter_ = writer.quarter_;
    flags_ &= ~kNoMask;
    // A value that was written once for all channels must be copied for all of them. Other unmasked
    // values may be copied where only some channels run, and must not reach the rest.
    if (writer.passState.uniformMark == SPassState::kScalarForm) {
        flags_ |= kNoMask;
        // The mark makes a copy of this instruction's result do the same.
        passState.uniformMark = SPassState::kScalarForm;
        return;
    }
    for (const SWrittenSlot& slot : writer.WrittenSlots()) {
        const auto registers = writer.RegistersOf(slot);
        const auto position = std::ranges::find(registers, reg) - registers.begin();
        // In a 16 wide writer an odd position holds the upper half of a register pair and thus
        // another quarter. For registers a b, a keeps the writer's quarter and b takes that of
        // position 1. A register that was not found has a position equal to the size and is ruled
        // out.
        if (writer.simdWidth_ == 16 && position < std::ssize(registers) && position % 2)
            quarter_ = writer.GetQuarterAt(static_cast<uint32_t>(position));
    }
}

SReadSlot* CVorn4LIRInstruction::FindOldValue(uint32_t destination) {
    if (!addedSourceCount_ || IsFixedRegisterWrittenSlot(destination))
        return nullptr;
    // The added sources stand last, one for each destination outside the fixed register slots.
    // With 5 sources, 2 of them added, and destination 0 in a fixed register slot, destination 1
    // skips none and finds source 3.
    uint32_t source = sourceCount_ - addedSourceCount_;
    for (uint32_t i = 0; i < destination; ++i)
        source += !IsFixedRegisterWrittenSlot(i);
    return source < sourceCount_ ? &Source(source) : nullptr;
}

SReadSlot* CVorn4LIRInstruction::FindFixedOldValue(uint32_t destination) {
    return destination < addedFixedSourceCount_
               ? &readSlots_[fixedSourceCount_ - addedFixedSourceCount_ + destination]
               : nullptr;
}

// Records this instruction as the writer of its written registers and as a user of those it reads.
// An inactive table counts as success. A failure stops at once and leaves the earlier entries in
// the table.
uint32_t CVorn4LIRInstruction::AddToSSAMappingTable(CVorn4SSAMappingTable& table) {
    if (!table.IsActive())
        return kSuccess;
    for (uint32_t reg : WrittenRegisters()) {
        const uint32_t result = table.SetInstruction(reg, this);
        if (!Succeeded(result))
            return result;
    }
    for (uint32_t reg : ReadRegisters()) {
        const uint32_t result = table.AddUse(reg, this);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CVorn4LIRInstruction::RemoveFromSSAMappingTable(CVorn4SSAMappingTable& table) {
    if (!table.IsActive())
        return kSuccess;
    for (uint32_t reg : ReadRegisters()) {
        // The same register can stand in the list more than once, so the table is asked anew
        // before each removal.
        if (table.IsUse(reg, this))
            table.RemoveUse(reg, this);
    }
    for (uint32_t reg : WrittenRegisters()) {
        // Another instruction may have been recorded as the writer meanwhile, and its entry must
        // survive.
        if (table.GetInstruction(reg) == this)
            table.SetInstruction(reg, nullptr);
    }
    return kSuccess;
}

uint32_t CVorn4LIRInstruction::ReplaceSourceByImmediate(
    uint32_t source, uint32_t value, CVorn4SSAMappingTable& table) {
    return IsImmediate(source) ? kSuccess
                               : ChangeOperands(table, [&] { SetSourceImmediate(source, value); });
}

// Marks this instruction and, going backwards through the writers of what it reads, those it
// depends on, so that they run for all channels. When memory runs out, the ones reached so far
// stay marked.
uint32_t CVorn4LIRInstruction::MarkDependencyClosure(CVorn4SSAMappingTable& table) {
    Ktl::CQueue<uint32_t, CAllocator> pending;
    for (CVorn4LIRInstruction* instruction = this; instruction;) {
        // An instruction that is unmasked already, or lies in a uniform region, is not followed
        // further. Because the flag is set before the registers are queued, a cycle of
        // dependencies comes to an end.
        if (!instruction->passState.uniformRegion && !instruction->IsNoMask()) {
            instruction->flags_ |= kNoMask;
            for (uint32_t reg : instruction->ReadRegisters()) {
                if (!pending.Push(reg))
                    return kOutOfMemory;
            }
        }
        instruction = nullptr;
        // Registers for which the table knows no writer are skipped. The walk ends when the queue
        // is empty and no instruction was found.
        while (!instruction && !pending.IsEmpty())
            instruction = table.GetInstruction(pending.Pop());
    }
    return kSuccess;
}

namespace {

template <class TakeRegister>
void NumberFixedRegisterDestinations(CVorn4LIRInstruction& instruction, TakeRegister takeRegister) {
    // Calls `takeRegister` once for each register, in the order of the destinations. Destinations
    // outside the fixed register slots keep their numbers.
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        if (!instruction.IsFixedRegisterWrittenSlot(i))
            continue;
        for (uint32_t& reg : instruction.DestinationRegisters(i))
            reg = takeRegister();
    }
}

} // namespace

void CVorn4LIRInstruction::RenameWrittenRegisters(CVorn4ShaderSymbolTable& symbols) {
    NumberFixedRegisterDestinations(*this, [&] { return symbols.TakeRenumberedRegister(); });
}

void CVorn4LIRInstruction::NumberWrittenRegisters(CVorn4ShaderSymbolTable& symbols) {
    NumberFixedRegisterDestinations(*this, [&] { return symbols.TakeVirtualRegisters(); });
}

void CVorn4LIRInstruction::AssignSpareRegisters(const CVorn4ShaderSymbolTable& symbols) {
    // The index begins at 0 for each instruction but runs on across its destinations. Registers
    // within one instruction therefore get different indexes, while separate instructions use the
    // same ones again.
    NumberFixedRegisterDestinations(
        *this, [&, index = 0u]() mutable { return symbols.GetSpareRegister(index++); });
}

uint32_t CVorn4LIRInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet&, const CRegisterSet&, CVorn4SSAMappingTable& table) {
    bool isRecorded = true;
    const auto drop = [&](SReadSlot& slot) {
        if (slot.neededMask || !slot.count)
            return;
        // The mapping table must forget the registers while the instruction still names them.
        if (isRecorded)
            RemoveFromSSAMappingTable(table);
        // The instruction is taken out of the table once, before the first drop, and stays out
        // until the end.
        isRecorded = false;
        DropRegisters(slot);
    };
    // Only the registers go. The emptied slots remain, so the counts of added sources and the
    // search in FindOldValue still hold.
    for (uint32_t i = 0; i < addedSourceCount_; ++i)
        drop(Source(sourceCount_ - 1 - i));
    for (uint32_t i = 0; i < addedFixedSourceCount_; ++i)
        drop(readSlots_[fixedSourceCount_ - 1 - i]);
    // The remaining operands are recorded again only when something was dropped. Otherwise the
    // table was never touched.
    return isRecorded ? kSuccess : AddToSSAMappingTable(table);
}

} // namespace Dovr3D
