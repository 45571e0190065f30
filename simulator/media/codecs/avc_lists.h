// The lists of references with which an H.264 slice begins, and what its header makes of them.
#pragma once

#include <optional>

#include "simulator/media/codecs/avc_syntax.h"

namespace sim {

struct SAvcStoredFrame {
    bool HasBoth() const { return isUsed[0] && isUsed[1]; }

    uint32_t frameNum = 0; // the frame's number; for a long-term frame, its index
    bool isLongTerm = false;
    bool isNonExisting = false;
    // Whether the top and the bottom field still are references.
    std::array<bool, 2> isUsed{};
    std::array<int32_t, 2> orderCounts{};
};

struct SAvcListEntry {
    bool operator==(const SAvcListEntry&) const = default;

    uint32_t frame; // the frame's place among the stored frames
    bool isBottom = false;
};

// Builds lists of as many entries as the header counts, or of fewer where it names pictures that
// aren't there. `orderCount` is that of the picture. When the picture is the second field of a
// frame, the first field is among the stored frames.
std::array<std::vector<SAvcListEntry>, 2> BuildAvcLists(const SAvcSliceHeader& header,
    const SAvcSequence& sequence, std::span<const SAvcStoredFrame> frames, int32_t orderCount);

} // namespace sim
