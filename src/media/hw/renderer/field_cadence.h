// Finds the 3:2 cadence of film in interlaced video, from how much each field differs from the one
// of the frame before. Generation 5's renderers use it.
#pragma once

#include <cstdint>
#include <span>

namespace Media {

// How much a block's two fields, or a whole frame's, differ from those before.
struct SFieldDifferences {
    uint32_t sumA = 0;
    uint32_t sumB = 0;
    uint32_t peakA = 0;
    uint32_t peakB = 0;
};

class CFieldCadence {
public:
    // Answers the sum from which a field counts as moved.
    uint32_t Init(uint32_t width, uint32_t height, int32_t parity);
    // To be called for each frame; a block's record begins every `stride` bytes. Answers 0, or once
    // the cadence has held for long the code that tells the kernel which fields to weave, for this
    // frame or the next. Another size or parity begins anew.
    uint32_t Update(std::span<const uint8_t> blocks, uint32_t stride, uint32_t width,
        uint32_t height, int32_t parity, bool isForCurrentFrame);

private:
    enum class EState { Searching, Tracking, Locked };

    void Advance(bool hasFirstMoved, bool hasSecondMoved);
    bool LooksLikeEdit() const;

    uint32_t motionThreshold_ = 0;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    int32_t parity_ = 0;
    EState state_ = EState::Searching;
    uint32_t phase_ = 0;
    uint32_t matches_ = 0;
    SFieldDifferences current_;
    SFieldDifferences previous_;
};

} // namespace Media
