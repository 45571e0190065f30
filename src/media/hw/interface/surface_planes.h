// Cuts a surface into the planes that a kernel binds.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/common/surface_format.h"
#include "media/hw/common/surface_state.h"
#include "platform/types.h"

namespace Media {

struct SMediaSurface : MediaOsSurface {
    SMediaSurface() = default;
    // The rectangles cover the whole surface.
    SMediaSurface(const MediaOsSurface& surface);

    RECT sourceRect{};
    RECT destinationRect{};
    int32_t palette = -1;
};

// The D3DDDI_RESOURCEFLAGS of a surface that a stage renders into.
inline constexpr uint32_t kVideoTargetFlags = 0x00802000;

// Where the planes of a surface end for the kernel. Padded: at the end of the surface, or at that
// of its source rectangle when only padding to a multiple of 16 lies between the two.
enum class ESurfaceExtent { Source, Destination, Whole, Padded };

struct SSurfaceRequest {
    // Asks for a surface state in the media form. A format that has none gets a plain state.
    bool isMediaForm = false;
    bool isWritten = false;
    bool isField = false;
    bool isBottomField = false;
    // Widths count 32-bit words, for the data port.
    bool isInWords = false;
    bool keepsThreePlanes = false;
    // NV12 gets two planes on generation 7.5, too, as it does when it is written: kernels that
    // reduce a layer strongly read them one by one.
    bool keepsChromaPlane = false;
    bool roundsWidthTo16 = false;
    // A written X8R8G8B8 surface is described without alpha, where it would otherwise get the
    // format with alpha.
    bool ignoresAlpha = false;
    ESurfaceExtent extent = ESurfaceExtent::Source;
    EChromaSiting siting = EChromaSiting::Frame;
    uint32_t memoryControl = 0; // a code that GetMemoryControlBits knows
};

struct SSurfacePlane {
    SSurfaceDescription description;
    EPlaneKind kind = EPlaneKind::Whole;
    uint32_t offset = 0;
    uint32_t slot = 0; // valid once the plane has a state
};

struct SSurfacePlanes {
    const SSurfacePlane* begin() const { return planes.data(); }
    const SSurfacePlane* end() const { return planes.data() + count; }
    const SSurfacePlane& operator[](uint32_t index) const { return planes[index]; }

    std::array<SSurfacePlane, 3> planes{};
    uint32_t count = 0;
};

struct SSurfaceSize {
    bool operator==(const SSurfaceSize&) const = default;

    uint32_t width = 0;
    uint32_t height = 0;
};

SSurfaceSize MediaHw_GetSurfaceAlignment(const SMediaSurface& surface, ESurfaceExtent extent);
// The bytes that so many rows of 32-bit pixels take, each row padded to whole registers.
// No caller reaches this.
constexpr uint64_t MediaHw_GetAlignedRowBytes(const MediaOsSurface& surface, uint32_t rows) {
    return rows * ((uint64_t{surface.width} * 4 + 31) / 32 * 32);
}
// How chroma is sited in a layer of this frame kind, 0 to 6.
EChromaSiting MediaHw_GetSamplingMode(bool isScaledByFields, uint32_t frameKind);
uint32_t GetMemoryControlBits(uint32_t generation, uint32_t code);
// Answers no planes for a format that has none, for a paletted one without its palette, and for a
// surface whose place no state can tell.
SSurfacePlanes MediaHw_SetupSurfacePlanes(
    const CMediaDevice& device, const SMediaSurface& surface, const SSurfaceRequest& request);

} // namespace Media
