// What the sample opcodes of vertex, geometry, hull and domain shaders ask the sampler for, and
// which of their sources bring what.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/messages/sampler_message.h"

namespace Dovr3D {

// Names the component of a source that brings a parameter.
struct SSampleValue {
    ESampleParameter parameter = ESampleParameter::None;
    uint8_t source = 0;
    uint8_t component = 0;
};

struct SParallelSampleOperation {
    EParallelOpcode opcode;
    ESamplerMessage message;
    // The sources counted are vectors. The first has the coordinates; it fills the first register
    // of the message, except where one of `values` has its place there.
    uint8_t sourceCount = 1;
    std::array<SSampleValue, 3> values{};
    bool isFromGeneration7 = false;
    // Source 1 tells how each coordinate changes along x, source 2 how along y.
    bool hasGradients = false;
};

// Answers null for an opcode that the generation lacks.
const SParallelSampleOperation* FindParallelSampleOperation(
    EParallelOpcode opcode, uint32_t generation);

} // namespace Dovr3D
