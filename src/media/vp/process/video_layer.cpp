#include "media/vp/process/video_layer.h"

#include <algorithm>

#include "media/hw/common/large_frame.h"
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

// Another frame's surface with the same part of it, or with all of it where that part lies outside.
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

// The sampler that denoises and deinterlaces reads all planes through one surface state, and no
// RGB.
bool CVideoLayer::CanDndiSamplerRead(const MediaOsSurface& frame) const {
    return IsYuv(frame.format) && !frame.yPlane.IsInsideTile() &&
           (!IsPlanar(frame.format) || MediaOs_GetPlanarSurfaceOffsets(frame,
                                           context_.IsSet(EAdapterFlag::ChromaRowsInOwnPitch)));
}

HRESULT CVideoLayer::VpPrepareVideoLayer(VpProcessBlt& layer, const SBltLayout& layout,
    const D3DDDIARG_VIDEOPROCESSBLT& blt, const VpStreamFilters* filters) {
    uint32_t& iecpMode = context_.state.report.iecpMode;
    SUsedModes& used = context_.modes.used;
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
        used.deinterlaceMode = EDeinterlaceMode::None;
    const bool isSampled = CanDndiSamplerRead(layer.source) &&
                           (!layer.previous.IsLive() || CanDndiSamplerRead(layer.previous));
    if (!isSampled) {
        used.deinterlaceMode = std::min(used.deinterlaceMode, EDeinterlaceMode::Bob);
        layer.previous = layer.next = {};
    }
    const bool isAtTile = !layer.source.yPlane.IsInsideTile();
    used.usesAdvancedScaling &= isAtTile;

    const bool isDescribed = IsDescribed(GetSampleFormat(layout.video.sample->SampleFormat));
    if (!isDescribed)
        iecpMode = 0;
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
    layer.enhances = iecpMode && context_.IsSet(EAdapterFlag::ColorControl) &&
                     !context_.IsSet(EAdapterFlag::NoEnhancementStatistics);
    layer.adaptsContrast = layer.enhances && settings.EnableACE;
    return S_OK;
}

// The deinterlacer is a frame behind, so the statistics of the frame before tell of a frame's first
// field.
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

// A constricted layer shows single fields, and spares the sampler's surfaces and history.
bool CVideoLayer::RunsSampler(const VpProcessBlt& layer) const {
    return context_.GetDeinterlacer(layer) == EDeinterlacer::Sampler && !layer.constriction;
}

// A deinterlacer that lacks its surfaces gives way to single fields.
void CVideoLayer::PrepareDeinterlacer(VpProcessBlt& layer) {
    CIntermediateSurfaces& own = context_.surfaces;
    bool isReady = true;
    const EDeinterlacer deinterlacer = context_.GetDeinterlacer(layer);
    if (deinterlacer == EDeinterlacer::MotionAdaptive) {
        isReady = own.PrepareMotionAdaptive(layer.source);
        // This deinterlacer needs the fields on both sides, so it shows the field before.
        if (isReady && layer.field.isBottomField == layer.field.isBottomFieldFirst)
            layer.source = layer.previous;
        layer.field.isBottomField ^= isReady;
    } else if (deinterlacer == EDeinterlacer::Fast) {
        isReady = own.PrepareFastDeinterlace(layer.source);
        if (!context_.modes.isMadeAhead)
            own.firstFastOutput = (own.firstFastOutput + 2) % own.fastOutputs.size();
    } else if (RunsSampler(layer)) {
        isReady = own.PrepareReferenceDeinterlace(layer.source);
        own.PrepareStatistics();
    }
    if (isReady)
        return;
    context_.modes.needsStatistics = false;
    if (context_.IsAdvanced())
        context_.modes.used.deinterlaceMode = EDeinterlaceMode::Bob;
}

// A filter that lacks its surfaces is left out.
bool CVideoLayer::PrepareSurfaces(VpProcessBlt& layer) {
    CIntermediateSurfaces& own = context_.surfaces;
    SUsedModes& used = context_.modes.used;
    const VpPassSurface source = layer.source;
    if (!own.Reserve(own.first, std::max(source.width, layer.target.width),
            std::max(source.height, layer.target.height)))
        return false;
    if (!own.Reserve(own.second, source.width, source.height)) {
        used.deinterlaceMode = std::min(used.deinterlaceMode, EDeinterlaceMode::Bob);
        layer.procAmp.reset();
    }
    PrepareDeinterlacer(layer);

    layer.denoises = layer.denoises && own.PrepareDenoise(source, context_.DenoisesByKernel());
    if (layer.denoises && context_.IsSet(EAdapterFlag::SamplerDenoise))
        own.PrepareStatistics();
    if (layer.detailStrength && context_.SharpensByKernel() &&
        context_.GetDeinterlacer(layer) != EDeinterlacer::MotionAdaptive &&
        !own.PrepareDetail(source))
        layer.detailStrength = 0;
    layer.adaptsContrast = layer.adaptsContrast && own.PrepareHistogram();
    return !context_.HasPolyphase() || !used.usesAdvancedScaling || own.PreparePolyphaseTable();
}

