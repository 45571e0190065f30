// How the kernels of the render passes see the planes of each format.
#pragma once

#include <cstdint>
#include <optional>

#include "media/hw/common/surface_format.h"

namespace Media {

struct SExtent {
    uint32_t width = 1;
    uint32_t height = 1;
};

// Of the first plane and of those behind it.
struct SPlaneValues {
    uint32_t luma = 0;
    uint32_t chroma = 0;
};

inline constexpr uint32_t kPlaneHardwareFormat = 0x145;

constexpr bool IsPlanar(EMediaFormat format) {
    return HasTwoPlanes(format) || HasThreePlanes(format);
}

SExtent VpGetChromaSubsampling(EMediaFormat format);
// Of a planar format whose luma has this size.
SExtent VpGetChromaPlaneSize(EMediaFormat format, uint32_t width, uint32_t height);
// In 32 bits.
SPlaneValues VpGetPixelsPerElement(EMediaFormat format);

// For plain surface states.
std::optional<uint32_t> VpGetPackedSurfaceFormat(EMediaFormat format);
std::optional<SPlaneValues> VpGetPlaneSurfaceFormats(EMediaFormat format);
// For those in the media form: the deinterlacer's, and the adaptive scaler's.
std::optional<uint32_t> VpGetMediaSurfaceFormat(EMediaFormat format);
std::optional<SPlaneValues> VpGetMediaPlaneFormats(EMediaFormat format);

} // namespace Media
