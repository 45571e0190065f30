// SETBITSET sets a bit in a set that a geometry shader keeps in eight registers, GETBITSET asks for
// one.
#pragma once

#include "dovr3d/compiler/lir/geometry/bit_array.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn4GSDataContainerInstruction final : public CBitArrayInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, EUrbWriteOpcode opcode, uint32_t simdWidth,
        CVorn4GSDataContainerInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn4GSDataContainerInstruction(
        CMultiPoolAllocator& pool, EUrbWriteOpcode opcode, uint32_t simdWidth)
        : CBitArrayInstruction(pool, EInstructionKind::GeometryDataContainer,
              static_cast<uint32_t>(opcode), simdWidth,
              {.registerCount = 8, .isWrite = opcode == EUrbWriteOpcode::SETBITSET}) {}

protected:
    uint32_t SetUpOperands() override {
        return Is(EUrbWriteOpcode::SETBITSET) || Is(EUrbWriteOpcode::GETBITSET)
                   ? CBitArrayInstruction::SetUpOperands()
                   : kInvalidRequest;
    }
};

} // namespace Dovr3D
