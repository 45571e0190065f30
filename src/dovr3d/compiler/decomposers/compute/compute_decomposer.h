// What the decomposers of compute shaders share: pointers (compute_pointers.cpp) and packing.
// Accesses through pointers leave as macros, which the passes later have replaced
// (pointer_messages.h).
//
// A generation adds how a thread begins and ends, and where its memory lies. All else is the
// channel-serial translator's.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/symbols/compute_symbol_table.h"
#include "dovr3d/compiler/decomposers/serial_stage_decomposer.h"
#include "dovr3d/il/shader_usage.h"

namespace Dovr3D {

class CComputeShader;
struct SBindingTable;
struct SComputeShaderInfo;
struct SPointerMacro;

class CComputeDecomposer : public CSerialStageDecomposer {
public:
    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;

protected:
    using Builder = const CLirBuilder&;
    using Instruction = const CShaderInstruction&;
    using Operand = const SLirOperand&;

    CComputeDecomposer(
        const SDecomposerSetup& setup, CComputeShader& shader, const SBindingTable& bindings);

    // Answers false for an instruction that is the translator's.
    virtual bool DecomposeOwnInstruction(Builder b, Instruction instruction);

    void SetUpInputs(Builder b, uint32_t row) const;
    virtual void SetUpInput(
        Builder b, uint32_t row, EShaderUsage usage, uint32_t axis, Operand input) const = 0;

    // ---- Memory

    // The offset of a block of group memory, as an immediate or in Result(0, 0).
    virtual SLirOperand FindGroupMemory(Builder b, uint32_t row, uint32_t block) const = 0;
    // Where the dispatch has put a block of group memory, counted from the end of the blocks that
    // the shader places.
    SLirOperand GetDispatchOffset(uint32_t block) const;
    // Finds a number that no other thread has that runs at the same time.
    virtual void FindThreadNumber(Builder b, Operand number) const = 0;
    // The bytes that a load or a store moves for each component; 0 when the generation lacks it.
    virtual uint32_t GetElementSize(EShaderOpcode access) const = 0;
    // Whether one macro may have several components.
    virtual bool MovesVectors() const = 0;

    // ---- Operands

    template <class Visit>
    static void ForEachComponent(uint32_t mask, Visit visit) {
        for (uint32_t component = 0; component < 4; ++component) {
            if (mask >> component & 1)
                visit(component);
        }
    }
    SLirOperand Staged(uint32_t source, uint32_t component, uint32_t row) const {
        return Value(symbols_.sources, source, component, row);
    }
    SLirOperand Result(uint32_t destination, uint32_t component, uint32_t row) const {
        return Value(symbols_.results, destination, component, row);
    }

    const SComputeShaderInfo& info_;
    CVorn5_75ComputeShaderSymbolTable& symbols_;

private:
    using CHandler = void (CComputeDecomposer::*)(Builder, Instruction);

    static CHandler FindHandler(Instruction instruction);

    void DecomposePack(Builder b, Instruction instruction);
    void DecomposeUnpack(Builder b, Instruction instruction);

    // ---- Pointers

    struct SPointer {
        SLirOperand surface;
        SLirOperand offset;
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

    SLirOperand FindThreadMemory(Builder b, uint32_t row, uint32_t block) const;
    // Fails with 2 for a register that is no declared pointer.
    SPointer GetPointer(Builder b, const SOperandToken& token, uint32_t row) const;
    // Writes the value to the pointer in destination 0, where the predicate holds. `getValue`
    // answers it for a row.
    template <class GetValue>
    void WritePointer(Builder b, Instruction instruction, GetValue getValue);
    // A macro for an element that lies so many bytes behind where the pointer points; still without
    // values and results.
    SPointerMacro BeginMacro(Builder b, uint32_t row, EComputeOpcode opcode,
        const SOperandToken& pointer, uint32_t distance = 0) const;

    // ---- The translator's ways to the operands

    void Stage(Builder b, Instruction instruction, uint32_t source, uint32_t component) const;
    // Stores each component from its own result, or all from the first.
    void StoreComponents(Builder b, Instruction instruction, uint32_t destination = 0) const;
    void StoreScalar(Builder b, Instruction instruction) const;

    const SBindingTable& bindings_;
};

} // namespace Dovr3D
