#include "media/vp/fmd/film_mode_control.h"

#include "media/vp/process/pass_engine.h"

namespace Media {

namespace {

EFirstField GetFirstField(const SFieldChoice& field) {
    return field.isBottomFieldFirst ? EFirstField::Bottom : EFirstField::Top;
}

bool IsCombed(const SFmdStatistics& statistics, uint32_t weaves) {
    const double toTop = statistics.CompareCombs(statistics.topCombs);
    const double toBottom = statistics.CompareCombs(statistics.bottomCombs);
    if (!statistics.HasTellingCounts())
        return false;
    if (weaves == 0)
        return toTop >= 1.5 || toBottom >= 1.5;
    return (weaves & CCadenceAnalysis::kWithPrevious ? toBottom : toTop) <= 2.0 / 3;
}

} // namespace

bool VpFilmMode::CreateSurfaces(uint32_t width, uint32_t height) {
    bool areAllThere = true;
    const auto create = [&](COwnedSurface& surface, EMediaFormat format, uint32_t across,
                            uint32_t down) {
        bool isNew = false;
        areAllThere &=
            surface.Reallocate(engine_.GetDevice(), format, across, down, 0, &isNew) >= 0;
        if (isNew)
            ResetHistory();
    };
    create(statistics_, EMediaFormat::P8, kFmdStatisticsWidth, kFmdStatisticsHeight);
    for (SWovenFrame& frame : woven_)
        create(frame.surface, EMediaFormat::YUY2, (width + 3) & ~3u, height);
    return areAllThere;
}

void VpFilmMode::ResetHistory() {
    state_.ResetHistory();
    weave_ = EFilmWeave::None;
    pendingStrips_.reset();
    newest_ = nullptr;
    shown_ = {};
}

EFilmWeave VpFilmMode::ProcessRegisterFrame(
    const FrameMeasurements* registers, const VpProcessBlt& blt, ESuccession succession) {
    if (succession == ESuccession::Same)
        return weave_;
    if (succession == ESuccession::Break || !registers)
        ResetHistory();
    else
        weave_ = state_.ProcessStatistics(
            *registers, GetFirstField(blt.field), blt.source.width, blt.source.height);
    return weave_;
}

void VpFilmMode::ProcessFrame(VpProcessBlt& blt, ESuccession succession) {
    if (!blt.previous.IsLive() || !statistics_.IsLive() || !woven_[0].surface.IsLive() ||
        !woven_[1].surface.IsLive())
        return ResetHistory();
    const SIZE size = {int32_t(blt.source.width), int32_t(blt.source.height)};
    if (const SIZE before = std::exchange(size_, size);
        before.cx != size.cx || before.cy != size.cy)
        ResetHistory();

    const SFramePair frames = {blt.next.IsLive() ? blt.next : blt.source, blt.previous};
    const std::optional<SFmdStatistics> statistics = Measure(frames, succession);
    const SWovenFrame* shown = std::exchange(shown_[0], shown_[1]);
    if (statistics) {
        state_.GetAnalysis().Analyze({*statistics,
            blt.field.hasBothFields ? GetFirstField(blt.field) : EFirstField::Bottom});
        Weave(frames, *statistics);
    }
    if (shown) {
        blt.source = {shown->surface, blt.source.rect};
        blt.field = {};
    }
}

// Starts the measuring pass for a new frame, and answers what the last such pass has found. Each
// result is answered once.
std::optional<SFmdStatistics> VpFilmMode::Measure(SFramePair frames, ESuccession succession) {
    std::optional<SFmdStatistics> statistics;
    if (const std::optional<uint32_t> strips = std::exchange(pendingStrips_, {})) {
        statistics = VpFmd_AccumulateKernelStatistics(statistics_, *strips);
        if (!statistics)
            ResetHistory();
    }
    if (succession == ESuccession::Same)
        return statistics;
    if (succession == ESuccession::Break) {
        ResetHistory();
        statistics.reset();
    }
    pendingStrips_ = VpFmd_RunStatisticsPass(engine_, frames, statistics_);
    if (pendingStrips_)
        return statistics;
    ResetHistory();
    return std::nullopt;
}

void VpFilmMode::Weave(SFramePair frames, const SFmdStatistics& statistics) {
    const CCadenceAnalysis& analysis = state_.GetAnalysis();
    const bool isFilm = analysis.GetCadence() != kVideo;
    const uint32_t weaves = isFilm ? analysis.GetWeaves() & CCadenceAnalysis::kOfThisField : 0;
    const bool wasWoven = std::exchange(wasWoven_, weaves != 0);
    const SWovenFrame* older = newest_;
    newest_ = &woven_[older == &woven_[0]];
    newest_->isCombed = IsCombed(statistics, weaves);
    shown_ = {};
    if (!isFilm || !VpFmd_RunFieldCopyPass(engine_, frames, weaves, newest_->surface)) {
        newest_ = nullptr;
        return;
    }

    // With this choice each picture of the film lasts as many fields as it did in the video.
    older = older ? older : newest_;
    shown_ = {wasWoven ? newest_ : older, wasWoven || !weaves ? newest_ : older};
    for (const SWovenFrame*& frame : shown_)
        frame = frame->isCombed ? nullptr : frame;
}

} // namespace Media
