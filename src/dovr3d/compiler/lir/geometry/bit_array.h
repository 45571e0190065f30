// Arrays of small numbers, of one bit or two each, that geometry shaders keep in registers: what
// sets one of them or reads it, by an index that only the running kernel knows.
//
// Source 0 is the index, of which the component counts that its swizzle picks first. It must lie
// within the array. Destination 0 of a write is the array, in which no number is set twice; source
// 1 of a read is the array, and destination 0 is 0 where the number is 0. Destination 1 is a
// temporary.
//
// With eight channels each half of the registers is the array of one of two objects.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CVectorEmitter;

struct SBitArrayAccess {
    uint32_t registerCount = 1;
    uint32_t bitsEach = 1;
    bool isWrite = true;
    // The number that a write sets.
    uint32_t value = 1;
};

class CBitArrayInstruction : public CVorn4LIRInstruction {
public:
    // Like a predicated instruction, a write keeps the rest of the array.
    bool IsPredicated() const override { return access_.isWrite; }
    bool IsValueNumberingCandidate() const override { return false; }
    bool HasSourceDestinationConflict() const override { return true; }
    bool WritesAllChannels(uint32_t) const override { return true; }
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override {
        return destination == 1;
    }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    CBitArrayInstruction(CMultiPoolAllocator& pool, EInstructionKind kind, uint32_t opcode,
        uint32_t simdWidth, const SBitArrayAccess& access)
        : CVorn4LIRInstruction(pool, kind, opcode, simdWidth), access_(access) {}

    uint32_t SetUpOperands() override;

private:
    void Locate(CVectorEmitter& emitter) const;

    const SBitArrayAccess access_;
};

} // namespace Dovr3D
