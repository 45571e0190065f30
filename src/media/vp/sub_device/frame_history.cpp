#include "media/vp/sub_device/frame_history.h"

#include <algorithm>

#include "media/vp/sample_format.h"

namespace Media {

namespace {

bool IsNear(int64_t first, int64_t second) {
    constexpr uint64_t kTolerance = 2000;
    return uint64_t(first) - uint64_t(second) + kTolerance <= 2 * kTolerance;
}

} // namespace

void CFieldTimes::Reconstruct(VpSample& current, VpSample* previous, int64_t& targetTime) {
    const int64_t lastMiddle = GetMidpoint(current_.start, current_.end);
    const int64_t middle = GetMidpoint(current.start, current.end);
    if (current.surface != current_.surface || !IsNear(current.start, lastMiddle) ||
        !IsNear(current_.end, middle) || !IsNear(targetTime, middle)) {
        current_ = {current.surface, current.start, current.end};
        previous_ = previous ? SFrame{previous->surface, previous->start, previous->end} : SFrame{};
        return;
    }
    current.start = current_.start;
    current.end = current_.end;
    if (previous && previous->surface == previous_.surface) {
        previous->start = previous_.start;
        previous->end = previous_.end;
    }
    targetTime = lastMiddle;
}

void CCadenceTracker::Track(int64_t start, int64_t previousStart, bool isFirstField) {
    const bool isSameFrame = IsNear(start, start_) && IsNear(previousStart, previousStart_);
    if (isSameFrame || IsNear(previousStart, start_))
        Advance(isSameFrame, isFirstField);
    start_ = start;
    previousStart_ = previousStart;
}

void CCadenceTracker::Reset() {
    state_ = kUnknown;
    points_ = 0;
}

void CCadenceTracker::Advance(bool isSameFrame, bool isFirstField) {
    constexpr int32_t kEnoughPoints = 10;
    struct SStep {
        EState next;
        int8_t points;
    };
    // The tracker's next state and the points for it: a row for each state, and in it a column for
    // each kind of blt. These are the second and the first field of a new frame, then those of the
    // same frame.
    constexpr SStep kSteps[][4] = {
        {{kOneAfterSecond, 0}, {kOneAfterFirst, 0}, {kOneAfterSecond, 0}, {kOneAfterFirst, 0}},
        {{kOneAfterSecond, -2}, {kOneAfterFirst, -1}, {kOneAfterSecond, 2}, {kOneAfterFirst, 0}},
        {{kOneAfterSecond, -1}, {kMayBeBoth, 2}, {kOneAfterSecond, 0}, {kOneAfterFirst, -1}},
        {{kMayBeOne, 2}, {kMayBeOne, 1}, {kBothAfterSecond, -2}, {kBothAfterFirst, 0}},
        {{kMayBeOne, 1}, {kBothAfterFirst, -2}, {kBothAfterSecond, 0}, {kBothAfterFirst, 1}},
    };
    const SStep step = kSteps[state_][2 * isSameFrame + isFirstField];
    points_ = std::clamp(points_ + step.points, 0, INT32_MAX / 2);
    state_ = step.next;
    if (state_ < kMayBeBoth)
        return;
    const bool changesMind = points_ >= kEnoughPoints;
    const bool showsBoth = changesMind == (state_ == kMayBeBoth);
    state_ = EState((showsBoth ? kBothAfterSecond : kOneAfterSecond) - isFirstField);
    if (changesMind)
        points_ = 0;
}

} // namespace Media
