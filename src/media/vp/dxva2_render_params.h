// A blt of a video-process device, as a request to its hardware context.
#pragma once

#include <span>

#include "media/vp/layer_builder.h"
#include "media/vp/processor_state.h"

namespace Media {

// This object owns what the request points to.
class CDxva2RenderParams {
public:
    // `state` must have a target, and the blt samples.
    CDxva2RenderParams(VpProcessorState& state, const D3DDDIARG_VIDEOPROCESSBLT& blt)
        : state_(state), blt_(blt) {}
    CDxva2RenderParams(const CDxva2RenderParams&) = delete;

    // E_INVALIDARG without video, with too many sub-streams, or with a sample that is no surface.
    HRESULT VpBuildDxva2RenderParams();
    VpRenderParams& Get() { return params_; }

private:
    using Samples = std::span<const DXVADDI_VIDEOSAMPLE>;

    VpLayer MakeLayer(ELayerKind kind, const DXVADDI_VIDEOSAMPLE& sample, uint32_t slot);
    void AddVideo(Samples video);
    void SetFilters(VpLayer& primary, bool isDescribed) const;
    void SetConstriction(const VpLayer& primary);

    VpProcessorState& state_;
    const D3DDDIARG_VIDEOPROCESSBLT& blt_;
    VpRenderParams params_;
    VpLayer reference_;
    uint32_t palettes_[VpRenderParams::kLayerCount][256]; // each filled when it is needed
};

} // namespace Media
