// One layer of a blt, as the video-process device hands it to its render passes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "media/hw/common/colour_matrix.h"
#include "media/os/os_resource.h"
#include "media/vp/picture_choice.h"

namespace Media {

// A surface and its part that a pass reads or writes. The part lies inside the surface.
struct VpPassSurface : MediaOsSurface {
    VpPassSurface() = default;
    VpPassSurface(const MediaOsSurface& surface)
        : VpPassSurface(surface, {0, 0, int32_t(surface.width), int32_t(surface.height)}) {}
    VpPassSurface(const MediaOsSurface& surface, const RECT& part)
        : MediaOsSurface(surface), rect(part) {}

    RECT rect{};
};

using VpPalette = std::array<uint32_t, 16>;

struct VpSubpicture : VpPassSurface {
    RECT destination{};
    VpPalette palette{};
};

struct VpProcessBlt {
    VpPassSurface target;
    VpPassSurface source;
    SFieldChoice field;
    // The frames before and after the source's. Not live where the deinterlacer needs none.
    VpPassSurface previous;
    VpPassSurface next;

    std::optional<VpSubpicture> subpicture;
    std::optional<MediaProcAmpParams> procAmp;
    // The video is first reduced to this size and then drawn from there.
    std::optional<SIZE> constriction;
    bool enhances = false; // through the enhancement unit, as the settings say
    bool adaptsContrast = false;
    bool denoises = false;
    uint32_t detailStrength = 0; // 0 for none
    bool isBt709 = false;
};

} // namespace Media
