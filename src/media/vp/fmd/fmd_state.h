// Film-mode detection over a sequence of frames: notices where the sequence breaks, and reads the
// deinterlacer's statistics for the analysis.
#pragma once

#include <cstdint>
#include <span>

#include "media/vp/fmd/cadence_analysis.h"

namespace Media {

// The eleven registers before the two of the noise.
using FmdRegisters = std::span<const uint32_t, 11>;

struct SFmdTimes {
    bool operator==(const SFmdTimes&) const = default;

    int64_t current = -1;
    int64_t preceding = -1;
};

class VpFmdState {
public:
    // What the deinterlacer is to do with the next frame: 0 deinterlace it, 1 weave it with a
    // neighbour, 2 take it as it is. 0 also when the frame doesn't follow the last one.
    uint32_t ProcessStatistics(FmdRegisters registers, EFirstField order, SFmdTimes times,
        uint32_t width, uint32_t height);
    void ResetHistory() { analysis_.ResetHistory(); }

    // False, with the history reset, when these don't follow the last.
    bool RecordTimes(SFmdTimes times);
    SFmdTimes GetTimes() const { return times_; }
    CCadenceAnalysis& GetAnalysis() { return analysis_; }

private:
    CCadenceAnalysis analysis_;
    SFmdTimes times_;
};

} // namespace Media
