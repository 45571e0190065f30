#include "media/hw/filters/dndi_stage.h"

#include "media/hw/common/dndi_kernel.h"

namespace Media {

using enum EFrameKind;

SDndiFrame MediaHwDndiRenderer::Describe(const VpLayer& source) const {
    const SDeinterlaceOptions fields = source.deinterlace.value_or(SDeinterlaceOptions{});
    const SEnhancementOptions colours = source.enhancement.value_or(SEnhancementOptions{});
    const VpLayer* reference = source.reference;

    SDndiFrame frame{source};
    if (reference && reference->IsLive() && IsAlike(*reference, source) &&
        !reference->yPlane.IsInsideTile() && reference->frameId != source.frameId) {
        frame.previous = *reference;
        frame.isSecondField =
            IsSameTime(lastTime_, source.frameId, params_.timeTolerance) &&
            IsSameTime(lastReferenceTime_, reference->frameId, params_.timeTolerance);
    }
    frame.deinterlaces = fields.isAdaptive;
    frame.outputsOneField = fields.outputsOneField || !frame.previous;
    frame.isSingleField = source.isSingleField;
    frame.denoises = source.denoise && source.denoise->isEnabled;
    frame.detectsFilm = fields.isAdaptive && fields.detectsFilm;
    frame.adaptsContrast = colours.adaptsContrast;
    frame.wantsStatistics = frame.isSingleField || (frame.detectsFilm && frame.previous) ||
                            (frame.denoises && source.denoise->isAutomatic) || frame.adaptsContrast;
    // Asking takes one of the device's few slots.
    if (frame.wantsStatistics && !hw_.HasStatusSlot())
        frame.wantsStatistics = frame.detectsFilm = frame.denoises = frame.isSingleField =
            frame.adaptsContrast = false;
    frame.enhances = frame.adaptsContrast || colours.enhancesSkinTones || colours.controlsColours ||
                     source.gamutMode;
    frame.isTopFieldFirst = frame.UsesFields() && (source.frameKind == EvenFirstEvenField ||
                                                      source.frameKind == EvenFirstOddField);
    return frame;
}

// Of earlier frames only the stage's own copy is kept: the application's may be gone.
void MediaHwDndiRenderer::ChoosePrevious(SDndiFrame& frame) {
    const VpLayer& source = frame.source;
    const bool follows =
        frame.previous && (frame.isSecondField || IsSameTime(lastTime_, source.reference->frameId,
                                                      params_.timeTolerance));
    if (!follows)
        ResetFilmMode();
    const COwnedSurface& last = denoised_[turn_ ^ 1];
    if (frame.denoises && hasDenoisedLastFrame_ && IsAlike(last, source) &&
        (follows || (!frame.previous && source.frameKind == Progressive))) {
        frame.previous = last;
        frame.previous->sourceRect = source.sourceRect;
    }
}

void MediaHwDndiRenderer::FetchStatistics() {
    SRingSlot slot{lastTime_};
    if (!std::exchange(areStatisticsPending_, false))
        return;
    if (ReadStatistics(slot.values) < 0) {
        areStatisticsNew_ = false;
        return;
    }
    ring_[ringPosition_] = slot;
    ringPosition_ = (ringPosition_ + 1) % kRingSize;
    areStatisticsNew_ |= !IsEngine();
}

void MediaHwDndiRenderer::ResetFilmMode() {
    detector_ = {};
    weave_ = EFilmWeave::None;
    firstOutput_ = 0;
    areStatisticsNew_ = false;
}

void MediaHwDndiRenderer::UpdateFilmMode(const SDndiFrame& frame) {
    if (!frame.detectsFilm)
        return ResetFilmMode();
    filmResult_ = {detector_.GetCadence(), detector_.IsRepeatedField(frame.isSecondField)};
    if (std::exchange(areStatisticsNew_, false))
        weave_ = detector_.Run(
            ring_[(ringPosition_ - 1) % kRingSize].values, frame.isTopFieldFirst ? 2 : 1);
}

void MediaHwDndiRenderer::RecordFrame(const VpLayer& source) {
    const bool isOfLastRun = source.frameKind != Progressive && !source.isRepeatedField;
    records_[frameCount_ % records_.size()] = {frameCount_,
        (ringPosition_ - isOfLastRun) % kRingSize, source.width * source.height,
        isOfLastRun ? lastTime_.value_or(0) : source.frameId, source.frameKind,
        source.isRepeatedField};
    ++frameCount_;
}

HRESULT MediaHwDndiRenderer::GetFrameStatistics(uint32_t frame, SFrameStatistics& statistics) {
    statistics = {};
    const SFrameRecord& record = records_[frame % records_.size()];
    if (record.frame != frame || record.pixels == 0)
        return E_FAIL;
    FetchStatistics();
    const SRingSlot& slot = ring_[record.slot];
    if (slot.time != record.time)
        return IsEngine() ? E_FAIL : S_OK;
    statistics = {true, slot.values, record.frameKind, record.isRepeatedField};
    for (uint32_t& value : statistics.values)
        value /= record.pixels;
    return S_OK;
}

bool MediaHwDndiRenderer::AllocateResources(const VpLayer& source) {
    CSurfaceMaker maker(hw_.GetDevice());
    for (COwnedSurface& output : std::span(outputs_).first(outputCount_))
        maker.Make(output, EMediaFormat::YUY2, source.width, source.height, kVideoTargetFlags);
    for (COwnedSurface& output : denoised_)
        maker.MakeLike(output, source);
    for (COwnedSurface& history : histories_) {
        if (maker.Make(history, EMediaFormat::Statistics, source.width, source.height))
            maker.Settle(history, ResetMotionHistory(history));
    }
    return maker.IsSound();
}

SDndiParameters MediaHwDndiRenderer::GetParameters(const SDndiFrame& frame) const {
    return {.denoises = frame.denoises,
        .deinterlaces = frame.UsesFields(),
        .isTopFieldFirst = frame.isTopFieldFirst,
        .isFirstFrame = !frame.previous,
        .isProgressive = frame.denoises && frame.source.frameKind == Progressive,
        .weave = weave_};
}

EnhancementState MediaHwDndiRenderer::GetEnhancementState(const SDndiFrame& frame) const {
    const SEnhancementOptions options = frame.source.enhancement.value_or(SEnhancementOptions{});
    EnhancementState state;
    if (options.enhancesSkinTones)
        state.SetSkinToneLevel(options.skinToneLevel);
    if (frame.adaptsContrast) {
        state.EnableContrast();
        state.SetToneCurve(curve_);
    }
    if (options.controlsColours)
        state.SetSaturations({options.magenta, options.red, options.yellow, options.green,
            options.cyan, options.blue});
    return state;
}

HRESULT MediaHwDndiRenderer::Process(const SDndiFrame& frame) {
    // With three outputs, a film's frame from the run before is still there.
    firstOutput_ = weave_ == EFilmWeave::None ? 0 : (firstOutput_ + 2) % outputCount_;
    lastTime_.reset();
    hasDenoisedLastFrame_ = false;
    if (const HRESULT result = AllocateResources(frame.source) ? Run(frame) : E_FAIL; result < 0)
        return result;
    lastTime_ = frame.source.frameId;
    lastReferenceTime_ = frame.source.reference ? frame.source.reference->frameId : -1;
    // The engine's noise and histogram lie apart from what it measures of the fields.
    const bool comparesFields = frame.detectsFilm && frame.previous;
    areStatisticsPending_ =
        IsEngine() ? frame.isSingleField || comparesFields : frame.wantsStatistics;
    areStatisticsNew_ = IsEngine() && comparesFields;
    hasDenoisedLastFrame_ = frame.denoises;
    turn_ ^= 1;
    return S_OK;
}

const MediaOsSurface& MediaHwDndiRenderer::ChooseOutput(
    const SDndiFrame& frame, SRenderResults& results) const {
    const uint32_t lastTurn = turn_ ^ 1;
    const MediaOsSurface& whole = hasDenoisedLastFrame_
                                      ? static_cast<const MediaOsSurface&>(denoised_[lastTurn])
                                      : frame.source;
    if (weave_ != EFilmWeave::None) {
        results.deinterlace = EDeinterlaceMethod::Film;
        if (frame.isSingleField && frame.source.isRepeatedField)
            return whole;
        // The engine has two outputs, and shows them in their order.
        if (IsEngine())
            return GetFieldOutput(frame.isSecondField);
        return GetFieldOutput(frame.isSecondField ? 0 : 2);
    }
    if (!frame.deinterlaces)
        return frame.enhances ? outputs_[frame.isSingleField ? 1 : lastTurn] : whole;
    const EFrameKind kind = frame.source.frameKind;
    const bool isLaterField =
        kind == SingleOddField || kind == EvenFirstOddField || kind == OddFirstEvenField;
    results.deinterlace =
        frame.previous ? EDeinterlaceMethod::Adaptive : EDeinterlaceMethod::WithoutReference;
    return GetFieldOutput(frame.outputsOneField || isLaterField);
}

HRESULT MediaHwDndiRenderer::Render(VpLayer& layer, SRenderResults& results) {
    if (!Accepts(layer) || layer.yPlane.IsInsideTile())
        return S_OK;
    SDndiFrame frame = Describe(layer);
    if (!frame.denoises && !frame.UsesFields() && !frame.enhances)
        return S_OK;
    ChoosePrevious(frame);
    FetchStatistics();
    UpdateFilmMode(frame);
    RecordFrame(layer);
    // The run for the first field has made both.
    if (!frame.isSecondField || !frame.UsesFields() || !IsAlike(denoised_[0], layer)) {
        if (const HRESULT result = Process(frame); result < 0)
            return result;
    }

    const MediaOsSurface& output = ChooseOutput(frame, results);
    results.wasDenoised = frame.denoises;
    results.wasEnhanced = frame.enhances;
    const bool isWholeFrame = &output == &layer || &output == &denoised_[turn_ ^ 1];
    if (frame.UsesFields() && !isWholeFrame)
        layer.frameKind = Progressive;
    if (frame.deinterlaces)
        layer.deinterlace.reset();
    layer.isSingleField = false;
    layer.SetMemory(output);
    return S_OK;
}

} // namespace Media
