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
        !reference->yPlane.IsInsideTile() && reference->names.frame.time != source.names.frame.time)
        frame.previous = *reference;
    // Without the frame before, the deinterlacer would make one picture for both fields.
    frame.deinterlaces = fields.isAdaptive && frame.previous;
    frame.isSingleField = source.isSingleField;
    frame.denoises = source.denoise && source.denoise->isEnabled;
    frame.detectsFilm = frame.deinterlaces && fields.detectsFilm;
    frame.adaptsContrast = colours.adaptsContrast;
    frame.wantsStatistics = frame.isSingleField || frame.detectsFilm ||
                            (frame.denoises && source.denoise->isAutomatic) || frame.adaptsContrast;
    // Measuring needs one of the device's few status slots, even where the GPU stores what it
    // finds. Asking for the slot takes it.
    if (frame.wantsStatistics && !hw_.HasStatusSlot())
        frame.wantsStatistics = frame.detectsFilm = frame.denoises = frame.isSingleField =
            frame.adaptsContrast = false;
    frame.enhances = frame.adaptsContrast || colours.enhancesSkinTones || colours.controlsColours;
    frame.isTopFieldFirst = frame.UsesFields() && (source.frameKind == EvenFirstEvenField ||
                                                      source.frameKind == EvenFirstOddField);
    return frame;
}

void MediaHwDndiRenderer::FetchStatistics() {
    SRingSlot slot{sequence_.GetLastTime()};
    if (!std::exchange(areStatisticsPending_, false))
        return;
    if (ReadStatistics(slot.values) < 0) {
        areStatisticsNew_ = false;
        return;
    }
    ring_[ringPosition_] = slot;
    ringPosition_ = (ringPosition_ + 1) % kRingSize;
}

// Answers how the next run weaves this frame's fields.
EFilmWeave MediaHwDndiRenderer::UpdateFilmMode(const SDndiFrame& frame, ESuccession succession) {
    if (!frame.detectsFilm || succession == ESuccession::Break) {
        detector_ = {};
        areStatisticsNew_ = false;
    }
    if (!frame.detectsFilm)
        return EFilmWeave::None;
    filmResult_ = {
        detector_.GetCadence(), detector_.IsRepeatedField(IsLaterField(frame.source.frameKind))};
    if (succession == ESuccession::Break)
        return EFilmWeave::None;
    if (succession == ESuccession::Same || !std::exchange(areStatisticsNew_, false))
        return sequence_.GetWeave();
    return detector_.Run(
        ring_[(ringPosition_ - 1) % kRingSize].values, frame.isTopFieldFirst ? 2 : 1);
}

void MediaHwDndiRenderer::RecordFrame(const VpLayer& source, bool isSame) {
    const bool isOfLastRun = isSame || source.frameKind != Progressive;
    records_[frameCount_ % records_.size()] = {frameCount_,
        (ringPosition_ - isOfLastRun) % kRingSize, source.width * source.height,
        isOfLastRun ? sequence_.GetLastTime().value_or(0) : source.names.frame.time,
        source.frameKind};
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
    statistics = {true, slot.values, record.frameKind};
    for (uint32_t& value : statistics.values)
        value /= record.pixels;
    return S_OK;
}

bool MediaHwDndiRenderer::AllocateResources(const VpLayer& source) {
    CSurfaceMaker maker(hw_.GetDevice());
    for (COwnedSurface& output : std::span(outputs_).first(outputCount_))
        maker.Make(output, EMediaFormat::YUY2, source.width, source.height, kVideoTargetFlags);
    for (COwnedSurface& output : denoised_) {
        if (maker.MakeLike(output, source))
            sequence_.ForgetDenoised();
    }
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
        .weave = sequence_.GetWeave()};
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

HRESULT MediaHwDndiRenderer::Process(SDndiFrame frame, ESuccession succession, EFilmWeave weave) {
    const VpLayer& source = frame.source;
    sequence_.BeginRun(succession, weave);
    // The last frame is taken as it was denoised: the application's own may be gone, and is not
    // denoised.
    if (const COwnedSurface& last = denoised_[sequence_.GetSide() ^ 1];
        frame.denoises && sequence_.HasDenoisedFrameBefore() && IsAlike(last, source) &&
        (frame.previous || source.frameKind == Progressive)) {
        frame.previous = last;
        frame.previous->sourceRect = source.sourceRect;
    }
    if (const HRESULT result = AllocateResources(source) ? Run(frame) : E_FAIL; result < 0)
        return result;
    sequence_.EndRun(
        source.names, frame.denoises, frame.deinterlaces && !IsLaterField(source.frameKind));
    // Only what was measured of the fields is fetched later. The engine's noise and histogram lie
    // elsewhere, and need no fetching.
    areStatisticsPending_ =
        IsEngine() ? frame.isSingleField || frame.detectsFilm : frame.wantsStatistics;
    areStatisticsNew_ = frame.detectsFilm;
    return S_OK;
}

const MediaOsSurface& MediaHwDndiRenderer::ChooseOutput(
    const SDndiFrame& frame, SRenderResults& results) const {
    const VpLayer& source = frame.source;
    const MediaOsSurface& whole =
        frame.denoises ? static_cast<const MediaOsSurface&>(GetDenoisedOutput()) : source;
    if (!frame.deinterlaces)
        return !frame.enhances       ? whole
               : frame.isSingleField ? GetFieldOutput(1)
                                     : GetEnhancedOutput();
    const bool isFilm = sequence_.GetWeave() != EFilmWeave::None;
    results.deinterlace = isFilm ? EDeinterlaceMethod::Film : EDeinterlaceMethod::Adaptive;
    return outputs_[sequence_.ChoosePicture(
        IsLaterField(source.frameKind), source.deinterlace->outputsOneField)];
}

HRESULT MediaHwDndiRenderer::Render(VpLayer& layer, SRenderResults& results) {
    const SDndiFrame frame = Describe(layer);
    if (layer.deinterlace && layer.deinterlace->isAdaptive)
        results.deinterlace = EDeinterlaceMethod::WithoutReference;
    if (!Accepts(layer) || layer.yPlane.IsInsideTile() || frame.GetWork() == SDndiWork{}) {
        sequence_.Forget();
        return S_OK;
    }
    // The statistics are fetched before a break is looked for: what was measured before one is
    // forgotten with the film's cadence.
    FetchStatistics();
    const ESuccession succession = sequence_.Relate(layer.names, params_.timeTolerance);
    const EFilmWeave weave = UpdateFilmMode(frame, succession);
    RecordFrame(layer, succession == ESuccession::Same);
    const SOptions options = {frame.GetWork(), frame.isTopFieldFirst,
        MediaHw_GetSurfaceAlignment(layer, ESurfaceExtent::Padded), layer.denoise,
        layer.enhancement, layer.gamutMode};
    const bool isMade =
        sequence_.TakeLaterField(succession, IsLaterField(layer.frameKind)) && options == options_;
    if (!isMade) {
        if (const HRESULT result = Process(frame, succession, weave); result < 0)
            return result;
        options_ = options;
    }

    const MediaOsSurface& output = ChooseOutput(frame, results);
    results.wasDenoised = frame.denoises;
    results.wasEnhanced = frame.enhances;
    const bool isWholeFrame = &output == &layer || &output == &GetDenoisedOutput();
    if (frame.UsesFields() && !isWholeFrame)
        layer.frameKind = Progressive;
    if (frame.deinterlaces)
        layer.deinterlace.reset();
    layer.isSingleField = false;
    layer.SetMemory(output);
    return S_OK;
}

} // namespace Media
