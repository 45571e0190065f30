// Compares two values of pixel and compute shaders in each channel.
//
//     FCMP … UBCMP               write a flag, fixed destination 0, and may write a register too:
//                                all ones where the comparison holds, else 0
//     DISCARD_FCMP … _UCMP       drop the pixels for which the comparison holds. Source 2 has the
//                                pixel mask, destination 0 gets the new one, fixed destination 0
//                                is a flag to work with
//     DISCARD_KILLPIX            drops what the sampler has killed: source 0 has the pixel mask,
//                                source 1 a mask of those that stay
//     DISCARD_KILLPIX_PREDICATED drops pixels where the predicate, fixed source 1, holds and fixed
//                                source 0 does not; source 0 has the pixel mask
//
// The last two have a register to work with as destination 1. An immediate is source 1.
//
// The base class serves the comparison of doubles, too.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/modifier_bases.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CSComparisonInstruction : public CWithSourceModifiers<CVorn4LIRInstruction, 3> {
public:
    EAluOpcode GetAluOpcode() const { return static_cast<EAluOpcode>(GetOpcode()); }
    // No caller reaches this.
    const SPlatformDescriptor& GetPlatformDescriptor() const { return descriptor_; }

    // Sets what the instruction tests; EComparison::None changes nothing.
    void SetConditionalModifier(EComparison comparison) {
        if (comparison != EComparison::None)
            comparison_ = comparison;
    }
    EComparison GetConditionalModifier() const { return comparison_; }

    bool IsUnconditionalResult() const override { return true; }
    bool IsComparison() const override;
    bool IsDiscard() const override;
    bool IsCommutative() const override;
    bool ClobbersAccumulator() const override { return false; }
    bool IsPlainComputation() const override;
    bool HasSourceDestinationConflict() const override;
    // A discard changes the pixel mask in the header and copies the header's other elements.
    bool WritesAllChannels(uint32_t destination) const override {
        return IsDiscard() || CVorn4LIRInstruction::WritesAllChannels(destination);
    }
    bool HasExtraWrittenSlots() const override;

    void SetPredicateInverse(bool isInverted) override { isPredicateInverted_ = isInverted; }
    bool IsPredicateInverted() const override { return isPredicateInverted_; }
    // Swapping the sources turns the comparison round as well.
    uint32_t SwapSources(uint32_t first, uint32_t second) override;

    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    // Replaces constant sources by immediates, and does no more.
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;

protected:
    CVorn4CSComparisonInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool hasRegisterDestination);

    uint32_t GetRegisterCount() const { return registerCount_; }
    bool HasRegisterDestination() const { return hasRegisterDestination_; }

private:
    SPlatformDescriptor descriptor_;
    uint32_t registerCount_;
    EComparison comparison_ = EComparison::NotEqual;
    bool hasRegisterDestination_;
    bool isPredicateInverted_ = false;
};

// Serves the comparisons of all generations, except those of doubles.
class CVorn6CSComparisonInstruction final : public CVorn4CSComparisonInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool hasRegisterDestination,
        CVorn6CSComparisonInstruction*& out);
    CVorn6CSComparisonInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool hasRegisterDestination)
        : CVorn4CSComparisonInstruction(
              pool, descriptor, opcode, simdWidth, registerCount, hasRegisterDestination) {}

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
