#include "media/vp/sub_device/compositing_processor.h"

#include <algorithm>

#include "media/os/dxva_registry.h"
#include "media/os/media_escapes.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/sub_device/request_layers.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr char kAdiMode[] = "ADI Mode";

SBufferPlacement ReadBufferPlacement() {
    const auto read = [](const char* name) {
        return int32_t(MediaOs_ReadRegistryDword(name, 0, kUserKey)) > 0;
    };
    return {read("Phase2Source"), read("Phase2RenderTarget")};
}

} // namespace

HRESULT CCompositingProcessor::Open(const DXVADDI_VIDEODESC&) {
    modes_ = {MediaOs_ReadRegistryDword(kAdiMode, 0, kUserKey | kMachineKey),
        MediaOs_ReadRegistryDword("Fast Compositing Mode", 0, kUserKey | kMachineKey)};
    const VpStreamCaps& video = caps_.sources.video;
    state_.report.deinterlaceLevel = video.deinterlace & video.kAdvancedDeinterlace
                                         ? EDeinterlaceMode::Advanced
                                         : EDeinterlaceMode{video.deinterlace & video.kFields};
    if (!CContextRenderer::IsWanted(state_.device.GetAdapterInfo()) || !context_.Create()) {
        const HRESULT result =
            CCompositionRenderer::Create(state_, ReadBufferPlacement(), renderer_);
        if (result < 0)
            return result;
    }
    if (modes_.adiMode)
        MediaOs_WriteReportValue(kAdiMode, modes_.adiMode);
    return S_OK;
}

HRESULT CCompositingProcessor::Blt(SClientBlt& blt, std::span<uint8_t> bytes) {
    state_.settings.Poll();
    if (blt.video)
        fieldTimes_.Reconstruct(*blt.video, blt.previous, blt.request.targetTime);
    VpBltParams params;
    if (const HRESULT result = VpTranslateRequest(blt, params); result < 0)
        return result;
    if (!Synchronize(blt))
        return E_OUTOFMEMORY;
    TrackCadence(params);
    // The mode report settles once what is allowed, by the size of the video: so a blt without
    // video must not settle it.
    if (const VpSurface* video = params.Find(kVideoRole))
        state_.report.VpUpdateModeReport(state_.device, video->width, video->height);

    if (const HRESULT result = context_ ? RenderThroughContext(blt) : Compose(params); result < 0)
        return result;
    ReportModes(params);
    return AnswerColour(blt.request, params.target.colourWord, bytes);
}

void CCompositingProcessor::TrackCadence(VpBltParams& params) {
    const VpSurface* video = params.Find(kVideoRole);
    if (!video || !params.previous)
        return cadence_.Reset();
    cadence_.Track(video->name.time, params.previous->name.time, !video->ShowsLaterField());
}

HRESULT CCompositingProcessor::RenderThroughContext(const SClientBlt& blt) {
    CRequestLayers layers;
    if (const HRESULT result = layers.VpBuildRenderParams(blt); result < 0)
        return result;
    if (VpLayer* video = layers.GetVideo()) {
        const MediaSettings& settings = state_.settings.Get();
        SDeinterlaceOptions deinterlace;
        if (state_.report.GetReferenceLevel() == EDeinterlaceMode::Advanced) {
            deinterlace = {true,
                state_.device.IsSet(EAdapterFlag::FilmModeDetection) && settings.EnableFMD,
                !cadence_.ShowsBothFields()};
        }
        SetDeinterlaceOptions(*video, deinterlace);
        if (state_.report.allowsAdvancedScaling)
            video->scalingMode = EScalingMode::Adaptive;
        VpSetLayerFilters(state_.device, *video, settings);
        if (IsRgb(video->format))
            video->sharpness.reset();
    }
    return context_.Render(layers.Get());
}

HRESULT CCompositingProcessor::Compose(VpBltParams& params) {
    state_.device.workloadTag.BeginPicture();
    const MediaSettings& settings = state_.settings.Get();
    const MediaProcAmpParams procAmp = ToProcAmp(settings);
    if (VpSurface* video = params.Find(kVideoRole);
        video && settings.ProcAmpApplyAlways && VpIsProcAmpActive(procAmp)) {
        renderer_->SetProcAmp(procAmp);
        video->flags |= VpSurface::kProcAmp;
    }
    if (state_.settings.TakeFilmModeChange())
        renderer_->ResetFrameHistory();
    VpSelectFeatures(state_, modes_, cadence_.ShowsBothFields(), params);
    SettleBackground(params);
    return Draw(params);
}

// Draws all layers in one composition, but for those that it has no room for.
HRESULT CCompositingProcessor::Draw(VpBltParams& params) {
    const auto isDrawn = [&params](const std::optional<VpSurface>& layer) {
        return layer && !layer->Has(VpSurface::kColourFill) &&
               IsSeen(*layer, params.target.destinationRect);
    };
    const auto isPaletted = [&isDrawn](const std::optional<VpSurface>& layer) {
        return isDrawn(layer) && layer->Has(VpSurface::kHasPalette);
    };
    // A composition's constants have no alpha for the lowest layer, so the background is drawn
    // first.
    const auto lowest = std::ranges::find_if(params.layers, isDrawn);
    if (lowest != params.layers.end() && (*lowest)->Has(VpSurface::kPlanarAlpha)) {
        VpBltParams behind;
        behind.target = params.target;
        behind.background = params.background;
        behind.layers[kBackgroundRole] = params.layers[kBackgroundRole];
        if (const HRESULT result = renderer_->Render(behind); result < 0)
            return result;
        params.layers[kBackgroundRole] = KeepPicture(behind.target);
    }
    // A composition's samplers share two palettes, so graphics with a third are drawn last.
    std::optional<VpSurface> above;
    if (std::ranges::count_if(params.layers, isPaletted) > CSamplerTables::kPaletteCount)
        above = std::exchange(params.layers[kGraphicsRole], std::nullopt);
    const HRESULT result = renderer_->Render(params);
    if (result < 0 || !above)
        return result;
    VpBltParams last;
    last.target = params.target;
    last.layers = {KeepPicture(params.target), above};
    return renderer_->Render(last);
}

void CCompositingProcessor::ReportModes(VpBltParams& params) {
    const VpSurface* video = params.Find(kVideoRole);
    const VpSurface* second = params.Find(kSecondVideoRole);
    if (!video)
        return;
    if (!state_.report.dualDecode && second && video->decodeKind && second->decodeKind)
        state_.report.dualDecode = second->decodeKind << 8 | video->decodeKind;
    state_.report.VpReportModes(context_ ? context_.GetUsedModes() : params.used);
}

// Writes the target's colour into the request, as the client hands it on to the overlay.
HRESULT CCompositingProcessor::AnswerColour(
    VpExtensionRequest& request, uint32_t colourWord, std::span<uint8_t> bytes) {
    const ETransferMatrix matrix{colourWord & kMatrixBits};
    request.flags &= ~(request.kMatrixMask | request.kExtendedGamut);
    request.flags |= uint32_t(matrix) << request.kColourShift |
                     (colourWord & kExtendedGamutBit ? request.kExtendedGamut : 0);
    WriteRecord(bytes.subspan(offsetof(VpExtensionRequest, flags)), request.flags);
    if (!caps_.announcesMatrix || matrix == ETransferMatrix::Unknown ||
        std::exchange(announcedMatrix_, matrix) == matrix)
        return S_OK;
    return VpSetXvyccOutput(state_.device,
        matrix == ETransferMatrix::Bt709 ? EXvyccOutput::Bt709 : EXvyccOutput::Bt601);
}

} // namespace Media
