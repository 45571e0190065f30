// What the sample opcodes of vertex, geometry, hull and domain shaders ask the sampler for, and
// which of their sources bring what.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/messages/sampler_message.h"

namespace Dovr3D {

// A component of a source.
struct SSampleValue {
    ESampleParameter parameter = ESampleParameter::None;
    uint8_t source = 0;
    uint8_t component = 0;
};

struct SParallelSampleOperation {
    EParallelOpcode opcode;
    ESamplerMessage message;
    // Vectors. The first has the coordinates; it fills the first register of the message, but for
    // what has its place there among the values.
    uint8_t sourceCount = 1;
    std::array<SSampleValue, 3> values{};
    bool isFromGeneration7 = false;
    // Source 1 tells how each coordinate changes along x, source 2 how along y.
    bool hasGradients = false;
};

// Null for an opcode that the generation lacks.
const SParallelSampleOperation* FindParallelSampleOperation(
    EParallelOpcode opcode, uint32_t generation);

} // namespace Dovr3D
