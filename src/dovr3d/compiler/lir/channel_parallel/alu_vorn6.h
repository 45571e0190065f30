// Vector arithmetic of generation 6, whose mathematical functions know neither swizzles nor write
// masks: their sources must have the components in their order, and what they overwrite is put
// back.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/alu.h"

namespace Dovr3D {

class CVorn6CPALUInstruction final : public CVorn4CPALUInstruction {
public:
    CVorn6CPALUInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated)
        : CVorn4CPALUInstruction(pool, descriptor, opcode, simdWidth, registerCount, isPredicated) {
    }

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    uint32_t GetTemporaryRegisterCount() const override;
};

} // namespace Dovr3D
