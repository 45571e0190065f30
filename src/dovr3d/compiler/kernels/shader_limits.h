// How many threads each stage may run on an adapter, how much memory they have, and what its
// execution units can do. The state processor keeps one record and hands `kernel` to the compiler.
#pragma once

#include <cstddef>
#include <cstdint>

#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/backend/codegen/kernel_caps.h"

namespace Dovr3D {

struct SShaderLimits {
    struct SRange {
        uint32_t minimum;
        uint32_t maximum;

        // Brings the value into the range. The minimum wins where it is greater than the maximum.
        constexpr uint32_t Clamp(uint32_t value) const {
            const uint32_t limited = value < maximum ? value : maximum;
            return limited > minimum ? limited : minimum;
        }
    };

    SRange vertexThreads;
    SRange hullThreads;
    SRange tessellatorThreads;
    SRange domainThreads;
    SRange geometryThreads;
    SRange pixelThreads;
    SRange pixelThreadsWithScratch;
    SRange computeThreads;
    // Counted in registers: the URB entry of a compute thread, and the constants of all threads
    // together.
    SRange computeEntrySize;
    SRange computeConstantSize;
    uint32_t word20;
    // From here on all sizes are in bytes.
    uint32_t urbRowSize;
    uint32_t urbUnitSize; // the unit in which kernel programs count
    uint32_t urbSize;
    uint32_t groupMemoryGranule;
    uint32_t computeScratchBudget;
    uint32_t renderCacheSize;
    uint32_t scratchAlignment;

    SKernelCaps kernel;
};

static_assert(sizeof(SShaderLimits) == 70 * 4);
static_assert(offsetof(SShaderLimits, urbRowSize) == 21 * 4);
static_assert(offsetof(SShaderLimits, kernel) == 28 * 4);

// Generation 7.5 has the limits of generation 7. All are zero for a generation that is not served.
SShaderLimits GetShaderLimits(uint32_t generation, const CAdapterFlags& adapter);

} // namespace Dovr3D
