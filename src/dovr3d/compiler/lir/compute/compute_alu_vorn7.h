// The numbers of a compute shader's threads from generation 7 on.
//
// Sources, in this order:
//
//     THREAD_ID_I_VORN7      number of the group, place in the group for each channel
//     OFFSET_THREAD_ID_I     the same, with places that are words, and what is added to all of them
//     OFFSET_THREAD_ID       number of the group, its size, places, what is added
//
// In the forms …_I the size is immediate 0.
#pragma once

#include "dovr3d/compiler/lir/compute/compute_alu.h"

namespace Dovr3D {

class CVorn7ComputeShaderALUInstruction final : public CVorn6ComputeShaderALUInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, EComputeOpcode opcode, uint32_t simdWidth,
        CVorn7ComputeShaderALUInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    using CVorn6ComputeShaderALUInstruction::CVorn6ComputeShaderALUInstruction;

    bool HasSideEffects() const override { return false; }
    bool IsPredicated() const override { return false; }
    bool HasSourceDestinationConflict() const override { return true; }
    // While the instruction computes, an element of the result holds the sum that all threads
    // share.
    uint32_t GetMaskedPlacement(uint32_t) const override { return kWholePlacement; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    const SOperands* FindOperands() const override;
};

} // namespace Dovr3D
