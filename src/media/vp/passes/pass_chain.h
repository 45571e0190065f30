// Turns a layer, a border or a frame to be denoised into render passes: decides what the kernels
// must do, and leads the picture from pass to pass through the device's own surfaces.
#pragma once

#include <cstdint>

#include "media/vp/passes/render_pass.h"

namespace Media {

class CPassChain {
public:
    explicit CPassChain(VpPassContext& context) : context_(context), pass_(context) {}

    // E_FAIL where no chain of kernels can draw the blt. `denoised` is where the denoiser writes
    // the frame; only a blt that denoises needs it.
    HRESULT VpRenderBlt(const VpProcessBlt& blt, const MediaOsSurface& denoised = {});
    // `border` is 0 to 3: each border has a render slot of its own.
    HRESULT VpRenderColorFill(const VpPassSurface& target, uint32_t colour, uint32_t border);
    // Writes the whole source without its noise to the target. The reference is the frame before as
    // this function has left it.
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
