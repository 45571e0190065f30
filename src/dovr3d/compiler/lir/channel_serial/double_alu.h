// Computes on doubles of pixel and compute shaders, from generation 7 on: moves, arithmetic,
// extrema, and conversions from and to values of 32 bits.
//
// DMOVC takes source 1 where source 0, which has 32 bits, is not 0, and source 2 elsewhere; fixed
// destination 0 is a flag to work with. The conversions have a temporary as destination 1.
//
// An instruction has eight channels. `registerCount` is the size of their doubles, 2.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/alu.h"

namespace Dovr3D {

class CVorn7CSALUDPInstruction final : public CVorn4CSALUInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn7CSALUDPInstruction*& out) {
        return CreateDoubleInstruction(
            descriptor, out, pool, descriptor, opcode, simdWidth, registerCount);
    }
    CVorn7CSALUDPInstruction(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount)
        : CVorn4CSALUInstruction(pool, descriptor, opcode, simdWidth, registerCount, false) {}

    bool IsDoublePrecision() const override { return true; }
    bool HasSourceDestinationConflict() const override;
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override;
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool IsToDouble() const;
    bool IsFromDouble() const;
};

} // namespace Dovr3D
