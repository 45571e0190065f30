/*
 * Implements the runtime's video-process device. Creation fills a shared state and chooses one of
 * two renderers for the object's lifetime: passes_ or the hardware context. Each blt needs a live
 * target set beforehand, and then goes to the renderer that creation chose. Both work on the same
 * VpProcessorState, so the mode, the gamut matrix and the target are set in one place.
 */
#include "media/vp/video_processor.h"

#include "media/hw/common/hw_caps.h"
#include "media/hw/common/large_frame.h"
#include "media/hw/common/rectangles.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "media/os/media_escapes.h"
#include "media/vp/context_renderer.h"
#include "media/vp/dxva2_render_params.h"
#include "media/vp/process/process_device.h"
#include "media/vp/vp_colours.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

// A GUID that matches none of the three gives None, so an unknown device still works, without
// deinterlacing.
EDeinterlaceMode GetDeinterlaceLevel(const GUID& guid) {
    if (guid == kEdgeFilteringDeviceGuid || guid == kFieldAdaptiveDeviceGuid)
        return EDeinterlaceMode::Advanced;
    return guid == DXVA2_VideoProcBobDevice ? EDeinterlaceMode::Bob : EDeinterlaceMode::None;
}

// Answers a matrix only on generation 4, with the registry value at 1 and a valid gamut from the
// display; otherwise nullopt.
std::optional<ColourMatrix> ReadGamutCorrection(CMediaDevice& device) {
    MediaDisplayGamut gamut;
    if (device.GetGeneration() == kGeneration4 &&
        MediaOs_ReadRegistryDword("Gamut Correction", 0, kMachineKey) == 1)
        MediaOs_QueryDisplayGamut(device, gamut);
    return gamut.isValid ? std::optional(VpComputeGamutMatrix(gamut.values)) : std::nullopt;
}

class CVideoProcessor final : public IVideoProcessor {
public:
    explicit CVideoProcessor(CMediaDevice& device)
        : state_(device, VpModeReport::EClient::VideoProcess) {}

    HRESULT Create(const GUID& guid, const DXVADDI_VIDEODESC& video);
    // Takes back the notification with which Create ended.
    HRESULT Close() override { return MediaOs_NotifyDecodeState(state_.device, false, 0, 0); }
    void SetRenderTarget(HANDLE resource, uint32_t subresource) override {
        state_.target = MediaOsSurface::FromHandle(state_.device, resource, subresource);
    }
    HRESULT Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt) override;

private:
    // Must stay declared before context_, whose initialiser takes it, and so is also destroyed
    // after both renderers.
    VpProcessorState state_;
    CContextRenderer context_{state_, ERenderClient::VideoProcess};
    // Null when the context renders; Blt chooses its path by this.
    std::unique_ptr<VpProcessDevice> passes_;
};

// The state is filled before either renderer is created, as both are given it. The decode state is
// notified last, so a renderer that fails leaves no notification behind.
HRESULT CVideoProcessor::Create(const GUID& guid, const DXVADDI_VIDEODESC& video) {
    CMediaDevice& device = state_.device;
    state_.TakePendingMode();
    state_.report.deinterlaceLevel = GetDeinterlaceLevel(guid);
    state_.isLargeVideo = device.IsSet(EAdapterFlag::LargeVideoHandling) &&
                          IsLargeFrame(video.SampleWidth, video.SampleHeight);
    state_.gamutMatrix = ReadGamutCorrection(device);
    const HRESULT result = !CContextRenderer::IsWanted(device.GetAdapterInfo())
                               ? VpProcessDevice::Create(state_, passes_)
                           : context_.Create() ? S_OK
                                               : E_FAIL;
    return result < 0 ? result : MediaOs_NotifyDecodeState(device, true, 0, 0);
}

// The passes get the blt as it came. What follows them is for the context alone: build the
// parameters, wait for the surfaces, render, report.
HRESULT CVideoProcessor::Blt(const D3DDDIARG_VIDEOPROCESSBLT& blt) {
    if (!state_.target.IsLive())
        return E_INVALIDARG;
    if (passes_)
        return passes_->Blt(blt, nullptr);
    // Nothing to draw counts as success, and comes before any polling or waiting.
    if (IsEmpty(blt.TargetRect))
        return S_OK;

    // Comes before the parameters are built, so that they can draw on current settings.
    state_.settings.Poll();
    CDxva2RenderParams request(state_, blt);
    if (const HRESULT result = request.VpBuildDxva2RenderParams(); result < 0)
        return result;
    const auto wait = [&](const MediaOsResource& surface, D3d::EGpuUse use) {
        return state_.device.WaitForResources(D3d::kMainSlot, surface, use);
    };
    const VpLayer& primary = *request.Get().layers[0];
    // The target is waited for as written, the first layer and its reference, if it has one, as
    // read. The || stops at the first wait that fails, and nothing is rendered.
    if (!wait(state_.target, D3d::EGpuUse::Write) || !wait(primary, D3d::EGpuUse::Read) ||
        (primary.reference && !wait(*primary.reference, D3d::EGpuUse::Read)))
        return E_OUTOFMEMORY;

    const HRESULT result = context_.Render(request.Get());
    // Modes are reported only for a blt that was rendered.
    if (result >= 0)
        state_.report.VpReportModes(context_.GetUsedModes());
    return result;
}

} // namespace

HRESULT VpCreateVideoProcessor(CMediaDevice& device, const GUID& guid,
    const DXVADDI_VIDEODESC& video, std::unique_ptr<IVideoProcessor>& created) {
    // `created` is set on success alone. After a failure the processor is deleted here without a
    // call to Close.
    std::unique_ptr<CVideoProcessor> processor(new CVideoProcessor(device));
    const HRESULT result = processor ? processor->Create(guid, video) : E_OUTOFMEMORY;
    if (result >= 0)
        created = std::move(processor);
    return result;
}

} // namespace Media
