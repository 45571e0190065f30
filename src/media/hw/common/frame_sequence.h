// How the frames of a video follow each other from blt to blt, for whoever keeps what it has made
// of the last one.
#pragma once

#include <cstdint>
#include <optional>

#include "media/os/os_resource.h"

namespace Media {

// How far apart two times of one frame may lie, in units of 100 ns: clients round them in more than
// one way.
inline constexpr uint32_t kTimeTolerance = 1000;
// DXVA-HD numbers frames in place of times, and a frame's later field may have the next number.
inline constexpr uint32_t kNumberTolerance = 1;

// Two videos that run in step have the same times, and some clients leave them out: so a frame is
// known by its surface, too. After a seek the same surface and time may come again for another
// frame, and a client may paint anew what stands still; but then somebody has written into the
// surface.
struct SFrameName {
    SFrameName() = default;
    SFrameName(const MediaOsResource& surface, int64_t time, bool isTimed)
        : surface(surface), writeCount(surface.GetWriteCount()), time(time), isTimed(isTimed) {}

    bool Is(const SFrameName& other, uint32_t tolerance = 0) const {
        return surface == other.surface && writeCount == other.writeCount &&
               (!isTimed || !other.isTimed ||
                   uint64_t(time) - uint64_t(other.time) + tolerance <= 2 * uint64_t{tolerance});
    }

    MediaOsResource surface; // the application's; only compared
    uint32_t writeCount = 0;
    int64_t time = 0;
    bool isTimed = false;
};

// A frame and the one before it, as a blt names them.
struct SFrameNames {
    SFrameName frame;
    std::optional<SFrameName> before;
};

enum class ESuccession {
    Break, // a seek, or another video
    Next,
    Same, // the frame is shown again, or its other field
};

class CLastFrame {
public:
    ESuccession Relate(const SFrameNames& names, uint32_t tolerance = 0) const {
        if (!last_)
            return ESuccession::Break;
        const auto& [frame, before] = names;
        const bool isAlike = before && last_->before ? before->Is(*last_->before, tolerance)
                                                     : !before && !last_->before;
        if (isAlike && frame.Is(last_->frame, tolerance))
            return ESuccession::Same;
        // A client that never names the frame before is taken to go on.
        const bool follows = before ? before->Is(last_->frame, tolerance) : !last_->before;
        return follows ? ESuccession::Next : ESuccession::Break;
    }

    // To be called once there is a result of the frame.
    void Take(const SFrameNames& names) { last_ = names; }
    void Forget() { last_.reset(); }
    std::optional<int64_t> GetTime() const {
        return last_ ? std::optional(last_->frame.time) : std::nullopt;
    }

private:
    std::optional<SFrameNames> last_;
};

} // namespace Media
