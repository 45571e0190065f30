// The stage decomposer of compute shaders, from generation 7 on: the numbers of the threads, the
// barrier, pointers (compute_pointers.cpp) and packing. All else is the channel-serial
// translator's.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/symbols/compute_symbol_table.h"
#include "dovr3d/compiler/decomposers/compute/pointer_targets.h"
#include "dovr3d/compiler/decomposers/stage_decomposer.h"

namespace Dovr3D {

class CComputeShader;
class CVorn4ChannelSerialShaderDecomposer;
struct SBindingTable;
struct SComputeShaderInfo;

// What the kernel program has decided for one width.
struct SComputeKernelLayout {
    bool writesTrace = false;
    // The first barrier names a register that the kernel then keeps free to its end.
    bool keepsBarrierRegister = false;
    // Thread numbers that arrive as words. Each of these registers fills two of the symbol table's.
    CVorn4ShaderSymbolTable::SRegisterRange packedIds{};
    uint32_t firstWidenedId = 0;
};

class CVorn7_0ComputeShaderDecomposer final : public CStageDecomposer {
public:
    // Answers a decomposer with one reference. The shader and the binding table outlive it.
    static uint32_t Create(const SDecomposerSetup& setup, CComputeShader& shader,
        const SBindingTable& bindings, const SComputeKernelLayout& layout,
        CVorn7_0ComputeShaderDecomposer*& out);
    CVorn7_0ComputeShaderDecomposer(const SDecomposerSetup& setup, CComputeShader& shader,
        const SBindingTable& bindings, const SComputeKernelLayout& layout);
    uint32_t Initialize() override;

    uint32_t DecomposeInstruction(uint32_t number, const CShaderInstructionList& instructions,
        CVorn4LIRInstructionList& list) override;

private:
    using Builder = const CLirBuilder&;
    using Instruction = const CShaderInstruction&;
    using Operand = const SLirOperand&;
    using CHandler = void (CVorn7_0ComputeShaderDecomposer::*)(Builder, Instruction);

    // Null for an instruction of the translator.
    static CHandler FindHandler(Instruction instruction);

    void EmitPrologue(Builder b) override;
    void EmitEpilogue(Builder b) override;
    void EmitThreadIdUnpack(Builder b) const;
    void SetUpInput(Builder b, uint32_t row, uint32_t reg, uint32_t component) const;

    void DecomposeSynchronize(Builder b, Instruction instruction);
    void DecomposePack(Builder b, Instruction instruction);
    void DecomposeUnpack(Builder b, Instruction instruction);

    // ---- Pointers

    struct SPointer {
        SLirOperand surface;
        SLirOperand offset;
    };
    struct SAccess {
        EComputeOpcode opcode;
        uint32_t pointer;
        // From where the pointer points, and of the element; in bytes.
        uint32_t distance = 0;
        uint32_t size = 4;
        SLirOperand result{};
        SLirOperand first{};
        SLirOperand second{};
    };

    void DecomposeMakePointer(Builder b, Instruction instruction);
    void DecomposePointerAdd(Builder b, Instruction instruction);
    void DecomposePointerDifference(Builder b, Instruction instruction);
    void DecomposePointerMove(Builder b, Instruction instruction);
    void DecomposePointerSelect(Builder b, Instruction instruction);
    void DecomposePointerCompare(Builder b, Instruction instruction);
    void DecomposePointerStore(Builder b, Instruction instruction);
    void DecomposePointerLoad(Builder b, Instruction instruction);
    void DecomposePointerAtomic(Builder b, Instruction instruction);

    // Fails with 2 for a register that is no declared pointer.
    SPointer GetPointer(Builder b, const SOperandToken& token, uint32_t row) const;
    // Into destination 0, where the predicate holds. Answers for a row.
    template <class GetValue>
    void WritePointer(Builder b, Instruction instruction, GetValue getValue);
    void EmitAccess(Builder b, uint32_t row, const SAccess& access) const;

    // ---- Operands

    template <class Emit>
    void ForEachRow(Builder b, Emit emit) const {
        for (uint32_t row = 0; row < symbols_.rows.GetCount(); ++row)
            emit(b.Quarter(row * symbols_.kHalves), row);
    }
    template <class Visit>
    static void ForEachComponent(uint32_t mask, Visit visit) {
        for (uint32_t component = 0; component < 4; ++component) {
            if (mask >> component & 1)
                visit(component);
        }
    }
    // The halves of a value in one of the table's blocks.
    template <class Block, class... Indices>
    SLirOperand Value(const Block& block, Indices... indices) const {
        SLirOperand value;
        for (uint32_t half = 0; half < symbols_.GetHalfCount(); ++half)
            value.AddRegister(block.Get(indices..., half));
        return value;
    }
    SLirOperand Staged(uint32_t source, uint32_t component, uint32_t row) const {
        return Value(symbols_.sources, source, component, row);
    }
    SLirOperand Result(uint32_t destination, uint32_t component, uint32_t row) const {
        return Value(symbols_.results, destination, component, row);
    }
    SLirOperand Flag(uint32_t use, uint32_t row) const { return Reg(symbols_.flags.Get(use, row)); }
    SLirOperand ThreadHeader() const { return Reg(symbols_.threadHeader.Get()); }

    void Stage(Builder b, Instruction instruction, uint32_t source, uint32_t component) const;
    // Each component from its own result, or all from the first.
    void StoreComponents(Builder b, Instruction instruction, uint32_t destination = 0) const;
    void StoreScalar(Builder b, Instruction instruction) const;

    const SComputeShaderInfo& info_;
    const SBindingTable& bindings_;
    const SComputeKernelLayout layout_;
    CVorn5_75ComputeShaderSymbolTable& symbols_;
    CVorn4ChannelSerialShaderDecomposer* translator_ = nullptr;
    CPointerTargets targets_;
    bool isBarrierRegisterNamed_ = false;
};

} // namespace Dovr3D
