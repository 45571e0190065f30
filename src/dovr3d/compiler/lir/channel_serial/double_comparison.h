// Compares doubles of pixel and compute shaders, from generation 7 on: DCMP writes all ones to each
// channel of its destination in which the comparison holds, else 0. Fixed destination 0 is a flag
// to work with.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/comparison.h"

namespace Dovr3D {

class CVorn7CSComparisonDPInstruction final : public CVorn4CSComparisonInstruction {
public:
    // `registerCount` is the size of the doubles of eight channels, 2.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn7CSComparisonDPInstruction*& out) {
        return CreateDoubleInstruction(
            descriptor, out, pool, descriptor, opcode, simdWidth, registerCount);
    }
    CVorn7CSComparisonDPInstruction(CMultiPoolAllocator& pool,
        const SPlatformDescriptor& descriptor, EAluOpcode opcode, uint32_t simdWidth,
        uint32_t registerCount)
        : CVorn4CSComparisonInstruction(pool, descriptor, opcode, simdWidth, registerCount, false) {
    }

    bool HasSideEffects() const override { return true; }
    bool IsDoublePrecision() const override { return true; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
