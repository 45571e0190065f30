// Puts the vectors of a message to the URB behind its header: each in a register of its own or, in
// kernels four channels wide, two in one. What stands in place already costs nothing.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

class CVectorPayloadWriter {
public:
    // `firstRegister` is the one behind the header, by the hardware's number. The vectors are moved
    // as values of `type`.
    CVectorPayloadWriter(CVectorEmitter& emitter, const CVorn4LIRInstruction& instruction,
        uint32_t firstRegister, EUType type = EUType::UD)
        : emitter_(emitter), instruction_(instruction), firstRegister_(firstRegister), type_(type),
          perRegister_(GetWholeRegisterCount(instruction.GetSimdWidth())) {}

    // Adds `count` sources in a row.
    void Add(uint32_t firstSource, uint32_t count);
    // How many registers have something in them.
    uint32_t GetLength() const { return (vectorCount_ + perRegister_ - 1) / perRegister_; }

private:
    bool IsInPlace(uint32_t vector) const;
    bool AddPair(uint32_t source);
    void Move(uint32_t channels, const SNativeOperand& source);

    CVectorEmitter& emitter_;
    const CVorn4LIRInstruction& instruction_;
    const uint32_t firstRegister_;
    const EUType type_;
    const uint32_t perRegister_;
    uint32_t vectorCount_ = 0;
};

} // namespace Dovr3D
