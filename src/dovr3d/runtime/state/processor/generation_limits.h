// The limits of the pipeline that differ between the generations and between their models. What is
// the same on all of them stands with the commands and in pipeline_types.h.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/kernels/shader_limits.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

struct SUrbLimits {
    SRange<uint32_t> entries;
    // The size of one URB entry, in rows of the URB.
    SRange<uint32_t> entrySize;
};

struct SGenerationLimits {
    // The longest side of a surface or of a rectangle, in pixels.
    uint32_t largestSurface;
    uint32_t largestArray;
    uint32_t lastMipLevel;
    int32_t largestGuardBand;
    // The most registers of push constants that one piece can have.
    uint32_t longestPushConstants;
    // The number of values in which stream output counts what it wrote into a buffer.
    uint32_t counterStorageUnits;
    // What a stage may read of a URB entry, in pairs of rows of 16 bytes. The first two limits are
    // those of the vertex, geometry and hull stage.
    SRange<uint32_t> urbReadOffset;
    SRange<uint32_t> urbReadLength;
    SRange<uint32_t> domainUrbReadOffset;
    SRange<uint32_t> domainUrbReadLength;
    SUrbLimits vertexUrb;
    SUrbLimits hullUrb;
    SUrbLimits domainUrb;
    SUrbLimits geometryUrb;
    // The number of URB entries of a stage is a multiple of this.
    uint32_t urbEntryGranule;
    // What the hull and the geometry stage keep at the end of the URB, in words.
    uint32_t hullUrbTail;
    uint32_t geometryUrbTail;
    // The most attributes that the pixel stage can be given.
    uint32_t attributeCount;
    // How far the pointer to a binding table reaches, in bytes.
    uint32_t bindingTableReach;
    SRange<uint32_t> computeUrbEntries;
    // The largest scratch space of a compute thread, in bytes; such sizes go in steps of 1 KiB.
    uint32_t largestLinearScratch;

    SShaderLimits shaders;

    constexpr SRange<int32_t> GetOriginRange() const {
        const auto size = static_cast<int32_t>(largestSurface);
        return {-size, size - 1};
    }
};

inline constexpr SRange<float> kLineWidthRange{0, 7.9921875f};
inline constexpr SRange<float> kPointSizeRange{0.125f, 255.875f};
inline constexpr SRange<float> kLodBiasRange{-16, 15.99f};
inline constexpr uint32_t kLargestVertexStride = 2048;

inline constexpr uint32_t kPixelThreadGranule = 2;
inline constexpr uint32_t kPushConstantPieceCount = 4;

// `generation` is one of those that the hardware layer serves.
SGenerationLimits GetGenerationLimits(uint32_t generation, const CAdapterFlags& adapter);

} // namespace Dovr3D
