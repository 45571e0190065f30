#include "media/vp/fmd/fmd_state.h"

#include "media/hw/common/large_frame.h"

namespace Media {

namespace {

SFmdStatistics GetStatistics(const FrameMeasurements& measured) {
    using namespace Measurement;
    const auto counts = [&](uint32_t combed) {
        return SFmdStatistics::SCounts{combed, measured[kMovingBlocks] - combed};
    };
    return {.combing = measured[kCombing],
        .topWithOther = measured[kTopWithOther],
        .bottomWithOther = measured[kBottomWithOther],
        .own = measured[kOwnFields],
        .top = measured[kTop],
        .bottom = measured[kBottom],
        .ownCombs = counts(measured[kOwnCombs]),
        .topCombs = counts(measured[kTopCombs]),
        .bottomCombs = counts(measured[kBottomCombs])};
}

} // namespace

EFilmWeave VpFmdState::ProcessStatistics(
    const FrameMeasurements& measured, EFirstField order, uint32_t width, uint32_t height) {
    analysis_.Analyze({.statistics = GetStatistics(measured),
        .order = order,
        .isFromRegisters = true,
        .isLarge = IsLargeFrame(width, height)});
    if (analysis_.GetCadence() == kVideo)
        return EFilmWeave::None;
    return analysis_.GetWeaves() ? EFilmWeave::First : EFilmWeave::Second;
}

} // namespace Media
