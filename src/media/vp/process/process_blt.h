// One layer of a blt, as the video-process device hands it to its render passes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "media/hw/common/colour_matrix.h"
#include "media/os/os_resource.h"
#include "media/vp/picture_choice.h"

namespace Media {

// A surface and the part of it that a pass reads or writes, which lies inside it.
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
    // Not live where there is none.
    VpPassSurface previous;
    VpPassSurface next;

    std::optional<VpSubpicture> subpicture;
    std::optional<MediaProcAmpParams> procAmp;
    // The video passes through a surface of this size.
    std::optional<SIZE> constriction;
    bool enhances = false; // through the enhancement unit, as the settings say
    bool adaptsContrast = false;
    bool denoises = false;
    uint32_t detailStrength = 0; // 0 for none
    bool isBt709 = false;
};

} // namespace Media
