// The descriptor of a message whose surface, or sampler, only the running kernel knows: it is put
// together in a0.0, from which the send takes it.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

struct SComputedIndices {
    // What is added to the descriptor's entry of the binding table, cut to `largestSurface`.
    std::optional<SNativeOperand> surface{};
    uint32_t largestSurface = 0;
    // What is added to the descriptor's sampler, at its place in the descriptor.
    std::optional<SNativeOperand> sampler{};
};

// Loads the descriptor into a0.0. Surface and sampler may turn out to be immediates after all.
void LoadComputedDescriptor(
    CNativeEmitter& emitter, uint32_t descriptor, const SComputedIndices& indices);

} // namespace Dovr3D
