// What a renderer without a hardware context learns from the statistics that it reads back: the
// cadence of film, and the tone curve. Both are kept from frame to frame.
#pragma once

#include <cstring>

#include "media/hw/common/tone_curve.h"
#include "media/hw/renderer/dndi_renderer.h"
#include "media/vp/fmd/fmd_state.h"

namespace Media {

class CDndiAnalysis final : public IDndiAnalysis {
public:
    void ResetFilmMode() override { filmMode_.ResetHistory(); }

    EFilmWeave UpdateFilmMode(const SFilmModeFrame& frame) override {
        return filmMode_.ProcessStatistics(frame.statistics,
            frame.isBottomFieldFirst ? EFirstField::Bottom : EFirstField::Top, frame.width,
            frame.height);
    }

    SToneCurve ComputeToneCurve(const LumaHistogram& histogram, uint32_t, uint32_t) override {
        std::array<uint16_t, 128> bins;
        std::memcpy(&bins, std::span(histogram).last(sizeof bins / 4).data(), sizeof bins);
        AceComputeToneCurve(curve_, bins);
        return curve_;
    }

private:
    VpFmdState filmMode_;
    SAceCurve curve_;
};

} // namespace Media
