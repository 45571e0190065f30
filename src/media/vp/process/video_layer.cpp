#include "media/vp/process/video_layer.h"

#include <algorithm>

#include "media/hw/common/saturate.h"
#include "media/os/planar_offsets.h"
#include "media/vp/decode_kind.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/sample_format.h"
#include "media/vp/sub_device/requests.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

constexpr uint32_t kStrongestDetail = 63;

// The same part of another frame.
VpPassSurface GetSamePart(const MediaOsSurface& surface, const RECT& part) {
    const RECT whole = VpPassSurface(surface).rect;
    return {surface, IsEmpty(Intersect(part, whole)) ? whole : Intersect(part, whole)};
}

std::optional<SIZE> GetConstriction(SIZE size, const VpProcessBlt& layer) {
    const auto covers = [&](const RECT& rect) {
        return size.cx >= GetWidth(rect) && size.cy >= GetHeight(rect);
    };
    if (size.cx <= 0 || size.cy <= 0 || covers(layer.target.rect) || covers(layer.source.rect))
        return std::nullopt;
    return SIZE{LONG(std::min<int64_t>(size.cx, GetWidth(layer.target.rect))),
        LONG(std::min<int64_t>(size.cy, GetHeight(layer.target.rect)))};
}

} // namespace

// ---- What is asked for

void CVideoLayer::ChooseFilters(VpProcessBlt& layer, const D3DDDIARG_VIDEOPROCESSBLT& blt) {
    const MediaSettings& settings = context_.GetSettings();
    const int32_t noise = GetIntegerPart(blt.NoiseFilterLuma.Level);
    const bool wantsDenoise =
        settings.NoiseReductionEnabledAlways
            ? settings.NoiseReductionAutoDetectEnabledAlways || settings.NoiseReductionFactor > 0
            : noise == kHighestNoiseLevel;
    layer.denoises = wantsDenoise &&
                     (context_.DenoisesByKernel() || context_.IsSet(EAdapterFlag::SamplerDenoise));

    const int32_t detail = settings.SharpnessEnabledAlways
                               ? SaturateTo<int32_t>(settings.SharpnessFactor)
                               : GetIntegerPart(blt.DetailFilterLuma.Level);
    if (detail > 0 && detail <= kHighestDetailLevel &&
        (context_.SharpensByKernel() || context_.IsSet(EAdapterFlag::ScalerSharpness)))
        layer.detailStrength = std::min<uint32_t>(detail, kStrongestDetail);
    context_.modes.stretches =
        context_.IsSet(EAdapterFlag::NonLinearStretch) && settings.EnableNLAS;
}

void CVideoLayer::ChooseFilters(VpProcessBlt& layer, const VpStreamFilters& filters) {
    const uint32_t detail = std::min<uint32_t>(filters.detailLevel, kStrongestDetail);
    MediaSettings& settings = context_.GetSettings();
    settings.EnableFMD = filters.DetectsFilm();
    settings.NoiseReductionAutoDetectEnabledAlways = filters.IsDenoiseAutomatic();
    settings.NoiseReductionFactor = filters.noiseLevel;
    settings.SharpnessFactor = detail;
    layer.denoises = context_.IsSet(EAdapterFlag::SamplerDenoise) &&
                     (filters.noiseLevel || filters.IsDenoiseAutomatic());
    layer.detailStrength = context_.IsSet(EAdapterFlag::ScalerSharpness) ? detail : 0;
}

// It takes one state for all planes, and no RGB.
bool CVideoLayer::CanDndiSamplerRead(const MediaOsSurface& frame) const {
    return IsYuv(frame.format) && !frame.yPlane.IsInsideTile() &&
           (!IsPlanar(frame.format) || MediaOs_GetPlanarSurfaceOffsets(frame,
                                           context_.IsSet(EAdapterFlag::ChromaRowsInOwnPitch)));
}

