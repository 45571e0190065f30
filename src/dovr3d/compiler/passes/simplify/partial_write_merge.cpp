/*
 * Joins two partial writes of one vector when they do the same operation and the second is the
 * only reader of the first. MergePartialWrites finds the pair through the use list of the first
 * write's result; CPartialWriteMerge then compares the two and, if CanMerge agrees, lets Merge
 * widen the second write to the components of both. CanMerge changes nothing, and Merge relies on
 * what it has checked. The first write's work thereby moves down to the place of the second, which
 * SSA form allows, as the registers it reads have a single writer.
 */
#include "dovr3d/compiler/passes/simplify/partial_write_merge.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// The old value, the vector whose unwritten components are kept, is the last source. That holds
// for instructions that pass IsPartialWrite; with no source at all the subtraction would wrap
// around.
uint32_t GetOldValue(const CVorn4LIRInstruction& write) {
    return write.GetSourceCount() - 1;
}

class CPartialWriteMerge {
public:
    CPartialWriteMerge(
        CVorn4CPALUInstruction& first, CVorn4LIRInstruction& second, CVorn4SSAMappingTable& table)
        : first_(first), second_(second), table_(table),
          firstMask_(first.Destination(0).GetEffectiveMask()),
          secondMask_(second.Destination(0).GetEffectiveMask()) {}

    bool CanMerge() const;
    uint32_t Merge();

private:
    bool HaveSameOperation() const;
    bool HaveSameSource(uint32_t source) const;
    bool FindsSameValue(uint32_t source) const;
    uint8_t GetSwizzle(uint32_t source) const;

    CVorn4CPALUInstruction& first_;
    CVorn4LIRInstruction& second_;
    CVorn4SSAMappingTable& table_;
    // Copied at the start, as Merge overwrites the masks of the second write.
    const uint8_t firstMask_;
    const uint8_t secondMask_;
};

bool CPartialWriteMerge::CanMerge() const {
    // Nobody needs components that the second write does not keep: the first write is then dead
    // code.
    const uint8_t kept = second_.Source(GetOldValue(second_)).neededMask;
    // Say the first write has x and y (0b0011), the second z (0b0100), and x, y and w of the old
    // value are needed (0b1011): the masks do not meet, and what the first one writes is kept.
    // HaveSameOperation also makes the source counts equal, on which the loop below relies.
    if ((firstMask_ & secondMask_) || (firstMask_ & ~kept) || !HaveSameOperation())
        return false;
    // In that example w (0b1000) is left. It comes from neither write, so it must be found in what
    // the first one kept, because Merge turns that into the old value of the joint write.
    const uint8_t older = kept & ~firstMask_;
    if (older && GetKeptValue(first_, older).empty())
        return false;
    for (uint32_t i = 0; i < GetOldValue(first_); ++i) {
        if (!HaveSameSource(i))
            return false;
    }
    return true;
}

bool CPartialWriteMerge::HaveSameOperation() const {
    const auto fixed = first_.ReadSlots().first(first_.GetFixedSourceCount());
    const auto otherFixed = second_.ReadSlots().first(second_.GetFixedSourceCount());
    // Each component must read its own component of a flag, so that the same one decides whichever
    // write it belongs to.
    const auto isSameFlag = [&](const SReadSlot& slot, const SReadSlot& other) {
        return slot.swizzle == kIdentitySwizzle && other.swizzle == kIdentitySwizzle &&
               std::ranges::equal(first_.RegistersOf(slot), second_.RegistersOf(other));
    };
    // Saturation, predicate inversion and flags hold for a whole instruction, so one joint write
    // could not keep two different settings.
    return second_.GetKind() == first_.GetKind() && second_.GetOpcode() == first_.GetOpcode() &&
           second_.GetSourceCount() == first_.GetSourceCount() &&
           second_.IsPredicateInverted() == first_.IsPredicateInverted() &&
           second_.IsDestinationSaturated(0) == first_.IsDestinationSaturated(0) &&
           second_.GetFlags() == first_.GetFlags() && CoverSameChannels(second_, first_) &&
           std::ranges::equal(fixed, otherFixed, isSameFlag);
}

bool CPartialWriteMerge::HaveSameSource(uint32_t source) const {
    const SReadSlot& slot = first_.Source(source);
    const SReadSlot& other = second_.Source(source);
    const bool isGeneration6 = first_.GetPlatformDescriptor().renderCoreGeneration == kGeneration6;
    // A source without registers, such as an immediate, does not match. Modifiers and subregister
    // belong to the source as a whole and must agree, while swizzles may differ, as GetSwizzle
    // joins them by component.
    return slot.count && slot.count == other.count && slot.isScalar == other.isScalar &&
           slot.isReplicatedVector == other.isReplicatedVector &&
           slot.subRegister == other.subRegister &&
           first_.IsSourceNegated(source) == second_.IsSourceNegated(source) &&
           first_.IsSourceAbsolute(source) == second_.IsSourceAbsolute(source) &&
           // On generation 6 mathematical functions know no swizzles.
           !(isGeneration6 && first_.IsExtendedMath() && GetSwizzle(source) != kIdentitySwizzle) &&
           FindsSameValue(source);
}

