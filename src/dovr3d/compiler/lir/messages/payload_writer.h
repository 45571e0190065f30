// Puts the message of a pixel or compute instruction together: a header perhaps, then values, each
// with a register for every eight channels. What stands in place already costs nothing.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CPayloadWriter {
public:
    using SExecution = CNativeEmitter::SExecution;

    CPayloadWriter(CVorn4CodeGeneratorContext& context, CNativeEmitter& emitter,
        const CVorn4LIRInstruction& instruction)
        : emitter_(emitter), instruction_(instruction),
          first_(context.GetRegisterNumber(instruction.GetPayloadRegister())) {}

    // The payload's first register, by the hardware's number.
    uint32_t GetFirstRegister() const { return first_; }
    uint32_t GetLength() const { return length_; }
    // The place of what is written next.
    SNativeOperand GetNext(EUType type = EUType::UD) const {
        return emitter_.GetPayload(first_ + length_, type);
    }

    // Skips registers of the message that other instructions write.
    void Skip(uint32_t registers) { length_ += registers; }
    // Adds a source, for all channels of the execution. The type matters where the source has
    // modifiers or is saturated.
    void AddSource(const SExecution& execution, uint32_t source, EUType type = EUType::UD);
    void AddZero(const SExecution& execution);

private:
    static uint32_t CountRegisters(const SExecution& execution) {
        constexpr uint32_t kChannelsPerRegister = 8;
        return execution.channels / kChannelsPerRegister;
    }
    SNativeOperand GetOperand(
        const SExecution& execution, uint32_t source, uint32_t index, EUType type) const;

    CNativeEmitter& emitter_;
    const CVorn4LIRInstruction& instruction_;
    const uint32_t first_;
    uint32_t length_ = 0;
};

} // namespace Dovr3D
