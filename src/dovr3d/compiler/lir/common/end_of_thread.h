// Ends the thread of a compute kernel. From generation 7 on.
//
// Source 0 is the header of the thread's payload; destination 0 is the register that the last
// message leaves from, which the hardware wants among the last ones.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn7CommonEOTInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(
        CMultiPoolAllocator& pool, uint32_t simdWidth, CVorn7CommonEOTInstruction*& out) {
        return CreateInstruction(out, pool, simdWidth);
    }
    CVorn7CommonEOTInstruction(CMultiPoolAllocator& pool, uint32_t simdWidth)
        : CVorn4LIRInstruction(pool, EInstructionKind::EndOfThread,
              static_cast<uint32_t>(ECommonOpcode::EOT), simdWidth) {}

    bool HasSideEffects() const override { return true; }
    bool IsEndOfThread() const override { return true; }
    uint32_t GetPayloadDestination() const override { return 0; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