HRESULT CVideoLayer::VpPrepareVideoLayer(VpProcessBlt& layer, const SBltLayout& layout,
    const D3DDDIARG_VIDEOPROCESSBLT& blt, const VpStreamFilters* filters) {
    VpModeReport& report = context_.state.report;
    const MediaSettings& settings = context_.GetSettings();
    layer.source = layout.video.GetSource();
    layer.field = layout.field;
    layer.isBt709 = layout.isBt709;
    if (layout.previous) {
        layer.previous = GetSamePart(layout.previous.GetSource(), layer.source.rect);
        layer.next = GetSamePart(layout.next.GetSource(), layer.source.rect);
    }
    context_.modes.decodeKind = GetDecodeKind(layer.source);
    if (!layer.field.hasBothFields)
        report.deinterlaceMode = EDeinterlaceMode::None;
    const bool isSampled = CanDndiSamplerRead(layer.source) &&
                           (!layer.previous.IsLive() || CanDndiSamplerRead(layer.previous));
    if (!isSampled) {
        report.deinterlaceMode = std::min(report.deinterlaceMode, EDeinterlaceMode::Bob);
        layer.previous = layer.next = {};
    }
    const bool isAtTile = !layer.source.yPlane.IsInsideTile();
    report.usesAdvancedScaling &= isAtTile;

    const bool isDescribed = IsDescribed(GetSampleFormat(layout.video.sample->SampleFormat));
    if (!isDescribed)
        report.iecpMode = 0;
    layer.constriction = GetConstriction(blt.ConstrictionSize, layer);
    if (!VpIsYuvFourcc(layer.source.format))
        return layer.constriction && !IsYuv(layer.source.format) ? E_INVALIDARG : S_OK;

    const MediaProcAmpParams procAmp =
        !settings.ProcAmpApplyAlways ? ToProcAmp(filters ? filters->procAmp : blt.ProcAmpValues)
        : isDescribed                ? ToProcAmp(settings)
                                     : MediaProcAmpParams();
    if (VpIsProcAmpActive(procAmp))
        layer.procAmp = procAmp;
    if (isDescribed && filters)
        ChooseFilters(layer, *filters);
    else if (isDescribed)
        ChooseFilters(layer, blt);
    if (IsLargeFrame(layer.source.width, layer.source.height)) {
        layer.denoises &= !context_.DenoisesByKernel();
        if (context_.SharpensByKernel() || !context_.IsSet(EAdapterFlag::LargeFrameSharpness))
            layer.detailStrength = 0;
    }
    layer.denoises &= isSampled;
    layer.detailStrength *= isAtTile;
    layer.enhances = report.iecpMode && context_.IsSet(EAdapterFlag::ColorControl) &&
                     !context_.IsSet(EAdapterFlag::NoEnhancementStatistics);
    layer.adaptsContrast = layer.enhances && settings.EnableACE;
    return S_OK;
}

// Its first field is judged by the frame before, for the deinterlacer is a frame behind.
void CVideoLayer::RecordField(const VpProcessBlt& layer, int64_t start) {
    const bool isSecondField = context_.IsAdvanced() && lastStart_ == start;
    context_.frameCount += !isSecondField;
    fields_[fieldCount_ % fields_.size()] = {.index = fieldCount_,
        .frame = context_.frameCount - 1 - (context_.IsAdvanced() && !isSecondField),
        .order = !layer.field.isInterlaced        ? EFieldOrder::Progressive
                 : layer.field.isBottomFieldFirst ? EFieldOrder::BottomFirst
                                                  : EFieldOrder::TopFirst,
        .isSecondField = isSecondField};
    ++fieldCount_;
    lastStart_ = start;
}

// ---- What it needs

bool CVideoLayer::UsesFastDeinterlacer(const VpProcessBlt& layer) const {
    return !context_.IsMotionAdaptive() && context_.IsFastDeinterlacing() &&
           (HasThreePlanes(layer.source.format) || layer.source.format == EMediaFormat::NV12);
}

bool CVideoLayer::UsesSamplerDeinterlacer(const VpProcessBlt& layer) const {
    return layer.previous.IsLive() && context_.RunsDndiSampler() && !layer.constriction &&
           !context_.IsMotionAdaptive() && !UsesFastDeinterlacer(layer);
}

