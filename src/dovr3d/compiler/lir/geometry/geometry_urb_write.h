// Writes an emitted vertex to the URB in geometry shaders of generation 6.
//
//     URB_WRITE   the sources are the vertex, a vector each, then the message's header
//     FF_SYNC     waits until it is this thread's turn; the header is the only source
//
// Either opcode may answer a handle for the next vertex: destination 0.
#pragma once

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/urb/urb_write_vorn6.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4GSURBInstruction final : public CVorn6UrbWriteInstruction {
public:
    // `message` describes the write except for its length and operation. A response length other
    // than 0 asks for an answer.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EUrbWriteOpcode opcode, uint32_t valueCount, const SVorn6UrbMessage& message,
        CVorn4GSURBInstruction*& out) {
        return CreateInstructionFor<CVorn4GSURBInstruction, void>(
            descriptor, out, pool, opcode, valueCount, message);
    }
    CVorn4GSURBInstruction(CMultiPoolAllocator& pool, EUrbWriteOpcode opcode, uint32_t valueCount,
        const SVorn6UrbMessage& message)
        : CVorn6UrbWriteInstruction(pool, EInstructionKind::GeometryUrbWrite,
              static_cast<uint32_t>(opcode), 4, valueCount, Complete(opcode, message)),
          isKnown_(opcode == EUrbWriteOpcode::URB_WRITE ||
                   (opcode == EUrbWriteOpcode::FF_SYNC && !valueCount)) {}

protected:
    uint32_t SetUpOperands() override {
        return isKnown_ ? CVorn6UrbWriteInstruction::SetUpOperands() : kInvalidRequest;
    }

private:
    static SVorn6UrbMessage Complete(EUrbWriteOpcode opcode, SVorn6UrbMessage message) {
        message.operation = opcode == EUrbWriteOpcode::FF_SYNC;
        return message;
    }

    const bool isKnown_;
};

} // namespace Dovr3D
