// What vertex and geometry shaders of generation 6 write to the URB: a message of values, a
// register each, whose last source is the header, a whole register. It is put together in message
// registers.
//
// A value that turns out to be the same constant in all components becomes an immediate.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CVorn6UrbWriteInstruction : public CVorn4LIRInstruction {
public:
    bool HasSideEffects() const override { return true; }
    bool HasMessageHeader() const override { return true; }
    bool IsEndOfThread() const override { return message_.endOfThread; }
    uint32_t Simplify(CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table,
        CVorn4RegImmedMap& known) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    // `message` describes the write except for its length, which is at least `leastLength`. A write
    // with an answer has it as destination 0.
    CVorn6UrbWriteInstruction(CMultiPoolAllocator& pool, EInstructionKind kind, uint32_t opcode,
        uint32_t simdWidth, uint32_t valueCount, const SVorn6UrbMessage& message,
        uint32_t leastLength = 1)
        : CVorn4LIRInstruction(pool, kind, opcode, simdWidth), valueCount_(valueCount),
          leastLength_(leastLength), message_(message) {}

    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    const uint32_t valueCount_;
    const uint32_t leastLength_;
    const SVorn6UrbMessage message_;
};

} // namespace Dovr3D
