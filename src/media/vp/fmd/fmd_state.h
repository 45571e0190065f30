// Film-mode detection over a sequence of frames, from what the deinterlacer has measured of them.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/common/denoise_state.h"
#include "media/vp/fmd/cadence_analysis.h"

namespace Media {

// The eleven registers before the two of the noise.
using FmdRegisters = std::span<const uint32_t, 11>;

class VpFmdState {
public:
    // Once for each frame that follows the last. What the deinterlacer is to do with the next one:
    // weave it with a neighbour (First), or take it as it is (Second).
    EFilmWeave ProcessStatistics(
        FmdRegisters registers, EFirstField order, uint32_t width, uint32_t height);
    // Where the sequence breaks.
    void ResetHistory() { analysis_.ResetHistory(); }
    CCadenceAnalysis& GetAnalysis() { return analysis_; }

private:
    CCadenceAnalysis analysis_;
};

} // namespace Media
