#include "media/vp/hd/hd_processor.h"

#include "media/os/media_escapes.h"
#include "media/vp/hd/hd_passes.h"
#include "media/vp/hd/hd_render_params.h"
#include "media/vp/video_sync.h"
#include "platform/results.h"

namespace Media {

namespace {

// Of the mode report's state: what has been seen so far.
constexpr uint32_t kXvyccOutput = 1;
constexpr uint32_t kXvyccInput = 2;

EXvyccOutput GetXvyccOutput(DXVAHD_COLOR_SPACE space) {
    if (!(space.Value & space.XvYcc))
        return EXvyccOutput::Off;
    return space.Value & space.Matrix709 ? EXvyccOutput::Bt709 : EXvyccOutput::Bt601;
}

} // namespace

CHdProcessor::~CHdProcessor() {
    if (GetXvyccOutput(blt_.colourSpace) != EXvyccOutput::Off)
        VpSetXvyccOutput(state_.device, EXvyccOutput::Off);
}

HRESULT CHdProcessor::Create() {
    state_.TakePendingMode();
    state_.report.deinterlaceLevel = EDeinterlaceMode::Advanced;
    if (!CContextRenderer::IsWanted(state_.device.GetAdapterInfo()) || !context_.Create())
        return CCompositionRenderer::Create(state_, {}, renderer_);
    MediaDisplayGamut gamut;
    MediaOs_QueryDisplayGamut(state_.device, gamut);
    hasDisplayGamut_ = gamut.isValid;
    return S_OK;
}

HRESULT CHdProcessor::SetBltState(DXVAHD_BLT_STATE state, std::span<const uint8_t> data) {
    const EXvyccOutput before = GetXvyccOutput(blt_.colourSpace);
    const HRESULT result = blt_.Set(state, data);
    if (const EXvyccOutput output = GetXvyccOutput(blt_.colourSpace); output != before) {
        VpSetXvyccOutput(state_.device, output);
        state_.report.xvyccState |= kXvyccOutput;
    }
    return result;
}

HRESULT CHdProcessor::SetStreamState(
    uint32_t stream, DXVAHD_STREAM_STATE state, std::span<const uint8_t> data) {
    if (stream >= streams_.size())
        return E_INVALIDARG;
    const HRESULT result = streams_[stream].Set(state, data);
    if (streams_[stream].colourSpace.Value & DXVAHD_COLOR_SPACE::XvYcc)
        state_.report.xvyccState |= kXvyccInput;
    return result;
}

HRESULT CHdProcessor::Blt(const D3DDDIARG_VIDEOPROCESSBLTHD& arguments) {
    CHdBlt blt(blt_);
    if (const HRESULT result = blt.Read(state_.device, arguments, streams_); result < 0)
        return result;
    state_.settings.Poll();
    VpAcquireTarget(blt.GetTarget());
    VpBltParams pass;
    for (CHdPasses passes(blt, state_.settings.Get()); !passes.IsDone();) {
        const SHdStream* video = passes.BuildNext(pass);
        WaitForSources(pass);
        if (video)
            state_.report.VpUpdateModeReport(
                state_.device, video->surface.width, video->surface.height);
        if (const HRESULT result = RenderPass(blt, pass, video); result < 0)
            return result;
        if (video)
            state_.report.VpReportModes();
    }
    return S_OK;
}

void CHdProcessor::WaitForSources(const VpBltParams& pass) {
    CSourceWaitList sources;
    for (const std::optional<VpSurface>& layer : pass.layers) {
        if (layer && (layer->layerNumber == kVideoRole || layer->layerNumber == kSecondVideoRole))
            sources.Add(*layer);
    }
    sources.Wait(state_.device);
}

HRESULT CHdProcessor::RenderPass(const CHdBlt& blt, VpBltParams& pass, const SHdStream* video) {
    // A context has no limits of its own: each time it draws all, with what is ready by then.
    if (context_)
        return context_.Render(CHdRenderParams(state_, blt, !hasDisplayGamut_).Get());
    if (video) {
        VpSurface& layer = *pass.Find(kVideoRole);
        EDeinterlaceMode& mode = state_.report.deinterlaceMode;
        mode = layer.Has(VpSurface::kInterleavedFields) ? state_.report.deinterlaceLevel
                                                        : EDeinterlaceMode::None;
        if (mode == EDeinterlaceMode::Advanced)
            layer.flags |= VpSurface::kAdvancedDeinterlace;
        if (const auto values = video->GetProcAmp(state_.settings.Get()))
            renderer_->SetProcAmp(*values);
    }
    return renderer_->Render(pass);
}

} // namespace Media
