// Compares the components of two vectors of vertex, geometry, hull and domain shaders. Fixed
// destination 0 is the flag that is written; destination 0, if the instruction has one, gets all
// ones where the comparison holds, else 0. An immediate is source 1.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CPComparisonInstruction : public CVorn4LIRInstruction {
public:
    // FCMP, FCMPN, ICMP, UCMP and VFCMP, whose source 1 is a packed vector.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, bool hasRegisterDestination,
        CVorn4CPComparisonInstruction*& out);
    CVorn4CPComparisonInstruction(CMultiPoolAllocator& pool, EParallelOpcode opcode,
        uint32_t simdWidth, bool hasRegisterDestination);

    EParallelOpcode GetParallelOpcode() const { return static_cast<EParallelOpcode>(GetOpcode()); }
    bool HasRegisterDestination() const { return hasRegisterDestination_; }

    // None leaves the comparison as it is.
    void SetConditionalModifier(EComparison comparison) {
        if (comparison != EComparison::None)
            comparison_ = comparison;
    }
    EComparison GetConditionalModifier() const { return comparison_; }

    bool IsCommutative() const override;
    bool UsesWriteMask(uint32_t destination, bool isFixed) const override {
        return isFixed || !IsFixedRegisterWrittenSlot(destination);
    }
    // What is compared and what is written have the same mask.
    bool SupportsComponentMask(uint32_t destination, bool isFixed) const override {
        return !hasRegisterDestination_ && UsesWriteMask(destination, isFixed);
    }

    void SetSourceNegate(uint32_t source, bool negate) override {
        if (source < kMostSources)
            isNegated_[source] = negate;
    }
    bool IsSourceNegated(uint32_t source) const override {
        return source < kMostSources && isNegated_[source];
    }
    void SetSourceAbsolute(uint32_t source, bool absolute) override {
        if (source < kMostSources)
            isAbsolute_[source] = absolute;
    }
    bool IsSourceAbsolute(uint32_t source) const override {
        return source < kMostSources && isAbsolute_[source];
    }
    // Turns the comparison round as well.
    uint32_t SwapSources(uint32_t first, uint32_t second) override;

    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    // Only makes immediates of constants.
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    static constexpr uint32_t kMostSources = 3;

    uint32_t SetUpOperands() override;

private:
    EComparison comparison_ = EComparison::NotEqual;
    bool hasRegisterDestination_;
    bool isNegated_[kMostSources] = {};
    bool isAbsolute_[kMostSources] = {};
};

} // namespace Dovr3D
