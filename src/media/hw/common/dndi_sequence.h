// What a denoiser and deinterlacer keeps from run to run: the last frame, and which of its surfaces
// hold what. Where surfaces come in pairs, each run writes the other one; the deinterlaced pictures
// go round in a ring.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/frame_sequence.h"

namespace Media {

class CDndiSequence {
public:
    explicit CDndiSequence(uint32_t pictureCount = 3) : pictureCount_(pictureCount) {}

    ESuccession Relate(const SFrameNames& names, uint32_t tolerance) const {
        const ESuccession succession = last_.Relate(names, tolerance);
        return succession == ESuccession::Same && !hasResult_ ? ESuccession::Break : succession;
    }
    std::optional<int64_t> GetLastTime() const { return last_.GetTime(); }

    // Whether the frame's later field is there already, as the run for its first field has made
    // both. Nothing else is shown without a run: not every write into a surface is noticed.
    bool TakeLaterField(ESuccession succession, bool isLaterField) {
        return std::exchange(isLaterFieldDue_, false) && isLaterField &&
               succession == ESuccession::Same;
    }

    // A frame that is processed again takes the place of its last run.
    void BeginRun(ESuccession succession, EFilmWeave weave) {
        isRepeat_ = succession == ESuccession::Same;
        if (!isRepeat_) {
            side_ ^= 1;
            follows_ = succession == ESuccession::Next;
            // Weaving shows a picture of the run before, too.
            weave_ = hasResult_ ? weave : EFilmWeave::None;
            firstPicture_ = weave_ == EFilmWeave::None ? 0 : (firstPicture_ + 2) % pictureCount_;
        }
        isDenoised_[side_] = false;
        hasResult_ = false;
    }
    // To be called after a run that has succeeded.
    void EndRun(const SFrameNames& names, bool isDenoised, bool isLaterFieldDue) {
        last_.Take(names);
        hasResult_ = true;
        isDenoised_[side_] = isDenoised;
        isLaterFieldDue_ = isLaterFieldDue;
    }
    void Forget() {
        last_.Forget();
        ForgetDenoised();
    }
    // For a stage that has made its surfaces anew.
    void ForgetDenoised() { isDenoised_ = {}; }

    // ---- About the run that has begun, or else the last one

    uint32_t GetSide() const { return side_; }
    // Whether the run before was for the same frame, whose noise must not count twice.
    bool IsRepeat() const { return isRepeat_; }
    bool HasDenoisedFrameBefore() const { return follows_ && isDenoised_[side_ ^ 1]; }
    EFilmWeave GetWeave() const { return weave_; }
    uint32_t GetPicture(uint32_t number) const { return (firstPicture_ + number) % pictureCount_; }
    // Where there are three pictures, a film's picture from the run before is still there, and is
    // shown first: so each lasts as many fields as in the video.
    uint32_t ChoosePicture(bool isLaterField, bool showsOneField) const {
        if (weave_ == EFilmWeave::None)
            return GetPicture(isLaterField || showsOneField);
        return GetPicture(pictureCount_ == 2 ? isLaterField : isLaterField ? 0 : 2);
    }

private:
    const uint32_t pictureCount_;
    CLastFrame last_;
    bool hasResult_ = false; // the last run has not failed
    uint32_t side_ = 0;
    uint32_t firstPicture_ = 0;
    EFilmWeave weave_ = EFilmWeave::None;
    bool follows_ = false;
    bool isRepeat_ = false;
    bool isLaterFieldDue_ = false;
    std::array<bool, 2> isDenoised_{};
};

} // namespace Media
