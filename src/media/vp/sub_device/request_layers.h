// A sub-device client's request, as one to the hardware context.
#pragma once

#include "media/hw/layer.h"
#include "media/vp/sub_device/client_blt.h"

namespace Media {

// This object owns what the request points to, but for the palettes, which stay in the client's
// samples.
class CRequestLayers {
public:
    CRequestLayers() = default;
    CRequestLayers(const CRequestLayers&) = delete;

    // Of each kind of sample but video the last one counts, of the sub-streams the first two.
    // E_FAIL for a surface that the table doesn't have. The video gets its filters from the caller.
    HRESULT VpBuildRenderParams(const SClientBlt& blt);
    VpRenderParams& Get() { return params_; }
    // Null when the request has no video.
    VpLayer* GetVideo();

private:
    void AddBackground(const SClientBlt& blt);

    VpRenderParams params_;
    VpLayer reference_;
};

} // namespace Media
