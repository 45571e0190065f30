// The sub-device's variant for encoders. It scales, converts and filters one video with the filters
// that each request names, or only copies a decoded frame, and tells how noisy the frames were.
// Without a hardware context it renders as a video-process device does.
#pragma once

#include <memory>

#include "media/vp/process/process_device.h"
#include "media/vp/sub_device/opened_processor.h"

namespace Media {

class CPreProcessor final : public COpenedProcessor {
public:
    CPreProcessor(CMediaDevice& device, const VpCaps& caps)
        : COpenedProcessor(
              device, caps, VpModeReport::EClient::PreProcessing, ERenderClient::Variant) {}

    HRESULT Open(const DXVADDI_VIDEODESC& video) override;

private:
    struct SRequest {
        const SClientBlt& blt;
        VpStreamFilters filters;
    };

    HRESULT Blt(SClientBlt& blt, std::span<uint8_t> bytes) override;
    HRESULT QueryNoiseLevel(VpNoiseQuery& query) override;
    HRESULT QueryRenderStatus(std::span<SRenderStatus> entries) override;

    HRESULT FastCopy(const SRequest& request, const MediaOsSurface& target);
    HRESULT Render(const SRequest& request, const MediaOsSurface& target);
    HRESULT RenderThroughContext(const SRequest& request, const MediaOsSurface& target);
    HRESULT RenderInPasses(const SRequest& request, const MediaOsSurface& target);

    std::unique_ptr<VpProcessDevice> passes_;
    COwnedSurface intermediate_;
    bool isDenoiseAutomatic_ = false;
};

} // namespace Media
