// The decomposer of compute shaders from generation 7 on. The number of a thread's group stands in
// its header, the places of its channels follow the constants, and group memory is a surface of its
// own.
#pragma once

#include "dovr3d/compiler/decomposers/compute/compute_decomposer.h"
#include "dovr3d/compiler/decomposers/compute/pointer_messages.h"

namespace Dovr3D {

// What the kernel program has decided for one width.
struct SComputeKernelLayout {
    bool writesTrace = false;
    // The first barrier names a register that the kernel then keeps free to its end.
    bool keepsBarrierRegister = false;
    // Thread numbers that arrive as words. Each of these registers fills two of the symbol table's.
    CVorn4ShaderSymbolTable::SRegisterRange packedIds{};
    uint32_t firstWidenedId = 0;
};

class CVorn7_0ComputeShaderDecomposer final : public CComputeDecomposer {
public:
    // Answers a decomposer with one reference. The shader and the binding table outlive it.
    static uint32_t Create(const SDecomposerSetup& setup, CComputeShader& shader,
        const SBindingTable& bindings, const SComputeKernelLayout& layout,
        CVorn7_0ComputeShaderDecomposer*& out);
    CVorn7_0ComputeShaderDecomposer(const SDecomposerSetup& setup, CComputeShader& shader,
        const SBindingTable& bindings, const SComputeKernelLayout& layout)
        : CComputeDecomposer(setup, shader, bindings), layout_(layout), messages_(*this) {}

    IPointerLowering* GetPointerLowering() override { return &messages_; }

private:
    void EmitPrologue(Builder b) override;
    void EmitEpilogue(Builder b) override;
    void EmitThreadIdUnpack(Builder b) const;
    void SetUpInput(
        Builder b, uint32_t row, EShaderUsage usage, uint32_t axis, Operand input) const override;

    bool DecomposeOwnInstruction(Builder b, Instruction instruction) override;
    void DecomposeSynchronize(Builder b, Instruction instruction);

    SLirOperand FindGroupMemory(Builder b, uint32_t row, uint32_t block) const override;
    void FindThreadNumber(Builder b, Operand number) const override;
    uint32_t GetElementSize(EShaderOpcode access) const override;
    bool MovesVectors() const override { return true; }

    const SComputeKernelLayout layout_;
    CVorn7PointerMessages messages_;
    bool isBarrierRegisterNamed_ = false;
};

} // namespace Dovr3D
