// Vector arithmetic from generation 7 on, with its bit-field, carry and half-float instructions.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/alu.h"

namespace Dovr3D {

class CVorn7CPALUInstruction final : public CVorn4CPALUInstruction {
public:
    CVorn7CPALUInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated)
        : CVorn4CPALUInstruction(pool, descriptor, opcode, simdWidth, registerCount, isPredicated) {
    }

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;
};

} // namespace Dovr3D
