#include "media/vp/dxva2_render_params.h"

#include <algorithm>
#include <cstring>

#include "media/hw/common/rectangles.h"
#include "media/os/dxva_registry.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/picture_choice.h"
#include "media/vp/vp_colours.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

ESampleFormat GetFormat(const DXVADDI_VIDEOSAMPLE& sample) {
    return GetSampleFormat(sample.SampleFormat);
}

} // namespace

HRESULT CDxva2RenderParams::VpBuildDxva2RenderParams() {
    const Samples samples(blt_.pSrcSurfaces, blt_.NumSrcSurfaces);
    const Samples video(
        samples.begin(), std::ranges::find(samples, ESampleFormat::SubStream, GetFormat));
    const Samples subStreams = samples.subspan(video.size());
    if (video.empty() || subStreams.size() >= params_.layers.size())
        return E_INVALIDARG;

    const CMediaDevice& device = state_.device;
    state_.report.VpUpdateModeReport(device, state_.target.width, state_.target.height);
    params_.target =
        VpFillTargetLayer(state_.target, blt_.TargetRect, GetTransferMatrix(blt_.DestFormat));
    params_.targetAlpha = ToFloat(blt_.Alpha);
    params_.background = {GetHighBytes(blt_.BackgroundColor)};
    if (device.IsSet(EAdapterFlag::ImageStabilization))
        params_.stabilizationMode =
            MediaOs_ReadRegistryDword("Image Stabilization Mode", 0, kUserKey);

    AddVideo(video);
    for (uint32_t slot = 1; slot <= subStreams.size(); ++slot)
        params_.layers[slot] = MakeLayer(ELayerKind::SubStream, subStreams[slot - 1], slot);
    const auto isDead = [](const auto& layer) { return layer && !layer->IsLive(); };
    return std::ranges::any_of(params_.layers, isDead) ? E_INVALIDARG : S_OK;
}

VpLayer CDxva2RenderParams::MakeLayer(
    ELayerKind kind, const DXVADDI_VIDEOSAMPLE& given, uint32_t slot) {
    SLayerSample sample(
        MediaOsSurface::FromHandle(state_.device, given.SrcResource, given.SrcSubResourceIndex));
    sample.sourceRect = given.SrcRect;
    sample.destinationRect = given.DstRect;
    sample.start = given.Start;
    sample.end = given.End;
    sample.firstFieldShare = kPlayersShare;
    sample.format = given.SampleFormat;
    if (IsPaletted(sample.surface.format) && kind != ELayerKind::Reference) {
        std::ranges::fill(palettes_[slot], 0);
        std::memcpy(palettes_[slot], given.Pal, sizeof given.Pal);
        sample.palette = palettes_[slot];
    }
    return VpFillLayer(
        kind, sample, blt_.TargetFrame, {.pixelAlpha = kind == ELayerKind::SubStream});
}

void CDxva2RenderParams::AddVideo(Samples video) {
    const bool isAdvanced = state_.report.deinterlaceLevel == EDeinterlaceMode::Advanced;
    const SPictureChoice choice = ChoosePicture(video, blt_.TargetFrame);
    const DXVADDI_VIDEOSAMPLE& shown = video[choice.shown];

    VpLayer& primary = params_.layers[0].emplace(MakeLayer(ELayerKind::Primary, shown, 0));
    if (state_.report.allowsAdvancedScaling)
        primary.scalingMode = EScalingMode::Adaptive;
    SetDeinterlaceOptions(
        primary, {.isAdaptive = isAdvanced, .detectsFilm = bool(state_.settings.Get().EnableFMD)});
    if (state_.report.deinterlaceLevel == EDeinterlaceMode::None)
        ShowBothFields(primary);
    SetConstriction(primary);
    SetFilters(primary, IsDescribed(GetFormat(shown)));
    if (choice.before) {
        reference_ = MakeLayer(ELayerKind::Reference, video[*choice.before], 0);
        primary.names.before = reference_.names.frame;
        primary.reference = isAdvanced ? &reference_ : nullptr;
    }
}

// The control panel's settings come first; the blt's own values hold where those say nothing.
void CDxva2RenderParams::SetFilters(VpLayer& primary, bool isDescribed) const {
    using enum EAdapterFlag;
    const CMediaDevice& device = state_.device;
    const MediaSettings& settings = state_.settings.Get();
    if (isDescribed)
        VpSetLayerFilters(device, primary, settings);
    if (!settings.ProcAmpApplyAlways)
        primary.procAmp = KeepIfActive(ToProcAmp(blt_.ProcAmpValues));

    const bool isFilterable = isDescribed && VpIsYuvFourcc(primary.format);
    const int32_t detail = GetIntegerPart(blt_.DetailFilterLuma.Level);
    if (!primary.sharpness && detail <= kHighestDetailLevel)
        primary.sharpness = detail;
    if (!isFilterable || !(primary.sharpness > 0.0f) ||
        !(device.IsSet(SmallFrameDetail) || device.IsSet(ScalerSharpness)))
        primary.sharpness.reset();

    if (!primary.denoise && GetIntegerPart(blt_.NoiseFilterLuma.Level) == kHighestNoiseLevel)
        primary.denoise = {.isAutomatic = true, .strength = kHighestNoiseLevel};
    if (!isFilterable || !(device.IsSet(SmallFrameDenoise) || device.IsSet(SamplerDenoise)))
        primary.denoise.reset();
}

void CDxva2RenderParams::SetConstriction(const VpLayer& primary) {
    const SIZE size = blt_.ConstrictionSize;
    const auto narrows = [size](const RECT& rect) {
        return size.cx < GetWidth(rect) || size.cy < GetHeight(rect);
    };
    const RECT& source = primary.sourceRect;
    if (size.cx <= 0 || size.cy <= 0 || IsEmpty(source) || !narrows(source) ||
        !narrows(Intersect(primary.destinationRect, blt_.TargetRect)))
        return;
    params_.constriction = {uint32_t(std::min<int64_t>(size.cx, GetWidth(source))),
        uint32_t(std::min<int64_t>(size.cy, GetHeight(source)))};
}

} // namespace Media
