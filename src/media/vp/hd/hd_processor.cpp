#include "media/vp/hd/hd_processor.h"

#include "media/os/media_escapes.h"
#include "media/vp/hd/hd_passes.h"
#include "media/vp/hd/hd_render_params.h"
#include "platform/results.h"

namespace Media {

namespace {

// Bits of the mode report's xvYCC state: what has been seen so far.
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
    if (!WaitForSurfaces(blt))
        return E_OUTOFMEMORY;
    const SHdStream* video = blt.FindPrimary();
    if (video)
        state_.report.VpUpdateModeReport(
            state_.device, video->surface.width, video->surface.height);
    SUsedModes used;
    const HRESULT result =
        context_ ? context_.Render(CHdRenderParams(state_, blt, !hasDisplayGamut_).Get())
                 : Compose(blt, used);
    if (result >= 0 && video)
        state_.report.VpReportModes(context_ ? context_.GetUsedModes() : used);
    return result;
}

bool CHdProcessor::WaitForSurfaces(const CHdBlt& blt) {
    const auto wait = [&](const MediaOsResource& surface, D3d::EGpuUse use) {
        return state_.device.WaitForResources(D3d::kMainSlot, surface, use);
    };
    bool isReady = wait(blt.GetTarget(), D3d::EGpuUse::Write);
    for (const SHdStream& stream : blt.GetStreams()) {
        isReady = isReady && wait(stream.surface, D3d::EGpuUse::Read);
        for (const int32_t framesAhead : {-1, 1, 2, 3})
            isReady = isReady && wait(stream.GetNeighbour(framesAhead), D3d::EGpuUse::Read);
    }
    return isReady;
}

HRESULT CHdProcessor::Compose(const CHdBlt& blt, SUsedModes& used) {
    VpBltParams pass;
    HRESULT result = S_OK;
    for (CHdPasses passes(blt, state_.settings.Get()); result >= 0 && !passes.IsDone();) {
        const SHdStream* video = passes.BuildNext(pass);
        if (video)
            PrepareVideo(pass, *video);
        result = renderer_->Render(pass);
        if (video)
            used = pass.used;
    }
    return result;
}

void CHdProcessor::PrepareVideo(VpBltParams& pass, const SHdStream& video) {
    VpSurface& layer = *pass.Find(kVideoRole);
    pass.used = {layer.Has(VpSurface::kInterleavedFields) ? state_.report.deinterlaceLevel
                                                          : EDeinterlaceMode::None,
        state_.report.allowsAdvancedScaling};
    if (pass.used.deinterlaceMode == EDeinterlaceMode::Advanced)
        layer.flags |= VpSurface::kAdvancedDeinterlace;
    if (const auto values = video.GetProcAmp(state_.settings.Get()))
        renderer_->SetProcAmp(*values);
}

} // namespace Media
