// The keys of the caches that hold no stage's program. The keys that programs are compiled for are
// the compiler's: decomposers/kernel_keys.h.
#pragma once

#include <cstdint>

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

// The system kernel's program depends on the generation alone: the key is always zero.
struct SVorn6SystemInstructionKernelProgramCacheKey {
    uint32_t unused[2] = {};
};

// Stages run at the same time, so each has scratch space of its own.
struct SVorn6ScratchSpaceStateCacheKey {
    uint32_t unused = 0;
    uint32_t threadCount = 0;
    uint32_t sizePerThread = 0;
    EShaderStage stage = EShaderStage::Vertex;
};

struct SResourceStateCacheKey {
    uint32_t size = 0;
};

static_assert(sizeof(SVorn6SystemInstructionKernelProgramCacheKey) == 8);
static_assert(sizeof(SVorn6ScratchSpaceStateCacheKey) == 16);
static_assert(sizeof(SResourceStateCacheKey) == 4);

} // namespace Dovr3D
