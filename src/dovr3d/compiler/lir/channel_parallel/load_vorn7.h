// Reads up to four doublewords in a row from a buffer, for a vertex or for each of two, from
// generation 7 on.
//
// Sources, of which each brings the component that its swizzle picks first:
//
//     address          in bytes; or of LD_STRUCTURED_SRV the index of an element
//     offset           in that element
//     resource index   added to SetResourceIndex; only where Create was told so
//
// Destination 0 is what was read, a whole register: with four channels the vector is in its first
// half. Components that its mask leaves out are not read. Destination 1 is the message's payload.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn7CPLdInstruction final : public CVorn4LIRInstruction {
public:
    // The opcodes are LD_RAW_SRV and LD_STRUCTURED_SRV.
    static uint32_t Create(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, bool hasResourceIndex, CVorn7CPLdInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, hasResourceIndex);
    }
    CVorn7CPLdInstruction(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, bool hasResourceIndex)
        : CVorn4LIRInstruction(pool, EInstructionKind::ChannelParallelLoadVorn7,
              static_cast<uint32_t>(opcode), simdWidth),
          hasResourceIndex_(hasResourceIndex) {}

    // Sets which buffer is read. Ignores a number that the message has no room for.
    void SetResourceIndex(uint32_t resource) {
        constexpr uint32_t kResources = 256;
        if (resource < kResources)
            resourceIndex_ = resource;
    }

    bool HasDynamicSurfaceIndex() const override { return hasResourceIndex_; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetPayloadDestination() const override { return 1; }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t GetAddressCount() const { return Is(EVorn7ParallelOpcode::LD_STRUCTURED_SRV) ? 2 : 1; }

    const bool hasResourceIndex_;
    uint32_t resourceIndex_ = 0;
};

} // namespace Dovr3D
