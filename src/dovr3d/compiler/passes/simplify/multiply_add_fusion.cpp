/*
 * Turns a sum with a product among its terms into one multiply-add. The sum is checked first, then
 * its two terms are traced to their definitions in turn, and the first suitable product is fused.
 * The new instruction goes into the replacement, while the sum and the product themselves are only
 * read. Where nothing fits, the replacement stays as it was and the result is still success.
 */
#include "dovr3d/compiler/passes/simplify/multiply_add_fusion.h"

#include <algorithm>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/replacement.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// A vector that is the same for all vertices is best read where it stands, which an instruction
// with three sources can do for one component only.
bool KeepsVectorReplication(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& instruction, uint32_t source) {
    if (!IsVectorInstruction(instruction))
        return true;
    const SReadSlot& slot = instruction.Source(source);
    // Takes the first register without a check, so callers must have made sure that the source has
    // registers.
    const CVorn4LIRInstruction* writer =
        table.GetInstruction(instruction.SourceRegisters(source)[0]);
    return IsReplicated(slot.swizzle) ||
           !(slot.isReplicatedVector || (writer && writer->IsReplicateVector()));
}

class CMultiplyAddFusion {
public:
    CMultiplyAddFusion(const CVorn4LIRInstruction& sum, CReplacement& replacement)
        : sum_(sum), replacement_(replacement), table_(replacement.GetSSAMappingTable()) {}

    uint32_t Run();

private:
    bool CanFuse() const;
    bool CanFuse(const SDefinition& product) const;
    bool IsReadElsewhere(const SDefinition& product) const;
    uint32_t Build(const SDefinition& product, uint32_t term);

    const CVorn4LIRInstruction& sum_;
    CReplacement& replacement_;
    const CVorn4SSAMappingTable& table_;
};

uint32_t CMultiplyAddFusion::Run() {
    if (!CanFuse())
        return kSuccess;
    // For ab + cd with both products suitable, term 0 wins: ab is fused and cd remains as the
    // operand that is added.
    for (uint32_t term = 0; term < 2; ++term) {
        const SDefinition product =
            TraceSourceDefinition(table_, sum_, term, sum_.Destination(0).GetEffectiveMask());
        if (CanFuse(product))
            return Build(product, term);
    }
    return kSuccess;
}

bool CMultiplyAddFusion::CanFuse() const {
    const auto first = sum_.SourceRegisters(0);
    const auto second = sum_.SourceRegisters(1);
    // If both terms of the sum are the same product, it has to be computed all the same, so nothing
    // is gained.
    return !sum_.IsPredicated() && !first.empty() && !second.empty() &&
           std::ranges::find_first_of(first, second) == first.end() &&
           KeepsVectorReplication(table_, sum_, 0) && KeepsVectorReplication(table_, sum_, 1);
}

bool CMultiplyAddFusion::CanFuse(const SDefinition& product) const {
    const CVorn4LIRInstruction* const producer = product.producer;
    const SCommonOperation& operation = sum_.IsDoublePrecision() ? kDoubleMultiply : kMultiply;
    // The order matters: the producer is used only after Computes has accepted it, and the counts
    // are tested before KeepsVectorReplication asks for a first register. The walk over all
    // readers comes last.
    return Computes(producer, operation) && IsPlainResult(*producer) &&
           CoverSameChannels(*producer, sum_) && producer->Source(0).count &&
           producer->Source(1).count && KeepsVectorReplication(table_, *producer, 0) &&
           KeepsVectorReplication(table_, *producer, 1) && !IsReadElsewhere(product);
}

