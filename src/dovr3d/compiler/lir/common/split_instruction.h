// Cuts a group of registers into parts: CHANNELSPLITREG into the components of a vector,
// SIMDSPLITREG into the halves of a dispatch. Parts that stay where they are cost nothing.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/common/register_group.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4CommonSplitInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        ECommonOpcode opcode, uint32_t simdWidth, const SRegisterGroup& group,
        CVorn4CommonSplitInstruction*& out);
    CVorn4CommonSplitInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode,
        uint32_t simdWidth, const SRegisterGroup& group);

    // Tells whether a CHANNELSPLITREG gives up components that nobody reads. False at first.
    void SetDropsUnusedParts(bool dropsUnusedParts) { dropsUnusedParts_ = dropsUnusedParts; }

    bool IsSplit() const override { return true; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    void UpdateNonMultipleSet(
        uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const override;
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

    // Liveness first has the instruction note which parts are read, then has the others taken out.
    bool IsAddedDestinationSourceUnused(uint32_t source, uint32_t index) const override;
    void RecordLiveWrittenRegisters(const CRegisterSet& live) override;
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool IsUnused(uint32_t part) const { return part < 64 && unusedParts_ >> part & 1; }
    bool TracksUnusedParts() const {
        return dropsUnusedParts_ && Is(ECommonOpcode::CHANNELSPLITREG);
    }

    SRegisterGroup group_;
    bool dropsUnusedParts_ = false;
    // A bit for each of the first 64 parts that nobody reads.
    uint64_t unusedParts_ = 0;
};

} // namespace Dovr3D
