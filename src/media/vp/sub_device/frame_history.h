// What the compositing processor learns from one blt for the next.
#pragma once

#include <cstdint>

#include "media/vp/sub_device/requests.h"

namespace Media {

// Some clients ask for a frame's second field as for a frame of its own, half a frame later.
class CFieldTimes {
public:
    // Gives samples of a second field the times of their frame again. `previous` may be null.
    void Reconstruct(VpSample& current, VpSample* previous, int64_t& targetTime);

private:
    struct SFrame {
        uint64_t surface = 0;
        int64_t start = -1;
        int64_t end = -1;
    };

    SFrame current_;
    SFrame previous_;
};

// Finds out whether the client shows one field of each frame or both, so that the deinterlacer
// makes no more than is needed. It changes its mind only after ten points against it.
class CCadenceTracker {
public:
    void Track(int64_t start, int64_t previousStart, bool isFirstField);
    // To be called for a blt without the frame before.
    void Reset();
    bool ShowsBothFields() const { return state_ >= kBothAfterFirst; }

private:
    enum EState : uint8_t {
        kUnknown,
        kOneAfterFirst,
        kOneAfterSecond,
        kBothAfterFirst,
        kBothAfterSecond,
        // The last two are steps on the way to a decision, and never kept.
        kMayBeBoth,
        kMayBeOne,
    };

    void Advance(bool isSameFrame, bool isFirstField);

    EState state_ = kUnknown;
    int32_t points_ = 0;
    int64_t start_ = -1;
    int64_t previousStart_ = -1;
};

} // namespace Media
