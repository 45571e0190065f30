// The decomposer of compute shaders on generation 6, for one row of eight or sixteen channels.
//
// Behind its header a thread gets a register with the number and the size of its group, and for
// each axis a register of words with the places of its channels in the group. Group memory and
// scratch memory are surfaces that all threads share: the prologue finds out where this thread's
// parts begin.
//
// No caller reaches this: the driver offers compute shaders from generation 7 on.
#pragma once

#include "dovr3d/compiler/decomposers/compute/compute_decomposer.h"
#include "dovr3d/compiler/decomposers/compute/pointer_messages.h"

namespace Dovr3D {

class CVorn6ComputeShaderDecomposer final : public CComputeDecomposer {
public:
    // Answers a decomposer with one reference. The shader and the binding table outlive it.
    static uint32_t Create(const SDecomposerSetup& setup, CComputeShader& shader,
        const SBindingTable& bindings, CVorn6ComputeShaderDecomposer*& out);
    CVorn6ComputeShaderDecomposer(
        const SDecomposerSetup& setup, CComputeShader& shader, const SBindingTable& bindings)
        : CComputeDecomposer(setup, shader, bindings), messages_(*this) {}

    IPointerLowering* GetPointerLowering() override { return &messages_; }

private:
    void EmitPrologue(Builder b) override;
    void EmitEpilogue(Builder b) override;
    void EmitExecutionMaskSetup(Builder b) const;
    void EmitHeaderSetup(Builder b) const;
    void EmitSharedMemorySetup(Builder b) const;

    void SetUpInput(
        Builder b, uint32_t row, EShaderUsage usage, uint32_t axis, Operand input) const override;
    SLirOperand GetGroupSize(Builder b, uint32_t axis) const;

    SLirOperand FindGroupMemory(Builder b, uint32_t row, uint32_t block) const override;
    void FindThreadNumber(Builder b, Operand number) const override;
    uint32_t GetElementSize(EShaderOpcode access) const override;
    bool MovesVectors() const override { return false; }

    SLirOperand ThreadPayload() const { return Reg(symbols_.threadPayload.Get()); }
    SLirOperand SavedHeader() const { return Reg(symbols_.savedHeader.Get()); }

    CVorn6PointerMessages messages_;
};

} // namespace Dovr3D
