// How the frames of a video follow each other from blt to blt, for whoever keeps what it has made
// of the last one.
#pragma once

#include <cstdint>
#include <optional>

#include "media/os/os_resource.h"

namespace Media {

// In units of 100 ns: clients round the times of a frame in more than one way.
inline constexpr uint32_t kTimeTolerance = 1000;
// DXVA-HD has numbers instead, and a frame's later field may have the next one.
inline constexpr uint32_t kNumberTolerance = 1;

// Two videos that run in step have the same times, and some clients leave them out: so a frame is
// known by its surface, too. After a seek both may come again for another frame, and a client may
// paint anew what stands still; but then somebody has written into the surface.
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

// As a blt gives them.
struct SFrameNames {
    SFrameName frame;
    std::optional<SFrameName> before;
};

enum class ESuccession {
    Break, // a seek, or another video
    Next,
    Same, // shown again, or its other field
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
        // Who never names the frame before is taken to go on.
        const bool follows = before ? before->Is(last_->frame, tolerance) : !last_->before;
        return follows ? ESuccession::Next : ESuccession::Break;
    }

    // Once there is a result of it to be had.
    void Take(const SFrameNames& names) { last_ = names; }
    void Forget() { last_.reset(); }
    std::optional<int64_t> GetTime() const {
        return last_ ? std::optional(last_->frame.time) : std::nullopt;
    }

private:
    std::optional<SFrameNames> last_;
};

} // namespace Media