// ---- What comes before its passes

// Denoises into one of the two outputs, which then takes the frame's place.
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

// Denoises what the layer's passes need to be clean beforehand. `layer.denoises` stays set where
// one of those passes denoises by itself, into this output. The other output has the frame before.
HRESULT CVideoLayer::VpRunDenoisePrepass(
    VpProcessBlt& layer, const SBltLayout& layout, uint32_t output) {
    const EDeinterlacer deinterlacer = context_.GetDeinterlacer(layer);
    if (deinterlacer == EDeinterlacer::Fast)
        return S_OK;
    const bool usesSampler = RunsSampler(layer);
    if (!usesSampler && deinterlacer != EDeinterlacer::MotionAdaptive) {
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
    if (RunsSampler(layer)) {
        std::optional<SStoredStatistics> statistics;
        if (succession == ESuccession::Next)
            statistics = context_.ReadStatistics(context_.GetStatisticsRecord(1), 0);
        context_.modes.descriptorSet = uint32_t(filmMode_.ProcessRegisterFrame(
            statistics ? &statistics->registers : nullptr, layer, succession));
    } else if (context_.GetDeinterlacer(layer) == EDeinterlacer::MotionAdaptive &&
               filmMode_.CreateSurfaces(layer.source.width, layer.source.height)) {
        filmMode_.ProcessFrame(layer, succession);
    }
}

// Frames that were denoised with other options are no references, and are not shown again.
void CVideoLayer::TakeNoiseOptions(const VpProcessBlt& layer) {
    const MediaSettings& settings = context_.GetSettings();
    const SNoiseOptions noise = {layer.denoises, settings.NoiseReductionAutoDetectEnabledAlways,
        settings.NoiseReductionFactor};
    if (std::exchange(noise_, noise) == noise)
        return;
    madeAhead_.reset();
    for (auto& output : context_.surfaces.denoised)
        output.isValid = false;
}

HRESULT CVideoLayer::Render(VpProcessBlt& layer, const SBltLayout& layout, bool isRecorded) {
    if (isRecorded)
        RecordField(layer, layout.video.sample->Start);
    TakeNoiseOptions(layer);
    VpBltModes& modes = context_.modes;
    modes.succession = last_.Relate(layout.names);
    const bool isSameFrame = modes.succession == ESuccession::Same;
    modes.isMadeAhead = std::exchange(madeAhead_, {}) == layer.field && isSameFrame &&
                        context_.IsAdvanced() && !layer.constriction;
    if (modes.isMadeAhead && RunsSampler(layer))
        return ShowSecondField(layer);

    last_.Forget();
    if (!PrepareSurfaces(layer))
        return E_OUTOFMEMORY;
    CIntermediateSurfaces& own = context_.surfaces;
    // A frame that is deinterlaced again needs the motion history from before its last run.
    own.currentHistory ^= wasDeinterlaced_ && isSameFrame && RunsSampler(layer);
    // A frame that is denoised again is written over what its last run has made.
    denoisedOutput_ ^= !isSameFrame;
    auto& [denoised, isDenoisedValid] = own.denoised[denoisedOutput_];
    isDenoisedValid &= layer.denoises;
    HRESULT result = layer.denoises ? VpRunDenoisePrepass(layer, layout, denoisedOutput_) : S_OK;
    if (result < 0)
        return result;
    DetectFilm(layer, wasDeinterlaced_ ? modes.succession : ESuccession::Break);
    result = passes_.VpRenderBlt(layer, denoised);
    if (layer.denoises)
        isDenoisedValid = result >= 0 && RunsSampler(layer);
    if (result < 0)
        return result;

    last_.Take(layout.names);
    wasDeinterlaced_ = context_.IsAdvanced() && !layer.constriction;
    if (wasDeinterlaced_ && !layout.field.ShowsLaterField()) {
        madeAhead_ = layout.field;
        madeAhead_->isBottomField = !layout.field.isBottomField;
    }
    return S_OK;
}

// Shows the picture that the sampler has made of this field in the run for the frame's first one.
HRESULT CVideoLayer::ShowSecondField(VpProcessBlt& layer) {
    layer.source = GetSamePart(context_.surfaces.secondField, layer.source.rect);
    layer.previous = layer.next = {};
    layer.field = {};
    layer.denoises = false;
    return PrepareSurfaces(layer) ? passes_.VpRenderBlt(layer) : E_OUTOFMEMORY;
}

} // namespace Media
