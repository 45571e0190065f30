// The sub-device's processor for players: it composes video, sub-pictures and graphics, through a
// hardware context where it gets one and through the composition renderer otherwise.
#pragma once

#include <memory>

#include "media/vp/composition/feature_selection.h"
#include "media/vp/composition/renderer.h"
#include "media/vp/sub_device/blt_translation.h"
#include "media/vp/sub_device/frame_history.h"
#include "media/vp/sub_device/opened_processor.h"

namespace Media {

class CCompositingProcessor final : public COpenedProcessor {
public:
    CCompositingProcessor(CMediaDevice& device, const VpCaps& caps)
        : COpenedProcessor(
              device, caps, VpModeReport::EClient::FastCompositing, ERenderClient::SubDevice) {}

    HRESULT Open(const DXVADDI_VIDEODESC& video) override;
    CCompositionRenderer* GetCompositionRenderer() override { return renderer_.get(); }
    bool TakesStandaloneRequests() const override { return true; }

private:
    HRESULT Blt(SClientBlt& blt, std::span<uint8_t> bytes) override;
    void TrackCadence(VpBltParams& params);
    HRESULT RenderThroughContext(const SClientBlt& blt);
    HRESULT Compose(VpBltParams& params);
    HRESULT Draw(VpBltParams& params);
    void ReportModes(VpBltParams& params);
    HRESULT AnswerColour(
        VpExtensionRequest& request, uint32_t colourWord, std::span<uint8_t> bytes);

    std::unique_ptr<CCompositionRenderer> renderer_;
    SFeatureModes modes_;
    CFieldTimes fieldTimes_;
    CCadenceTracker cadence_;
    ETransferMatrix announcedMatrix_ = ETransferMatrix::Unknown;
};

} // namespace Media