// Without its surfaces each gives way to single fields.
void CVideoLayer::PrepareDeinterlacer(VpProcessBlt& layer) {
    CIntermediateSurfaces& own = context_.surfaces;
    bool isReady = true;
    if (context_.IsMotionAdaptive()) {
        isReady = own.PrepareMotionAdaptive(layer.source);
        // It needs the fields on both sides, so it shows the one before.
        if (isReady && layer.field.isBottomField == layer.field.isBottomFieldFirst)
            layer.source = layer.previous;
        layer.field.isBottomField ^= isReady;
    } else if (UsesFastDeinterlacer(layer)) {
        isReady = own.PrepareFastDeinterlace(layer.source);
        if (!context_.modes.isRepeatedFrame)
            own.firstFastOutput = (own.firstFastOutput + 2) % own.fastOutputs.size();
    } else if (UsesSamplerDeinterlacer(layer)) {
        isReady = own.PrepareReferenceDeinterlace(layer.source);
        own.PrepareStatistics();
    }
    if (isReady)
        return;
    context_.modes.needsStatistics = false;
    if (context_.IsAdvanced())
        context_.state.report.deinterlaceMode = EDeinterlaceMode::Bob;
}

// A filter that lacks its surfaces is left out.
bool CVideoLayer::PrepareSurfaces(VpProcessBlt& layer) {
    CIntermediateSurfaces& own = context_.surfaces;
    VpModeReport& report = context_.state.report;
    const VpPassSurface source = layer.source;
    if (!own.Reserve(own.first, std::max(source.width, layer.target.width),
            std::max(source.height, layer.target.height)))
        return false;
    if (!own.Reserve(own.second, source.width, source.height)) {
        report.deinterlaceMode = std::min(report.deinterlaceMode, EDeinterlaceMode::Bob);
        layer.procAmp.reset();
    }
    PrepareDeinterlacer(layer);

    layer.denoises = layer.denoises && own.PrepareDenoise(source, context_.DenoisesByKernel());
    if (layer.denoises && context_.IsSet(EAdapterFlag::SamplerDenoise))
        own.PrepareStatistics();
    if (layer.detailStrength && context_.SharpensByKernel() && !context_.IsMotionAdaptive() &&
        !own.PrepareDetail(source))
        layer.detailStrength = 0;
    layer.adaptsContrast = layer.adaptsContrast && own.PrepareHistogram();
    return !context_.HasPolyphase() || !report.usesAdvancedScaling || own.PreparePolyphaseTable();
}

// ---- What comes before its passes

// Puts the result in the frame's place.
HRESULT CVideoLayer::Denoise(VpPassSurface& frame, uint32_t output) {
    auto& [surface, isValid] = context_.surfaces.denoised[output];
    const auto& before = context_.surfaces.denoised[output ^ 1];
    const MediaOsSurface& reference =
        before.isValid ? static_cast<const MediaOsSurface&>(before.surface) : frame;
    const HRESULT result = passes_.VpRenderCopy(frame, reference, surface);
    isValid = result >= 0;
    if (result >= 0)
        frame = GetSamePart(surface, frame.rect);
    return result;
}

// Where the layer still denoises afterwards, its own pass does, into that output. The other one
// holds the frame before.
HRESULT CVideoLayer::VpRunDenoisePrepass(
    VpProcessBlt& layer, const SBltLayout& layout, uint32_t output) {
    if (UsesFastDeinterlacer(layer))
        return S_OK;
    const bool usesSampler = UsesSamplerDeinterlacer(layer);
    if (!usesSampler && !context_.IsMotionAdaptive()) {
        layer.denoises = false;
        return Denoise(layer.source, output);
    }

    const bool showsPrevious = static_cast<const MediaOsResource&>(layer.source) == layer.previous;
    const auto& before = context_.surfaces.denoised[output ^ 1];
    if (before.isValid && context_.modes.succession != ESuccession::Break)
        layer.previous = GetSamePart(before.surface, layer.previous.rect);
    else if (const HRESULT result = Denoise(layer.previous, output ^ 1); result < 0)
        return result;
    if (usesSampler && !context_.DenoisesByKernel())
        return S_OK;

    layer.denoises = false;
    VpPassSurface frame = layout.video.GetSource();
    const HRESULT result = Denoise(frame, output);
    layer.source = showsPrevious ? layer.previous : frame;
    layer.next = frame;
    return result;
}

