// Arithmetic of generation 6: mathematical functions take eight channels at a time, products of
// doublewords come through the accumulator.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/alu.h"

namespace Dovr3D {

class CVorn6CSALUInstruction : public CVorn4CSALUInstruction {
public:
    CVorn6CSALUInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount, bool isPredicated)
        : CVorn4CSALUInstruction(pool, descriptor, opcode, simdWidth, registerCount, isPredicated) {
    }

    bool AcceptsCopyPropagation() const override { return !IsExtendedMath(); }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;
};

} // namespace Dovr3D
