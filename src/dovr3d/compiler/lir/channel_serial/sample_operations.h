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
    // The least and the greatest number of coordinates that an instruction may have; none for
    // questions that don't depend on a place.
    struct SRange {
        uint8_t fewest = 0;
        uint8_t most = 0;
    };
    SRange coordinates{};
    // What the sources behind the coordinates and their gradients bring.
    std::array<ESampleParameter, 3> values{};
    EExists exists = EExists::Always;
    bool hasGradients = false;
    // The message serves eight channels only; sixteen take two instructions.
    bool isForEightChannels = false;
    // How many values the answer has for each channel.
    uint8_t answerLength = 4;
    // How many parameters a payload of general registers has room for at least, even if fewer are
    // sent.
    uint8_t leastRoom = 0;
};

// Answers null for an opcode that the generation lacks.
const SSampleOperation* FindSampleOperation(EAluOpcode opcode, uint32_t generation);

} // namespace Dovr3D
