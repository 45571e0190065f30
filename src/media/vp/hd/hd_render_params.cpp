#include "media/vp/hd/hd_render_params.h"

#include "media/vp/filter_ranges.h"
#include "media/vp/layer_builder.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

ELayerKind GetKind(const CHdBlt& blt, const SHdStream& stream) {
    if (&stream == blt.FindPrimary())
        return ELayerKind::Primary;
    return stream.number == 0 && stream.surface.format == EMediaFormat::X8R8G8B8
               ? ELayerKind::Background
               : ELayerKind::SubStream;
}

VpLayer MakeLayer(ELayerKind kind, const SHdStream& stream, int32_t framesAhead = 0) {
    SLayerSample sample(framesAhead ? stream.GetNeighbour(framesAhead) : stream.surface);
    sample.sourceRect = stream.sourceRect;
    sample.destinationRect = stream.destinationRect;
    sample.start = stream.GetTime(framesAhead);
    sample.end = stream.GetTime(framesAhead + 1);
    sample.format =
        MakeSampleFormat(stream.GetSampleFormat(), GetTransferMatrix(stream.state->colourSpace));
    sample.palette = stream.state->palette.data();
    sample.planarAlpha = stream.GetAlpha();
    sample.hasExtendedGamut = stream.HasExtendedGamut();
    sample.lumaKey = stream.GetLumaKey();
    VpLayer layer = VpFillLayer(kind, sample, stream.GetTargetTime(), {true, true, true});
    layer.names.frame = stream.GetName(framesAhead);
    return layer;
}

} // namespace

CHdRenderParams::CHdRenderParams(
    const VpProcessorState& state, const CHdBlt& blt, bool compressesGamut)
    : state_(state) {
    params_.target = VpFillTargetLayer(blt.GetTarget(), blt.GetTargetRect(), blt.GetTargetMatrix());
    params_.background = {blt.GetBackground(), false};
    for (const SHdStream& stream : blt.GetStreams()) {
        VpLayer& layer =
            params_.layers[stream.number].emplace(MakeLayer(GetKind(blt, stream), stream));
        if (layer.kind != ELayerKind::Primary)
            continue;
        SetFilters(stream, layer);
        SetReferences(stream, layer);
        if (compressesGamut && layer.hasExtendedGamut &&
            state.device.IsSet(EAdapterFlag::GamutCompression))
            layer.gamutMode = state.settings.Get().GCompMode;
    }
}

// The control panel's settings come first; the stream's own filters hold where those say nothing.
void CHdRenderParams::SetFilters(const SHdStream& stream, VpLayer& layer) const {
    const CMediaDevice& device = state_.device;
    const MediaSettings& settings = state_.settings.Get();
    const SHdStreamState& own = *stream.state;
    VpSetLayerFilters(device, layer, settings);
    layer.stretch.reset();
    layer.procAmp = stream.GetProcAmp(settings);
    if (const int32_t level = own.GetLevel(EHdFilter::Noise); level > 0 && !layer.denoise) {
        layer.denoise = {.isAutomatic = true,
            .strength = float(level),
            .isLargeFrame = IsLargeDecodedFrame(layer)};
    }
    if (!(layer.sharpness > 0.0f))
        layer.sharpness = own.GetLevel(EHdFilter::Edges);
    if (!(layer.sharpness > 0.0f) || IsRgb(layer.format))
        layer.sharpness.reset();

    if (state_.report.allowsAdvancedScaling)
        layer.scalingMode = EScalingMode::Adaptive;
    SetDeinterlaceOptions(layer,
        {.isAdaptive = state_.report.deinterlaceLevel == EDeinterlaceMode::Advanced,
            .detectsFilm = device.IsSet(EAdapterFlag::FilmModeDetection) && settings.EnableFMD,
            .outputsOneField = own.GetRate() == EHdOutputRate::Half});
}

// The frame-rate converter looks at frames ahead, the deinterlacer at the one before.
void CHdRenderParams::SetReferences(const SHdStream& stream, VpLayer& layer) {
    if (stream.GetNeighbour(-1).IsLive())
        layer.names.before = stream.GetName(-1);
    const SHdStreamState& own = *stream.state;
    if (own.GetRate() == EHdOutputRate::Custom &&
        state_.device.IsSet(EAdapterFlag::FrameRateConversion)) {
        const bool isFromFilm =
            own.outputRate.CustomRate.Denominator == kHdCustomRates[0].CustomRate.Denominator;
        params_.frameRate = {!isFromFilm, stream.data->OutputIndex, stream.data->InputFrameOrField};
    }
    const bool looksAhead = params_.frameRate && !own.IsInterlaced();
    VpLayer* last = &layer;
    for (int32_t step = 1; step <= (looksAhead ? std::ssize(references_) : 1); ++step) {
        VpLayer& reference = references_[step - 1];
        reference = MakeLayer(ELayerKind::Reference, stream, looksAhead ? step : -step);
        if (!reference.IsLive())
            break;
        last->reference = &reference;
        last = &reference;
    }
}

} // namespace Media
