// How the frames of a video follow each other from blt to blt, for whoever keeps what it has made
// of the last one.
#pragma once

#include <cstdint>
#include <optional>

#include "media/os/os_resource.h"

namespace Media {

// In units of 100 ns: clients round the times of a frame in more than one way.
inline constexpr uint32_t kTimeTolerance = 1000;

// Two videos that run in step have the same times, and some clients leave them out: so a frame is
// known by its surface, too.
struct SFrameName {
    bool Is(const SFrameName& other, uint32_t tolerance = 0) const {
        return surface == other.surface &&
               uint64_t(time) - uint64_t(other.time) + tolerance <= 2 * uint64_t{tolerance};
    }

    int64_t time = 0;
    MediaOsResource surface; // the application's; only compared
    // Otherwise the surface may hold another frame by the next blt.
    bool isTimed = false;
};

enum class ESuccession {
    Break, // a seek, another video, or a frame that comes without the one before
    Next,
    Same, // shown again, or its other field
};

class CLastFrame {
public:
    // `before` is null for a frame that comes alone.
    ESuccession Relate(
        const SFrameName& frame, const SFrameName* before, uint32_t tolerance = 0) const {
        if (!frame_)
            return ESuccession::Break;
        const bool isSurelyNoOther =
            before ? before_ && before->Is(*before_, tolerance) : frame.isTimed;
        if (isSurelyNoOther && frame.Is(*frame_, tolerance))
            return ESuccession::Same;
        return before && before->Is(*frame_, tolerance) ? ESuccession::Next : ESuccession::Break;
    }

    // Once there is a result of it to be had.
    void Take(const SFrameName& frame, const SFrameName* before) {
        frame_ = frame;
        before_ = before ? std::optional(*before) : std::nullopt;
    }
    void Forget() { frame_.reset(); }
    std::optional<int64_t> GetTime() const {
        return frame_ ? std::optional(frame_->time) : std::nullopt;
    }

private:
    std::optional<SFrameName> frame_;
    std::optional<SFrameName> before_;
};

} // namespace Media
