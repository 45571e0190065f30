#include "media/encode/avc/held_frames.h"

#include <algorithm>

namespace Media {

const SAvcHeldFrame* CAvcHeldFrames::Find(uint32_t serial) const {
    const auto found = std::ranges::find(Get(), serial, &SAvcHeldFrame::serial);
    return found != Get().end() ? &*found : nullptr;
}

bool CAvcHeldFrames::EndsWith(uint16_t frameNum, uint8_t fields) const {
    return count_ && frames_[count_ - 1].frameNum == frameNum &&
           frames_[count_ - 1].fields & fields;
}

void CAvcHeldFrames::Remove(uint32_t place) {
    std::copy(frames_.begin() + place + 1, frames_.begin() + count_, frames_.begin() + place);
    --count_;
}

void CAvcHeldFrames::Add(const SAvcHeldFrame& frame, uint32_t most) {
    SAvcHeldFrame* const last = count_ ? &frames_[count_ - 1] : nullptr;
    if (last && last->serial == frame.serial) {
        last->fields |= frame.fields;
        const bool isBottom = frame.fields == 2;
        last->orderCounts[isBottom] = frame.orderCounts[isBottom];
        return;
    }
    while (count_ >= std::clamp(most, 1u, kMostFrames)) {
        const auto oldest = std::ranges::find(Get(), false, &SAvcHeldFrame::isLongTerm);
        Remove(oldest != Get().end() ? oldest - Get().begin() : 0);
    }
    frames_[count_++] = frame;
}

} // namespace Media
