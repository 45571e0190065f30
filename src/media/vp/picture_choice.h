// Which picture of its video a blt asks for. That depends on the blt alone, and never on what a
// deinterlacer can make of it.
//
// DXVA-HD names the frame itself, and a client of the sub-device by its times (SClientBlt). The
// field is told by the target time everywhere.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/common/frame_sequence.h"
#include "media/vp/sample_format.h"

namespace Media {

// All members are false for a progressive frame.
struct SFieldChoice {
    bool operator==(const SFieldChoice&) const = default;

    bool ShowsLaterField() const { return isBottomField != isBottomFieldFirst; }

    bool isInterlaced = false;
    bool hasBothFields = false; // the surface has both fields; one of them is shown
    bool isBottomField = false;
    bool isBottomFieldFirst = false;
};

// Which part of a frame's time belongs to its first field: the first half. But some players take
// a frame for half as long as it is, and ask a video-process device for the later field after a
// quarter.
inline constexpr uint32_t kUsualShare = 2;
inline constexpr uint32_t kPlayersShare = 4;

// Answers the first field at the frame's start, and when there are no times.
SFieldChoice ChooseField(ESampleFormat format, int64_t start, int64_t end, int64_t targetTime,
    uint32_t firstShare = kUsualShare);

struct SPictureChoice {
    // Places in the list of video samples.
    uint32_t shown = 0;
    std::optional<uint32_t> before;
    std::optional<uint32_t> after;
    SFieldChoice field;
};

// A video-process device tells its frames apart by their places: the one before comes first, as its
// caps have asked for it. The list is not empty.
SPictureChoice ChoosePicture(std::span<const DXVADDI_VIDEOSAMPLE> video, int64_t targetTime);

inline SFrameName MakeFrameName(const MediaOsResource& surface, int64_t start, int64_t end) {
    return {surface, start, start || end};
}

} // namespace Media
