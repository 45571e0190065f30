// One render pass: one kernel draws one source, or a colour, into one rectangle.
#pragma once

#include <cstdint>
#include <optional>

#include "media/hw/common/non_linear_stretch.h"
#include "media/hw/common/rectangles.h"
#include "media/vp/passes/render_flags.h"
#include "media/vp/process/process_blt.h"

namespace Media {

struct VpPassParams {
    bool Has(uint32_t anyFlag) const { return request.Has(anyFlag); }
    bool IsScaled() const {
        return GetWidth(source.rect) != GetWidth(target.rect) ||
               GetHeight(source.rect) != GetHeight(target.rect);
    }
    bool IsSubpictureScaled() const {
        return GetWidth(subpicture->rect) != GetWidth(subpicture->destination) ||
               GetHeight(subpicture->rect) != GetHeight(subpicture->destination);
    }

    VpPassRequest request;
    uint32_t slot = 0;
    VpPassSurface target{};
    VpPassSurface source{};
    SFieldChoice field{};
    // The neighbour in time that the denoiser or the deinterlacer compares with.
    VpPassSurface reference{};
    // The frame without its noise, where the deinterlacer also denoises.
    VpPassSurface denoised{};
    // The frame that has the chroma, in one field, behind the fast deinterlacer, which leaves
    // chroma alone.
    VpPassSurface chromaSource{};
    bool isChromaInBottomField = false;

    std::optional<VpSubpicture> subpicture{};
    std::optional<SStretchOptions> stretch{};
    MediaProcAmpParams procAmp{};
    uint32_t detailStrength = 0;
    uint32_t fillColour = 0;
    bool isBt709 = false;
};

} // namespace Media
