// What a send does besides reading and writing registers, told from its descriptor.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D::ISAScheduler {

struct SendMsgDescriptor {
    // Is false when the descriptor is computed while the kernel runs: the message may then be any.
    bool isValid = false;
    bool endsThread = false;
    bool readsMemory = false;
    bool writesMemory = false;
    // Whether the message hands over entries of the URB, or tells other threads something.
    bool accessesUrb = false;
    bool isGateway = false;
    EUSharedFunction function = EUSharedFunction::Null;
    // Both lengths count registers.
    uint8_t messageLength = 0;
    uint8_t responseLength = 0;

    static SendMsgDescriptor Parse(const SEUInstruction& send, uint32_t generation);
};

} // namespace Dovr3D::ISAScheduler
