// Writes a texel for each of eight channels in compute and pixel shaders of generation 6. Sixteen
// channels take two instructions, the second of them in quarter 1.
//
// Fixed source 0 is the flag of the channels that run. The sources have a register each: the
// message's header, the texel's address, then its four components.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn6CSStoreInstruction final : public CVorn4LIRInstruction {
public:
    // The opcode is STORE_UAV_TYPED.
    static uint32_t Create(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth,
        CVorn6CSStoreInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn6CSStoreInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(pool, EInstructionKind::ChannelSerialStoreVorn6,
              static_cast<uint32_t>(opcode), simdWidth) {}

    void SetResourceIndex(uint32_t resource) { resourceIndex_ = resource; }

    bool HasSideEffects() const override { return true; }
    bool HasMessageHeader() const override { return true; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t resourceIndex_ = 0;
};

} // namespace Dovr3D
