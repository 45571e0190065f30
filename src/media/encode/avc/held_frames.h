// What a decoder of the stream keeps for reference. The stream never tells it what to drop, so it
// keeps the latest frames, whether the caller still names them or not.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace Media {

struct SAvcHeldFrame {
    uint32_t serial = 0; // the encoder's number for the frame, never 0
    uint16_t frameNum = 0;
    bool isLongTerm = false;
    uint8_t fields = 0; // 1 for the top, 2 for the bottom
    int32_t orderCounts[2] = {};
    bool isOfFields = false; // its fields were coded one by one
};

class CAvcHeldFrames {
public:
    static constexpr uint32_t kMostFrames = 16;

    // The frames in the order of coding.
    std::span<const SAvcHeldFrame> Get() const { return {frames_.data(), count_}; }
    // Null for a frame that has gone.
    const SAvcHeldFrame* Find(uint32_t serial) const;
    // Whether the latest frame has that number and one of these fields.
    bool EndsWith(uint16_t frameNum, uint8_t fields) const;

    void Clear() { count_ = 0; }
    // A second field joins the first. Any other frame takes the place of the oldest, if there are
    // `most` already; a long-term frame stays.
    void Add(const SAvcHeldFrame& frame, uint32_t most);

private:
    void Remove(uint32_t place);

    std::array<SAvcHeldFrame, kMostFrames> frames_;
    uint32_t count_ = 0;
};

} // namespace Media
