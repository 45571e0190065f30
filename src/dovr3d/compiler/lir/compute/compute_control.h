// Begins and ends the thread of a compute shader on generation 6.
//
//     END_OF_THREAD            source 0: the thread's header
//     EXECUTION_MASK_PUSH      fixed source 0: the flag with the channels that run
//     CLEAR_FLAG_REGISTERS     no operands
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn6ComputeShaderControlInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, EComputeOpcode opcode, uint32_t simdWidth,
        CVorn6ComputeShaderControlInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn6ComputeShaderControlInstruction(
        CMultiPoolAllocator& pool, EComputeOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::ComputeControl, static_cast<uint32_t>(opcode), simdWidth) {}

    bool HasSideEffects() const override { return true; }
    bool IsEndOfThread() const override { return Is(EComputeOpcode::END_OF_THREAD); }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
