#include "media/vp/layer_builder.h"

#include "media/hw/common/large_frame.h"
#include "media/hw/common/rectangles.h"
#include "media/hw/kernels/layer_preparation.h"
#include "media/hw/renderer/renderer_surface.h"
#include "media/os/media_device.h"
#include "media/os/media_settings.h"
#include "media/vp/decode_kind.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/picture_choice.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

bool IsInRgb(EMediaFormat format) {
    return IsRgb(format) || format == EMediaFormat::P8;
}

EColourSpace GetColourSpace(const SLayerSample& sample) {
    const MediaOsSurface& surface = sample.surface;
    return IsInRgb(surface.format)
               ? EColourSpace::Rgb
               : MediaHw_DefaultColorSpace(surface.format, GetTransferMatrix(sample.format), false,
                     surface.width, surface.height);
}

EFrameKind GetFrameKind(const SFieldChoice& field) {
    using enum EFrameKind;
    if (!field.isInterlaced)
        return Progressive;
    if (!field.hasBothFields)
        return field.isBottomField ? SingleOddField : SingleEvenField;
    if (field.isBottomFieldFirst)
        return field.isBottomField ? OddFirstOddField : OddFirstEvenField;
    return field.isBottomField ? EvenFirstOddField : EvenFirstEvenField;
}

SLayerBlend GetBlend(ELayerKind kind, const SLayerSample& sample, SStreamFeatures features) {
    const EMediaFormat format = sample.surface.format;
    if (features.planarAlpha && sample.planarAlpha < 1)
        return {EBlendMode::ConstantAlpha, std::max(sample.planarAlpha, 0.0f)};
    const bool hasAlpha = format == EMediaFormat::A8R8G8B8 || IsPaletted(format) ||
                          (format == EMediaFormat::AYUV && kind == ELayerKind::SubStream);
    if (!features.pixelAlpha || !hasAlpha)
        return {};
    return {sample.hasAlternateAlpha ? EBlendMode::AlternateAlpha : EBlendMode::PixelAlpha};
}

} // namespace

VpLayer VpFillLayer(
    ELayerKind kind, const SLayerSample& sample, int64_t targetTime, SStreamFeatures features) {
    VpLayer layer(sample.surface);
    layer.kind = kind;
    layer.names.frame = MakeFrameName(sample.surface, sample.start, sample.end);
    layer.sourceRect = Intersect(sample.sourceRect, layer.sourceRect);
    layer.destinationRect = sample.destinationRect;
    layer.colourSpace = GetColourSpace(sample);
    layer.hasExtendedGamut = sample.hasExtendedGamut && !IsInRgb(layer.format);
    if (sample.palette) {
        layer.colours = {{sample.palette, CountPaletteEntries(layer.format)}, layer.colourSpace,
            layer.format == EMediaFormat::P8};
    }
    layer.blend = GetBlend(kind, sample, features);
    if (features.lumaKey)
        layer.lumaKey = sample.lumaKey;
    layer.frameKind = GetFrameKind(ChooseField(GetSampleFormat(sample.format), sample.start,
        sample.end, targetTime, sample.firstFieldShare));
    SetDeinterlaceOptions(layer, {.outputsOneField = true});
    return layer;
}

VpLayer VpFillTargetLayer(const MediaOsSurface& surface, const RECT& rect, ETransferMatrix matrix) {
    SLayerSample sample(surface);
    sample.sourceRect = sample.destinationRect = rect;
    sample.format = MakeSampleFormat(ESampleFormat::Progressive, matrix);
    return VpFillLayer(ELayerKind::Target, sample);
}

void SetDeinterlaceOptions(VpLayer& layer, const SDeinterlaceOptions& options) {
    if (IsFieldOfFrame(layer.frameKind))
        layer.deinterlace = options;
}

void ShowBothFields(VpLayer& layer) {
    layer.frameKind = EFrameKind::Progressive;
    layer.deinterlace.reset();
}

void VpSetLayerFilters(const CMediaDevice& device, VpLayer& layer, const MediaSettings& settings) {
    if (settings.ProcAmpApplyAlways)
        layer.procAmp = KeepIfActive(ToProcAmp(settings));
    if (device.IsSet(EAdapterFlag::SamplerDenoise) && settings.NoiseReductionEnabledAlways &&
        (settings.NoiseReductionAutoDetectEnabledAlways || settings.NoiseReductionFactor > 0)) {
        layer.denoise = {.denoisesChroma = bool(settings.NoiseReductionEnableChroma),
            .isAutomatic = bool(settings.NoiseReductionAutoDetectEnabledAlways),
            .strength = settings.NoiseReductionFactor,
            .isLargeFrame = IsLargeDecodedFrame(layer)};
    }
    if (settings.SharpnessEnabledAlways)
        layer.sharpness = settings.SharpnessFactor;
    if (settings.EnableNLAS) {
        layer.stretch = {
            settings.NLASVerticalCrop, settings.NLASHLinearRegion, settings.NLASNonLinearCrop};
    }
    if (device.IsSet(EAdapterFlag::ColorControl) &&
        (settings.EnableSTE || settings.EnableACE || settings.EnableTCC)) {
        layer.enhancement = {bool(settings.EnableACE), bool(settings.EnableSTE),
            bool(settings.EnableTCC), settings.SkinTone, uint8_t(settings.SatFactorRed),
            uint8_t(settings.SatFactorGreen), uint8_t(settings.SatFactorBlue),
            uint8_t(settings.SatFactorCyan), uint8_t(settings.SatFactorMagenta),
            uint8_t(settings.SatFactorYellow)};
    }
}

std::optional<MediaProcAmpParams> KeepIfActive(const MediaProcAmpParams& values) {
    return VpIsProcAmpActive(values) ? std::optional(values) : std::nullopt;
}

bool IsLargeDecodedFrame(const VpLayer& layer) {
    return IsLargeDecodedFrame(GetDecodeKind(layer), layer.width, layer.height);
}

} // namespace Media
