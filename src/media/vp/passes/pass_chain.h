// Turns a layer, a border or a frame to be denoised into render passes: decides what the kernels
// must do, and leads the picture from one to the next through the device's own surfaces.
#pragma once

#include <cstdint>

#include "media/vp/passes/render_pass.h"

namespace Media {

class CPassChain {
public:
    explicit CPassChain(VpPassContext& context) : context_(context), pass_(context) {}

    // E_FAIL where no kernels do that. `denoised` takes the denoiser's frame, and may be dead where
    // the blt doesn't denoise.
    HRESULT VpRenderBlt(const VpProcessBlt& blt, const MediaOsSurface& denoised = {});
    // Each of the four borders has a slot of its own.
    HRESULT VpRenderColorFill(const VpPassSurface& target, uint32_t colour, uint32_t border);
    // The whole surface, without its noise. The reference is what this made of the frame before.
    HRESULT VpRenderCopy(const MediaOsSurface& source, const MediaOsSurface& reference,
        const MediaOsSurface& target);

private:
    uint32_t GetDenoiseFlag() const;
    uint32_t GetDeinterlaceFlags(const VpProcessBlt& blt) const;
    uint32_t GetScalingFlags(const VpProcessBlt& blt, uint32_t flags);
    uint32_t GetColourFlags(const VpProcessBlt& blt) const;
    uint32_t GetFlags(const VpProcessBlt& blt);

    MediaOsSurface TakeOutput(const VpPassParams& pass, const VpProcessBlt& blt, const SIZE& size);
    bool LeadIntoNextPass(VpPassParams& pass, const VpProcessBlt& blt, VpPassSurface& next);

    VpPassContext& context_;
    CRenderPass pass_;
};

} // namespace Media