// Whether the second write finds what it reads in the register that the first one reads as well.
// Often that is an earlier state of the same vector.
bool CPartialWriteMerge::FindsSameValue(uint32_t source) const {
    const auto registers = first_.SourceRegisters(source);
    const auto otherRegisters = second_.SourceRegisters(source);
    if (std::ranges::equal(registers, otherRegisters))
        return true;
    const SReadSlot& other = second_.Source(source);
    if (registers.size() != 1 || other.isScalar || other.isReplicatedVector)
        return false;
    // What counts is what the second write reads for its own components: with mask 0b1100 and
    // selectors x and y for z and w, components x and y (0b0011) are traced.
    const uint8_t components = SelectComponents(other.swizzle, secondMask_);
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(components >> i & 1))
            continue;
        const auto wanted = FindOrigin(table_, {otherRegisters[0], i}, second_.GetQuarter());
        const auto found = FindOrigin(table_, {registers[0], i}, second_.GetQuarter());
        // An unknown origin counts as a difference, even if it is unknown for both registers.
        if (!wanted || found != wanted)
            return false;
    }
    return true;
}

// Takes each component's selector, two bits wide, from the write that writes it. If the first
// writes x and y with selectors 0 and 1, and the second z and w with 1 and 1, the result is 0x54
// before it is simplified. Components that neither writes get the first one's selector, but are
// not in the mask for SimplifySwizzle.
uint8_t CPartialWriteMerge::GetSwizzle(uint32_t source) const {
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < 4; ++i) {
        const CVorn4LIRInstruction& write = secondMask_ >> i & 1 ? second_ : first_;
        swizzle |= GetSelector(write.Source(source).swizzle, i) << (2 * i);
    }
    return SimplifySwizzle(swizzle, firstMask_ | secondMask_);
}

// Call it only after CanMerge has returned true. The first write leaves the table but keeps its
// operands, from which the second one still copies its sources and, if needed, the old value.
uint32_t CPartialWriteMerge::Merge() {
    first_.RemoveFromSSAMappingTable(table_);
    return second_.ChangeOperands(table_, [&] {
        uint32_t result = kSuccess;
        for (uint32_t i = 0; i < GetOldValue(second_) && Succeeded(result); ++i) {
            second_.Source(i).swizzle = GetSwizzle(i);
            result = second_.CopySource(first_, i, i);
        }
        const uint8_t mask = firstMask_ | secondMask_;
        second_.Destination(0).writeMask = second_.Destination(0).liveMask = mask;

        SReadSlot& old = second_.Source(GetOldValue(second_));
        // Taking 0b0111 out of a needed 0b1011 leaves w, which now comes from the first write's
        // old value. If nothing is left, the source gives up its registers, so that no older
        // vector is read for nothing.
        old.neededMask &= ~mask;
        if (old.neededMask && Succeeded(result))
            return CVorn4LIRInstruction::CopyRegisters(
                first_.SourceRegisters(GetOldValue(first_)), second_.RegistersOf(old));
        second_.DropRegisters(old);
        return result;
    });
}

// Whether the instruction writes one vector and leaves some of its components alone.
bool IsPartialWrite(const CVorn4LIRInstruction& instruction) {
    // The one added source is the old value that GetOldValue expects at the end.
    return instruction.GetDestinationCount() == 1 && !instruction.GetFixedDestinationCount() &&
           instruction.GetAddedSourceCount() == 1 && !instruction.GetAddedFixedSourceCount() &&
           instruction.Destination(0).count == 1;
}

} // namespace

uint32_t MergePartialWrites(
    CVorn4CPALUInstruction& write, CVorn4SSAMappingTable& table, bool& merged) {
    merged = false;
    // IsPartialWrite has to come first, as it makes sure that GetOldValue has a source to count.
    // An old value at index 0 means that there are no operands to compare.
    if (!IsPartialWrite(write) || write.IsPredicated() || write.IsDotProduct() ||
        write.IsImmediateForm() || GetOldValue(write) == 0)
        return kSuccess;
    const uint32_t result = write.DestinationRegisters(0)[0];
    CVorn4LIRInstruction* const reader =
        table.GetUseCount(result) == 1 ? table.GetUse(result, 0) : nullptr;
    // The reader must take the result as its old value. If it used it as an operand, it would need
    // the first write finished before its own operation.
    if (!reader || !IsPartialWrite(*reader) ||
        !std::ranges::equal(
            reader->SourceRegisters(GetOldValue(*reader)), write.DestinationRegisters(0)))
        return kSuccess;
    CPartialWriteMerge merge(write, *reader, table);
    if (!merge.CanMerge())
        return kSuccess;
    merged = true;
    return merge.Merge();
}

} // namespace Dovr3D
