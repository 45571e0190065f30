// A surface as the renderers without a hardware context pass it around, and its surface states.
#pragma once

#include <cstdint>

#include "media/hw/common/binding_table_set.h"
#include "media/hw/common/frame_sequence.h"
#include "media/hw/interface/surface_planes.h"
#include "platform/types.h"

namespace Media {

struct VpSurface : MediaOsSurface {
    enum EFlag : uint32_t {
        kPixelAlpha = 1u << 0,
        kPlanarAlpha = 1u << 1,
        kAlternateAlpha = 1u << 2,
        kLumaKey = 1u << 3,
        kColourFill = 1u << 4,
        kAdaptiveScaling = 1u << 5,
        kHasPalette = 1u << 8,
        kRenderTarget = 1u << 9,
        kProcAmp = 1u << 11,
        kAdvancedDeinterlace = 1u << 12,
        kDenoise = 1u << 13,
        kFilmMode = 1u << 14,
        kPreviousField = 1u << 15,
        kSharpness = 1u << 16,
        kSkinTones = 1u << 17,
        kColourControl = 1u << 18,
        kAdaptiveContrast = 1u << 19,
        kInterlaced = 1u << 20,
        kInterleavedFields = 1u << 21,
        kBottomField = 1u << 22,
        kBottomFieldFirst = 1u << 23,
        kSeparateFields = 1u << 24,
        kSingleField = 1u << 25,
        kWidthInWords = 1u << 31,

        kEnhancements = kSkinTones | kColourControl | kAdaptiveContrast,
        kFieldLayout = 0x3Fu << 20,
    };

    VpSurface() = default;
    // The rectangles cover the whole surface.
    VpSurface(const MediaOsSurface& surface);
    // Puts the same layer into other memory.
    void SetMemory(const MediaOsSurface& surface) { MediaOsSurface::operator=(surface); }
    bool Has(uint32_t anyFlag) const { return flags & anyFlag; }
    bool ShowsLaterField() const { return Has(kBottomField) != Has(kBottomFieldFirst); }

    uint32_t flags = 0;
    SFrameName name;
    uint32_t decodeKind = 0;
    RECT sourceRect{};
    RECT destinationRect{};
    uint32_t colourWord = 0;
    const uint32_t* palette = nullptr;
    uint32_t paletteCount = 0;
    int32_t paletteSlot = -1;
    float alpha = 1;
    uint32_t lumaKeyLow = 0;
    uint32_t lumaKeyHigh = 0;
    uint16_t sharpness = 0;
    uint32_t layerNumber = 0;
};

// The size that surface states tell: a surface ends with its source rectangle, in whole samples of
// chroma.
SSurfaceSize VpGetSampledSize(const VpSurface& surface);

// Both functions take slots and, unless `table` is negative, bind them from `entry` on. They answer
// the last slot, or -1.

// Makes one state in the media form, for NV12, YUY2, 32-bit RGB and the deinterlacer's history.
int32_t VpBindSurface(
    MediaBindingTableSet& set, const VpSurface& surface, int32_t table, uint32_t entry);
// Makes a plain state for each plane.
int32_t VpBindSurfacePlanes(MediaBindingTableSet& set, const VpSurface& surface, int32_t table,
    uint32_t entry, uint32_t memoryControl = 0);

} // namespace Media
