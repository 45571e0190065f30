// Reads and writes the registers of an array by an index that only the running kernel knows, for a
// vertex or for each of two. From generation 7 on.
//
//     GET_INDEXED_REG            sources: the array, the index
//     …_INPUT_DUALINSTANCE       the same for inputs that both instances of a geometry shader read:
//                                each register holds two vectors of the array
//     GET_INDEXED_LOOKUP_TABLE   sources: bytes, sixteen to a vector; the index of one. Every
//                                component of the result gets that byte
//     SET_INDEXED_REG            sources: the value, the index; destination 0 is the array, whose
//                                other registers stay as they are, destination 1 a temporary
//
// The index is the component that its swizzle picks first. It must lie within the array: whatever
// else it points to is read or written.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVectorEmitter;
struct SNativeOperand;

class CVorn7CPIndexInstruction final : public CVorn4LIRInstruction {
public:
    // The index counts from the array's register `firstRegister` on.
    static uint32_t Create(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount, uint32_t firstRegister,
        CVorn7CPIndexInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, registerCount, firstRegister);
    }
    CVorn7CPIndexInstruction(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount, uint32_t firstRegister)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::RegisterIndex, static_cast<uint32_t>(opcode), simdWidth),
          registerCount_(registerCount), firstRegister_(firstRegister) {}

    // Like a predicated instruction it keeps the registers of the array that it does not write.
    bool IsPredicated() const override { return Is(EVorn7ParallelOpcode::SET_INDEXED_REG); }
    // The instruction addresses registers by number, and only the whole array has numbers in a row.
    bool AcceptsCopyPropagation() const override { return false; }
    bool IsPlainComputation() const override { return false; }
    bool IsValueNumberingCandidate() const override { return false; }
    bool HasSourceDestinationConflict() const override { return true; }
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override {
        return destination == 1;
    }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    // Loads the address register a0 with the places of the indexed vectors, a word for each vertex.
    void LoadAddresses(
        CVectorEmitter& emitter, const SNativeOperand& index, uint32_t firstOfArray) const;
    void ReadByte(CVectorEmitter& emitter) const;
    void WriteRegister(CVectorEmitter& emitter) const;

    const uint32_t registerCount_;
    const uint32_t firstRegister_;
};

} // namespace Dovr3D
