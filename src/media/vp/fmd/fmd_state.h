// Film-mode detection over a sequence of frames, from what the deinterlacer has measured of them.
#pragma once

#include <cstdint>

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/measurement_registers.h"
#include "media/vp/fmd/cadence_analysis.h"

namespace Media {

class VpFmdState {
public:
    // To be called once for each frame that follows the last. Answers what the deinterlacer is to
    // do with the next one: weave it with a neighbour (First), or take it as it is (Second).
    EFilmWeave ProcessStatistics(
        const FrameMeasurements& measured, EFirstField order, uint32_t width, uint32_t height);
    // To be called where the sequence breaks.
    void ResetHistory() { analysis_.ResetHistory(); }
    CCadenceAnalysis& GetAnalysis() { return analysis_; }

private:
    CCadenceAnalysis analysis_;
};

} // namespace Media
