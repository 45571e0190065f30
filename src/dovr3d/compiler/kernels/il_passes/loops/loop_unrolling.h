#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

struct SUnrollLimits {
    // The instructions that unrolling one loop may add.
    uint32_t fullUnrollLimit;
    // The budget for unrolling from SKernelCaps.
    uint32_t budget;
    // How many passes at a time the remaining loops run, as long as so many are left; below 2 these
    // loops stay as they are.
    uint32_t partialUnrollFactor;
};

// Writes out the passes of innermost loops whose count is known, with the indices that their
// counters make, and takes the brackets off those that run once.
uint32_t UnrollLoops(CShader& shader, const SUnrollLimits& limits);

} // namespace Dovr3D
