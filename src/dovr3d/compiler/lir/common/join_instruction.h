// Builds one value out of several: a group of registers out of its parts (JOINREG, MULTIJOINREG),
// or the flag of a whole dispatch out of those of its halves (JOINFLAG). Parts that stand in their
// place already cost nothing.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/common/register_group.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CommonJoinInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, const SRegisterGroup& group,
        CVorn4CommonJoinInstruction*& out);
    CVorn4CommonJoinInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth,
        const SRegisterGroup& group);

    // Tells whether value numbering may replace the instruction. True at first for joins of
    // registers. No caller reaches this.
    void SetNumbered(bool isNumbered) { isNumbered_ = isNumbered; }

    bool IsJoin() const override { return true; }
    bool HasSourceDestinationConflict() const override { return false; }
    bool IsValueNumberingCandidate() const override { return isNumbered_; }
    // A join of flags has a destination for its temporary values.
    bool IsFixedRegisterWrittenSlot(uint32_t) const override { return JoinsFlags(); }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    void UpdateNonMultipleSet(
        uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool JoinsFlags() const { return Is(ECommonOpcode::JOINFLAG); }
    uint32_t EmitFlags(CVorn4CodeGeneratorContext& context) const;

    SRegisterGroup group_;
    bool isNumbered_;
};

} // namespace Dovr3D
