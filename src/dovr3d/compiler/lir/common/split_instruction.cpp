/*
 * Lowers a split to one copy: the source's registers and those of the destinations form two lists
 * in the same order, so the register at index i of one goes to index i of the other. SetUpOperands
 * lays this out, and the liveness methods rely on it. RecordLiveWrittenRegisters has to run first,
 * as it fills the mask of unread parts that the other two consult; DropUnneededPartialWriteSources
 * then shortens both lists together and clears the mask.
 */
#include "dovr3d/compiler/lir/common/split_instruction.h"

#include <algorithm>

#include "dovr3d/compiler/lir/native_emitter.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"

namespace Dovr3D {

using enum ECommonOpcode;

uint32_t CVorn4CommonSplitInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, ECommonOpcode opcode, uint32_t simdWidth,
    const SRegisterGroup& group, CVorn4CommonSplitInstruction*& out) {
    return CreateInstructionFor<CVorn4CommonSplitInstruction>(
        descriptor, out, pool, opcode, simdWidth, group);
}

CVorn4CommonSplitInstruction::CVorn4CommonSplitInstruction(CMultiPoolAllocator& pool,
    ECommonOpcode opcode, uint32_t simdWidth, const SRegisterGroup& group)
    : CVorn4LIRInstruction(pool, EInstructionKind::Split, static_cast<uint32_t>(opcode), simdWidth),
      group_(group) {}

uint32_t CVorn4CommonSplitInstruction::SetUpOperands() {
    // The group is checked before GetPartCount divides by registersPerPart, which may be 0. A
    // valid group of 6 registers with 2 per part gives 3 destinations of 2 registers.
    if (!group_.IsValid() || (!Is(CHANNELSPLITREG) && !Is(SIMDSPLITREG)))
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables(
        {.sources = 1, .destinations = group_.GetPartCount(), .immediates = 1});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, group_.registerCount);
    for (SWrittenSlot& part : WrittenSlots())
        part.count = group_.registersPerPart;
    return AllocateRegisterArrays();
}

uint32_t CVorn4CommonSplitInstruction::GetMaskedPlacement(uint32_t destination) const {
    if (Is(CHANNELSPLITREG))
        return CVorn4LIRInstruction::GetMaskedPlacement(destination);
    const uint32_t quarter = GetQuarter();
    if (GetSimdWidth() != 16)
        return kQuarterPlacement;
    // In quarter 0 the two halves get kQuarterPlacement and the value after it, in quarter 2 they
    // get kQuarterPlacement + 2 and + 3. From other quarters a dispatch of 16 cannot be halved
    // this way.
    return quarter == 0 || quarter == 2 ? kQuarterPlacement + quarter + (destination != 0)
                                        : kWholePlacement;
}

void CVorn4CommonSplitInstruction::UpdateNonMultipleSet(
    uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const {
    // A copy keeps its value, so parts of a source that is known to be a multiple of the divisor
    // add nothing to the set.
    if (!IsSourceKnownMultiple(0, divisor, nonMultiples))
        CVorn4LIRInstruction::UpdateNonMultipleSet(divisor, nonMultiples, changed);
}

uint32_t CVorn4CommonSplitInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable&, CVorn4RegImmedMap& known) {
    replacement = nullptr;
    return PassOnImmediates(known);
}

uint32_t CVorn4CommonSplitInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    const uint32_t result = CVorn4LIRInstruction::GetValueNumberingHashKey(header);
    if (!Succeeded(result))
        return result;
    auto& key = static_cast<SVorn4CommonSplitValueNumberingHashKey&>(header);
    // The value-numbering key has no room for an immediate.
    if (GetImmediateMask() || !FillKeyField(key.readRegisters, ReadRegisters()))
        return kInvalidRequest;
    key.registerCount = Source(0).count;
    // Keeps a split that may give up parts apart from one that has to keep them all.
    key.dropsUnusedParts = dropsUnusedParts_;
    key.opcode = GetOpcode();
    return kSuccess;
}

uint32_t CVorn4CommonSplitInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    emitter.CopyRegisters(WrittenRegisters(), ReadRegisters());
    return emitter.GetResult();
}

// ---- Parts that nobody reads. Source and destinations hold the same registers in the same order.

bool CVorn4CommonSplitInstruction::IsAddedDestinationSourceUnused(
    uint32_t source, uint32_t index) const {
    // `index` counts registers, not parts: with 2 registers per part, index 5 belongs to part 2.
    return source == 0 && IsUnused(index / group_.registersPerPart);
}

void CVorn4CommonSplitInstruction::RecordLiveWrittenRegisters(const CRegisterSet& live) {
    if (!TracksUnusedParts())
        return;
    unusedParts_ = 0;
    // Parts from the 65th on have no bit in the mask and therefore always count as read.
    for (uint32_t i = 0; i < std::min(GetDestinationCount(), 64u); ++i) {
        const SWrittenSlot& part = Destination(i);
        // Another split of the same group may read the part, too.
        const bool isReadAgain =
            std::ranges::any_of(ReadRegisters().subspan(part.offset, part.count),
                [&](uint32_t reg) { return live.IsSet(reg); });
        if (!IsDestinationIn(i, live) && !isReadAgain)
            unusedParts_ |= uint64_t{1} << i;
    }
}

uint32_t CVorn4CommonSplitInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet&, const CRegisterSet&, CVorn4SSAMappingTable& table) {
    if (!unusedParts_)
        return kSuccess;
    return ChangeOperands(table, [&] {
        // Going from the last part to the first keeps the offsets of the parts still to come.
        // Within a part the offset stays the same, because the next register moves down into it:
        // if part 1 of three pairs is unread, index 2 is removed twice. A part that is already
        // empty is passed over.
        for (uint32_t i = GetDestinationCount(); i-- > 0;) {
            const SWrittenSlot& part = Destination(i);
            while (IsUnused(i) && part.count) {
                RemoveReadRegister(part.offset);
                RemoveWrittenRegister(part.offset);
            }
        }
        unusedParts_ = 0;
    });
}

} // namespace Dovr3D
