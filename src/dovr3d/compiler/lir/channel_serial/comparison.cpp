/*
 * Describes comparisons and the discards of pixels built on them: their operands, what passes may
 * do with them, their value numbering key and their simplification. SetUpOperands lays out the
 * slots that the other methods index. The condition is kept apart from the sources, so whatever
 * exchanges the two must mirror it too; Simplify relies on SwapSources for that when it moves a
 * constant.
 */
#include "dovr3d/compiler/lir/channel_serial/comparison.h"

#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

using enum EAluOpcode;

uint32_t CVorn6CSComparisonInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EAluOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, bool hasRegisterDestination, CVorn6CSComparisonInstruction*& out) {
    return CreateInstructionFor<CVorn6CSComparisonInstruction>(descriptor, out, pool, descriptor,
        opcode, simdWidth, registerCount, hasRegisterDestination);
}

CVorn4CSComparisonInstruction::CVorn4CSComparisonInstruction(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EAluOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, bool hasRegisterDestination)
    : CWithSourceModifiers(pool, EInstructionKind::ChannelSerialComparison,
          static_cast<uint32_t>(opcode), simdWidth),
      descriptor_(descriptor), registerCount_(registerCount),
      hasRegisterDestination_(hasRegisterDestination) {}

uint32_t CVorn6CSComparisonInstruction::SetUpOperands() {
    SOperandCounts counts;
    // The kill forms must be told apart before the IsDiscard branch, because the range of
    // IsDiscard includes DISCARD_KILLPIX_PREDICATED, which would otherwise get three sources.
    const bool isKill = Is(DISCARD_KILLPIX) || Is(DISCARD_KILLPIX_PREDICATED);
    if (IsComparison()) {
        // The register destination is optional: the bool counts as 0 or 1 slots.
        counts = {.sources = 2, .fixedDestinations = 1, .destinations = HasRegisterDestination()};
    } else if (Is(DISCARD_KILLPIX_PREDICATED)) {
        counts = {.fixedSources = 2, .sources = 1, .destinations = 2};
    } else if (isKill) {
        counts = {.sources = 2, .destinations = 2};
    } else if (IsDiscard()) {
        counts = {.sources = 3, .fixedDestinations = 1, .destinations = 1};
    } else {
        return kInvalidRequest;
    }
    // Any source may be an immediate. The tables must exist before registers are counted for each
    // slot below, and the register arrays come last, when these counts are known.
    counts.immediates = counts.sources;
    const uint32_t result = AllocateOperandTables(counts);
    if (!Succeeded(result))
        return result;
    // Pixel masks have one register, however wide the instruction is.
    for (uint32_t i = 0; i < counts.sources; ++i)
        SetSourceRegisterCount(i, isKill || i == 2 ? 1 : GetRegisterCount());
    // Only a comparison writes a value for each channel; the destinations of discards take one
    // register each.
    for (uint32_t i = 0; i < counts.destinations; ++i)
        SetDestinationRegisterCount(i, IsComparison() ? GetRegisterCount() : 1);
    return AllocateRegisterArrays();
}

// ---- What kind of instruction it is

bool CVorn4CSComparisonInstruction::IsComparison() const {
    return IsBetween(GetAluOpcode(), FCMP, UBCMP);
}

bool CVorn4CSComparisonInstruction::IsDiscard() const {
    return IsBetween(GetAluOpcode(), DISCARD_FCMP, DISCARD_KILLPIX_PREDICATED);
}

// Commutative only together with the condition: a < b may become b > a, which is why sources are
// to be exchanged through SwapSources.
bool CVorn4CSComparisonInstruction::IsCommutative() const {
    return Is(FCMP) || IsBetween(GetAluOpcode(), ICMP, USCMP) ||
           IsBetween(GetAluOpcode(), DISCARD_FCMP, DISCARD_UCMP);
}

bool CVorn4CSComparisonInstruction::IsPlainComputation() const {
    return !IsDiscard() && CVorn4LIRInstruction::IsPlainComputation();
}

// A discard always reports a conflict, whatever its operands are.
bool CVorn4CSComparisonInstruction::HasSourceDestinationConflict() const {
    return IsDiscard() || CVorn4LIRInstruction::HasSourceDestinationConflict();
}

bool CVorn4CSComparisonInstruction::HasExtraWrittenSlots() const {
    return !IsBetween(GetAluOpcode(), DISCARD_FCMP, DISCARD_UCMP) &&
           CVorn4LIRInstruction::HasExtraWrittenSlots();
}

// ---- Operands

uint32_t CVorn4CSComparisonInstruction::SwapSources(uint32_t first, uint32_t second) {
    const uint32_t result = ExchangeModifiedSources(first, second);
    // The condition stays as it is when the exchange failed or when both numbers name the same
    // source, since nothing has moved then.
    if (Succeeded(result) && first != second)
        comparison_ = Mirror(comparison_);
    return result;
}

uint32_t CVorn4CSComparisonInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    // The header must really be the start of a key of this type. The bits below are only added
    // with "or", so the key has to arrive with these fields zero.
    auto& key = static_cast<SVorn6CSComparisonValueNumberingHashKey&>(header);
    key.isPredicateInverted = isPredicateInverted_;
    key.hasRegisterDestination = hasRegisterDestination_;
    for (uint32_t i = 0; i < GetSourceCount(); ++i) {
        // Bit i stands for source i: if both sources of a comparison are negated, this is 3.
        // Instructions that differ only in modifiers or condition thus get different keys.
        key.negatedSources |= uint32_t{IsSourceNegated(i)} << i;
        key.absoluteSources |= uint32_t{IsSourceAbsolute(i)} << i;
    }
    key.comparison = static_cast<uint32_t>(comparison_);
    return FillSourceKey(*this, key);
}

// Moves an immediate to source 1, the only place for it. Comparisons are never decided here: the
// readers of their flag would not learn of it.
uint32_t CVorn4CSComparisonInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    replacement = nullptr;
    const SAluOperation& operation = GetAluOperation(GetAluOpcode());
    // Instructions with added sources, plain or fixed, are left as they are.
    if (operation.form == EAluForm::None || GetAddedSourceCount() || GetAddedFixedSourceCount())
        return kSuccess;
    const bool isByte = operation.type == EUType::B || operation.type == EUType::UB;
    const auto first = GetConstant(0, operation.type, known);
    const auto second = GetConstant(1, operation.type, known);
    // A constant in source 1 settles the matter, even if source 0 is constant too. Bytes stay in
    // their register, as there are no immediates of a byte.
    if (second)
        return isByte ? kSuccess : ReplaceSourceByImmediate(1, *second, table);
    // From here only source 0 can be constant, and it helps only if the sources may change places.
    // A deferred comparison is left alone, because the exchange would mirror its condition.
    if (!first || !IsCommutative() || comparison_ == kDeferredComparison)
        return kSuccess;
    // For 5 < x the constant first becomes the immediate of source 0; the exchange then makes it x
    // > 5. If the replacement fails, nothing is exchanged.
    const uint32_t result = ReplaceSourceByImmediate(0, *first, table);
    return Succeeded(result) ? SwapSources(0, 1) : result;
}

} // namespace Dovr3D