void CVideoLayer::DetectFilm(VpProcessBlt& layer, ESuccession succession) {
    if (!context_.GetSettings().EnableFMD || !context_.IsSet(EAdapterFlag::FilmModeDetection))
        return filmMode_.ResetHistory();
    if (UsesSamplerDeinterlacer(layer)) {
        std::optional<SStoredStatistics> statistics;
        if (succession == ESuccession::Next)
            statistics = context_.ReadStatistics(context_.GetStatisticsRecord(1), 0);
        context_.modes.descriptorSet = uint32_t(filmMode_.ProcessRegisterFrame(
            statistics ? &statistics->registers : nullptr, layer, succession));
    } else if (context_.IsMotionAdaptive() &&
               filmMode_.CreateSurfaces(layer.source.width, layer.source.height)) {
        filmMode_.ProcessFrame(layer, succession);
    }
}

HRESULT CVideoLayer::Render(VpProcessBlt& layer, const SBltLayout& layout, bool isRecorded) {
    CIntermediateSurfaces& own = context_.surfaces;
    if (isRecorded)
        RecordField(layer, layout.video.sample->Start);
    const MediaSettings& settings = context_.GetSettings();
    const SNoiseOptions noise = {layer.denoises, settings.NoiseReductionAutoDetectEnabledAlways,
        settings.NoiseReductionFactor};
    const bool isNoiseMoved = std::exchange(noise_, noise) != noise;
    const ESuccession succession = last_.Relate(layout.names);
    for (auto& output : own.denoised)
        output.isValid &= !isNoiseMoved;
    const bool runsAgain = wasDeinterlaced_ && succession == ESuccession::Same;
    const bool isRepeated = context_.IsAdvanced() && !layer.constriction && runsAgain &&
                            !isNoiseMoved && isLaterFieldDue_ && layer.field.ShowsLaterField() &&
                            layer.field.isBottomFieldFirst == wasBottomFieldFirst_;
    context_.modes.succession = succession;
    context_.modes.isRepeatedFrame = isRepeated;
    isLaterFieldDue_ = !layer.field.ShowsLaterField();
    const bool showsSecondField = isRepeated && UsesSamplerDeinterlacer(layer);
    if (showsSecondField) {
        layer.source = GetSamePart(own.secondField, layer.source.rect);
        layer.previous = layer.next = {};
        layer.field = {};
        layer.denoises = false;
    } else {
        last_.Forget();
    }
    if (!PrepareSurfaces(layer))
        return E_OUTOFMEMORY;

    // Its own motion is none that came before the frame.
    own.currentHistory ^= runsAgain && UsesSamplerDeinterlacer(layer);
    // A frame that is shown again takes the place of its last run.
    denoisedOutput_ ^= !showsSecondField && succession != ESuccession::Same;
    const uint32_t output = denoisedOutput_;
    own.denoised[output].isValid &= layer.denoises || showsSecondField;
    HRESULT result = layer.denoises ? VpRunDenoisePrepass(layer, layout, output) : S_OK;
    if (result < 0)
        return result;
    if (!showsSecondField)
        DetectFilm(layer, wasDeinterlaced_ ? succession : ESuccession::Break);
    result = passes_.VpRenderBlt(layer, own.denoised[output].surface);
    if (layer.denoises) {
        own.denoised[output].isValid = result >= 0 && UsesSamplerDeinterlacer(layer);
    }
    if (result >= 0 && !showsSecondField) {
        last_.Take(layout.names);
        wasDeinterlaced_ = context_.IsAdvanced() && !layer.constriction;
        wasBottomFieldFirst_ = layer.field.isBottomFieldFirst;
    }
    return result;
}

} // namespace Media