// Whether others need the product, so that it has to be computed anyway.
bool CMultiplyAddFusion::IsReadElsewhere(const SDefinition& product) const {
    const CVorn4LIRInstruction& producer = *product.producer;
    const uint32_t reg = producer.DestinationRegisters(0)[0];
    const uint8_t written = producer.Destination(0).GetEffectiveMask();
    for (uint32_t i = 0; i < table_.GetUseCount(reg); ++i) {
        const CVorn4LIRInstruction& reader = *table_.GetUse(reg, i);
        if (&reader == &sum_)
            continue;
        // A reader counts only if its swizzle selects a component that the product writes: with
        // 0x1 written, a reader that selects 0x2 is no obstacle. Added sources are not considered.
        for (uint32_t k = 0; k < reader.GetSourceCount() - reader.GetAddedSourceCount(); ++k) {
            const auto registers = reader.SourceRegisters(k);
            if (std::ranges::find(registers, reg) != registers.end() &&
                (SelectComponents(reader.Source(k).swizzle, kAllChannels) & written))
                return true;
        }
    }
    return false;
}

// A double has two components. Where only one of the two doubles is written, the other repeats it.
constexpr uint8_t KeepPairs(uint32_t swizzle, uint8_t mask) {
    constexpr uint8_t kFirst = 0x3, kSecond = 0xC;
    constexpr uint32_t kTwice = 0x11;
    const bool isWhole = (mask & kFirst) && (mask & kSecond);
    // For the swizzle 0xE4, mask 0x3 keeps the low half 0x4 and gives 0x44, mask 0xC keeps 0xE and
    // gives 0xEE, and a mask that touches both halves leaves 0xE4. The product is at most 0xF *
    // 0x11 = 0xFF, so it fits the result.
    return isWhole ? swizzle : (mask & kFirst ? swizzle & 0xF : swizzle >> 4) * kTwice;
}

uint32_t CMultiplyAddFusion::Build(const SDefinition& product, uint32_t term) {
    const CVorn4LIRInstruction& producer = *product.producer;
    uint32_t result =
        replacement_.Create(sum_, sum_.IsDoublePrecision() ? kDoubleMultiplyAdd : kMultiplyAdd);
    if (!Succeeded(result))
        return result;
    CVorn4LIRInstruction& fused = replacement_.GetSuccessor();
    const uint8_t mask = sum_.Destination(0).GetEffectiveMask();
    // The factors become sources 0 and 1. The swizzle is set after the copy, because the sum may
    // select from the product, which in turn selects from its factors.
    for (uint32_t factor = 0; factor < 2 && Succeeded(result); ++factor) {
        result = CopyOperand(producer, factor, fused, factor);
        const uint8_t swizzle =
            ComposeSwizzles(product.swizzle, producer.Source(factor).swizzle, mask);
        fused.Source(factor).swizzle =
            sum_.IsDoublePrecision() ? KeepPairs(swizzle, mask) : swizzle;
        // |ab| = |a| |b|
        if (sum_.IsSourceAbsolute(term)) {
            // The magnitude makes the factor's own sign irrelevant, so a negation that came with
            // the copy has to be cleared.
            fused.SetSourceAbsolute(factor, true);
            fused.SetSourceNegate(factor, false);
        }
    }
    // Only one factor changes sign, since -(ab) = (-a)b and negating both would cancel out. It is
    // a toggle, so a factor that was negated already becomes positive. It must follow the loop,
    // which would clear it: -|ab| becomes (-|a|)|b|.
    if (sum_.IsSourceNegated(term))
        fused.SetSourceNegate(0, !fused.IsSourceNegated(0));
    // If the product was allowed partial precision, the fused instruction is too, whatever the
    // sum's own flags say.
    fused.SetFlags(fused.GetFlags() | (producer.GetFlags() & kPartialPrecision));
    // The other term is 1 for term 0 and 0 for term 1; it becomes source 2, the one that is added.
    return Succeeded(result) ? CopyOperand(sum_, 1 - term, fused, 2) : result;
}

} // namespace

uint32_t FuseMultiplyAdd(const CVorn4LIRInstruction& sum, CReplacement& replacement) {
    return CMultiplyAddFusion(sum, replacement).Run();
}

} // namespace Dovr3D
