// Compares the doubles of two vectors, from generation 7 on. Beside the flag it writes destination
// 0: all ones in the component of each double for which the comparison holds, else 0. Destination 1
// is a register to work with.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/comparison.h"

namespace Dovr3D {

class CVorn7CPComparisonDPInstruction final : public CVorn4CPComparisonInstruction {
public:
    // The opcode is DCMP. `registerCount` is the size of each source.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EParallelOpcode opcode, uint32_t simdWidth, uint32_t registerCount,
        CVorn7CPComparisonDPInstruction*& out) {
        return CreateDoubleInstruction(descriptor, out, pool, opcode, simdWidth, registerCount);
    }
    CVorn7CPComparisonDPInstruction(CMultiPoolAllocator& pool, EParallelOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount)
        : CVorn4CPComparisonInstruction(pool, opcode, simdWidth, false),
          registerCount_(registerCount) {}

    bool HasSideEffects() const override { return true; }
    bool IsDoublePrecision() const override { return true; }
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override {
        return destination == 1;
    }
    bool SupportsComponentMask(uint32_t, bool) const override { return false; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t registerCount_;
};

} // namespace Dovr3D
