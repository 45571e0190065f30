// Compares the components of two vectors of vertex, geometry, hull and domain shaders. Fixed
// destination 0 is the flag that is written; destination 0, if the instruction has one, gets all
// ones where the comparison holds, else 0. An immediate is source 1.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/modifier_bases.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CPComparisonInstruction : public CWithSourceModifiers<CVorn4LIRInstruction, 3> {
public:
    // The opcodes are FCMP, FCMPN, ICMP, UCMP and VFCMP, whose source 1 is a packed vector.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, bool hasRegisterDestination,
        CVorn4CPComparisonInstruction*& out);
    CVorn4CPComparisonInstruction(CMultiPoolAllocator& pool, EParallelOpcode opcode,
        uint32_t simdWidth, bool hasRegisterDestination);

    EParallelOpcode GetParallelOpcode() const { return static_cast<EParallelOpcode>(GetOpcode()); }

    // Sets what the instruction tests; EComparison::None changes nothing.
    void SetConditionalModifier(EComparison comparison) {
        if (comparison != EComparison::None)
            comparison_ = comparison;
    }
    EComparison GetConditionalModifier() const { return comparison_; }

    bool IsCommutative() const override;
    bool UsesWriteMask(uint32_t destination, bool isFixed) const override {
        return isFixed || !IsFixedRegisterWrittenSlot(destination);
    }
    // The flag and the register share one mask, so it can be narrowed only where there is no
    // register.
    bool SupportsComponentMask(uint32_t destination, bool isFixed) const override {
        return !hasRegisterDestination_ && UsesWriteMask(destination, isFixed);
    }

    // Swapping the sources turns the comparison round as well.
    uint32_t SwapSources(uint32_t first, uint32_t second) override;

    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    // Replaces constant sources by immediates, and does no more.
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    EComparison comparison_ = EComparison::NotEqual;
    bool hasRegisterDestination_;
};

} // namespace Dovr3D
