// Moves and changes bits of what a geometry shader keeps about its own output: MOV_I and MOV, and
// OR_I and AND_I of source 0 with immediate 0.
// No caller reaches this.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/bookkeeping.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4GSALUInstruction final : public CBookkeepingInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EUrbWriteOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn4GSALUInstruction*& out) {
        return CreateInstructionFor<CVorn4GSALUInstruction>(
            descriptor, out, pool, opcode, simdWidth, registerCount);
    }
    CVorn4GSALUInstruction(CMultiPoolAllocator& pool, EUrbWriteOpcode opcode, uint32_t simdWidth,
        uint32_t registerCount);

    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
