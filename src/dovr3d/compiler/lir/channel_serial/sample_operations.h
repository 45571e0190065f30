// What each opcode of the channel-serial sample instructions asks the sampler for, and what it
// needs for that.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/messages/sampler_message.h"

namespace Dovr3D {

struct SSampleOperation {
    enum class EExists : uint8_t { Always, OnGeneration6, FromGeneration7 };

    EAluOpcode opcode;
    ESamplerMessage message;
    // How many it may have; none for questions that don't depend on a place.
    struct SRange {
        uint8_t fewest = 0;
        uint8_t most = 0;
    };
    SRange coordinates{};
    // What the sources bring behind the coordinates and their gradients.
    std::array<ESampleParameter, 3> values{};
    EExists exists = EExists::Always;
    bool hasGradients = false;
    // Sixteen channels take two instructions.
    bool isForEightChannels = false;
    // Registers of a value that the answer has.
    uint8_t answerLength = 4;
    // Of parameters, in a payload of general registers, however few are sent.
    uint8_t leastRoom = 0;
};

// Null for an opcode that the generation lacks.
const SSampleOperation* FindSampleOperation(EAluOpcode opcode, uint32_t generation);

} // namespace Dovr3D
