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

// A value for the first plane of a format, and one for the planes of chroma behind it.
struct SPlaneValues {
    uint32_t luma = 0;
    uint32_t chroma = 0;
};

constexpr bool IsPlanar(EMediaFormat format) {
    return HasTwoPlanes(format) || HasThreePlanes(format);
}

SExtent VpGetChromaSubsampling(EMediaFormat format);
// The size of a chroma plane in a planar format whose luma has the given size.
SExtent VpGetChromaPlaneSize(EMediaFormat format, uint32_t width, uint32_t height);
// How many pixels of each plane fill 32 bits.
SPlaneValues VpGetPixelsPerElement(EMediaFormat format);

// The hardware formats of plain surface states.
std::optional<uint32_t> VpGetPackedSurfaceFormat(EMediaFormat format);
std::optional<SPlaneValues> VpGetPlaneSurfaceFormats(EMediaFormat format);
// The hardware formats of surface states in the media form: of a whole surface as the deinterlacer
// reads it, and of single planes as the adaptive scaler does.
std::optional<uint32_t> VpGetMediaSurfaceFormat(EMediaFormat format);
std::optional<SPlaneValues> VpGetMediaPlaneFormats(EMediaFormat format);

} // namespace Media
