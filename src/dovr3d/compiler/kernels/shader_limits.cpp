/*
 * Turns a generation number and the adapter's flags into one record of limits. A constant table
 * per generation gives the starting values; a function copies it, and the flags that are set then
 * overwrite single fields or whole ranges of the copy. The kernel caps of generation 7 are
 * themselves derived from those of generation 6, so a change to the older table can reach the
 * newer one. Nothing is kept between calls.
 */
#include "dovr3d/compiler/kernels/shader_limits.h"

#include "services/adapter_flag.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

namespace {

// Twelve units with 5 threads each make 60, the highest thread maximum in kVorn6Limits. Whoever
// changes one of these numbers must look at the other table too.
constexpr SKernelCaps kVorn6Caps = {.distanceCount = 8,
    .word1 = 640,
    .generalRegisterCount = 128,
    .registerStep = 128,
    .messageRegisterCount = 24,
    .flagRegisterCount = 2,
    .word6 = 3,
    .executionUnitCount = 12,
    .executionUnitsPerGroup = 12,
    .executionUnitNumbers = 16,
    .threadsPerExecutionUnit = 5,
    .routineOffsetRegister = 0,
    .routineOffsetElement = 4,
    .registerSize = 32,
    .words14 = {1 << 24, 1 << 25, 1 << 26, 1 << 27, 1 << 28, 1 << 29, 14, 15, 0, 1 << 24, 1 << 25,
        1 << 26, 1 << 27, 0},
    .smallestJump = INT16_MIN,
    .largestJump = INT16_MAX,
    .smallestScratchSize = 1024,
    .scratchBudget = 0x200000,
    .unrollBudget = 32768,
    .kernelAlignment = 64,
    .word34 = 0,
    .directBlockSizeCount = 3,
    .directBlockSizes = {2, 4, 8},
    .indexedBlockSizeCount = 2,
    .indexedBlockSizes = {1, 4}};

// Whatever is not set here is shared with generation 6. Being constexpr, the function runs while
// kVorn7Limits is built at compile time.
constexpr SKernelCaps MakeVorn7Caps() {
    SKernelCaps caps = kVorn6Caps;
    caps.flagRegisterCount = 4;
    caps.executionUnitCount = 16;
    caps.executionUnitsPerGroup = 8;
    caps.threadsPerExecutionUnit = 8;
    return caps;
}

// A range of {0, 0} clamps every thread count to 0, so hull, tessellator and domain shaders get no
// threads on this generation.
constexpr SShaderLimits kVorn6Limits = {.vertexThreads = {1, 60},
    .hullThreads = {0, 0},
    .tessellatorThreads = {0, 0},
    .domainThreads = {0, 0},
    .geometryThreads = {1, 60},
    .pixelThreads = {4, 60},
    .pixelThreadsWithScratch = {4, 60},
    .computeThreads = {0, 60},
    .computeEntrySize = {0, 2048},
    .computeConstantSize = {0, 512},
    .word20 = 4,
    .urbRowSize = 128,
    .urbUnitSize = 32,
    .urbSize = 0x10000,
    .groupMemoryGranule = 0,
    .computeScratchBudget = 0,
    .renderCacheSize = 8192,
    .scratchAlignment = 1024,
    .kernel = kVorn6Caps};

// 16 units of 8 threads make 128, the maximum of most stages here. Pixel shaders without scratch
// memory may go beyond it, to 172, and fall back to 128 with scratch.
constexpr SShaderLimits kVorn7Limits = {.vertexThreads = {1, 128},
    .hullThreads = {1, 128},
    .tessellatorThreads = {1, 64},
    .domainThreads = {1, 128},
    .geometryThreads = {1, 128},
    .pixelThreads = {8, 172},
    .pixelThreadsWithScratch = {8, 128},
    .computeThreads = {0, 128},
    .computeEntrySize = {0, 4096},
    .computeConstantSize = {0, 1984},
    .word20 = 4,
    .urbRowSize = 64,
    .urbUnitSize = 32,
    .urbSize = 0x40000,
    .groupMemoryGranule = 4096,
    .computeScratchBudget = 0x180000,
    .renderCacheSize = 8192,
    .scratchAlignment = 1024,
    .kernel = MakeVorn7Caps()};

// In the functions that make a generation's limits, later adjustments win over earlier ones.
SShaderLimits MakeVorn6Limits(const CAdapterFlags& adapter) {
    SShaderLimits limits = kVorn6Limits;
    // Six units of 4 threads make 24, the maximum of the ranges set here. This block must come
    // first: with MorePixelThreadsAtLeast also set, the pixel range goes from {2, 24} to {6, 24},
    // and the other order would lose the 6.
    if (adapter.IsSet(EAdapterFlag::HalfConfiguration)) {
        limits.vertexThreads = limits.geometryThreads = {1, 24};
        limits.pixelThreads = limits.pixelThreadsWithScratch = {2, 24};
        limits.urbSize = 0x8000;
        limits.kernel.executionUnitCount = limits.kernel.executionUnitsPerGroup = 6;
        limits.kernel.threadsPerExecutionUnit = 4;
    }
    if (adapter.IsSet(EAdapterFlag::FewGeometryThreads))
        limits.geometryThreads.maximum = 29;
    if (adapter.IsSet(EAdapterFlag::MorePixelThreadsAtLeast))
        limits.pixelThreads.minimum = limits.pixelThreadsWithScratch.minimum = 6;
    if (adapter.IsSet(EAdapterFlag::FewPixelThreads))
        limits.pixelThreads.maximum = limits.pixelThreadsWithScratch.maximum = 24;
    return limits;
}

SShaderLimits MakeVorn7Limits(const CAdapterFlags& adapter) {
    SShaderLimits limits = kVorn7Limits;
    // Sets four stages at once and puts their minimum back to 1. The tessellator is not among
    // them.
    const auto setVertexSideThreads = [&](uint32_t most) {
        limits.vertexThreads = limits.hullThreads = {1, most};
        limits.domainThreads = limits.geometryThreads = {1, most};
    };
    // Six units of 6 threads make 36. Only pixel shaders without scratch memory may have more, 48.
    if (adapter.IsSet(EAdapterFlag::HalfConfiguration)) {
        setVertexSideThreads(36);
        limits.pixelThreads = {4, 48};
        limits.pixelThreadsWithScratch = {4, 36};
        limits.computeThreads = {0, 36};
        limits.computeConstantSize.maximum = 1008;
        limits.urbSize = 0x20000;
        limits.kernel.executionUnitCount = limits.kernel.executionUnitsPerGroup = 6;
        limits.kernel.threadsPerExecutionUnit = 6;
    }
    // Must follow the block above, which would otherwise put 1008 over the 480.
    if (adapter.IsSet(EAdapterFlag::PackedThreadIds))
        limits.computeConstantSize.maximum = 480;
    if (adapter.IsSet(EAdapterFlag::RecalculateScratchBase))
        limits.computeScratchBudget = 0x200000;
    // Two units of 8 threads make 16, the maximum of each range set here. The pixel minimum of 8
    // is half of that.
    if (adapter.IsSet(EAdapterFlag::SmallestConfiguration)) {
        setVertexSideThreads(16);
        limits.tessellatorThreads = {1, 16};
        limits.pixelThreads = limits.pixelThreadsWithScratch = {8, 16};
        limits.urbSize = 0x18000;
        limits.kernel.executionUnitCount = 2;
        limits.kernel.threadsPerExecutionUnit = 8;
    }
    // Halves the full generation 6 maxima of 60, so these become 30 whatever was set before. The
    // minima stay.
    if (adapter.IsSet(EAdapterFlag::FewThreads)) {
        limits.vertexThreads.maximum = kVorn6Limits.vertexThreads.maximum / 2;
        limits.geometryThreads.maximum = kVorn6Limits.geometryThreads.maximum / 2;
        limits.pixelThreads.maximum = kVorn6Limits.pixelThreads.maximum / 2;
        limits.pixelThreadsWithScratch.maximum = kVorn6Limits.pixelThreadsWithScratch.maximum / 2;
    }
    return limits;
}

} // namespace

SShaderLimits GetShaderLimits(uint32_t generation, const CAdapterFlags& adapter) {
    if (generation == kGeneration6)
        return MakeVorn6Limits(adapter);
    if (generation == kGeneration7 || generation == kGeneration7_5)
        return MakeVorn7Limits(adapter);
    return {};
}

} // namespace Dovr3D
