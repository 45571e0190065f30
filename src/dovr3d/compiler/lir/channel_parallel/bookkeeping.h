// What a stage computes besides the shader's own arithmetic: moves, bits and sums with a constant,
// on headers, counters and control words. These instructions run in every channel, whether it is
// switched on or not.
//
// The register count of an instruction is that of each of its operands. It computes in its own
// channels, from their first register on. When its mask leaves components out, all that it does not
// write stays as it was.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CVectorEmitter;

struct SBookkeepingOperation {
    EUOpcode native = EUOpcode::Mov;
    // An instruction reads source 0, immediate 0 or both.
    bool hasSource = true;
    bool hasImmediate = true;
    EUType type = EUType::UD;
    // With a condition the instruction writes a flag, its fixed destination 0.
    EUCondition condition = EUCondition::None;
    bool hasResult = true;
    // A predicated instruction writes only where a flag, its fixed source 0, is set.
    bool isPredicated = false;
};

class CBookkeepingInstruction : public CVorn4LIRInstruction {
public:
    bool IsPredicated() const override { return operation_.isPredicated; }
    bool UsesWriteMask(uint32_t, bool) const override { return true; }
    bool IsComponentWise() const override { return !operation_.isPredicated; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    CBookkeepingInstruction(CMultiPoolAllocator& pool, EInstructionKind kind, uint32_t opcode,
        uint32_t simdWidth, uint32_t registerCount, const SBookkeepingOperation& operation)
        : CVorn4LIRInstruction(pool, kind, opcode, simdWidth), operation_(operation),
          registerCount_(registerCount) {
        SetFlags(kNoMask);
    }

    uint32_t SetUpOperands() override;
    uint32_t GetRegisterCount() const { return registerCount_; }
    // Copies the old value to those parts of the result that the instruction does not write.
    void KeepRest(CVorn4CodeGeneratorContext& context, CVectorEmitter& emitter) const;

private:
    bool IsInPlace() const;

    const SBookkeepingOperation operation_;
    const uint32_t registerCount_;
};

} // namespace Dovr3D
