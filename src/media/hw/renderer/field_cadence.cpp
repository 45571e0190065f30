#include "media/hw/renderer/field_cadence.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Media {

namespace {

constexpr uint32_t kLeastSize = 32;
constexpr uint32_t kPeakThreshold = 44;
constexpr uint32_t kMatchesToLock = 15;
constexpr double kMotionPerBlock = 168.19769698537974;

// The cadence has five phases. In these two a field is repeated; in the others both fields move.
constexpr uint32_t kPhaseCount = 5;
constexpr uint32_t kFirstFieldRepeats = 1;
constexpr uint32_t kSecondFieldRepeats = 3;

// The codes that tell the kernel which fields to weave: a row for each phase, and in it one for
// each field parity.
constexpr uint32_t kWeaveCodes[kPhaseCount][2] = {{0x06061212, 0x06061212},
    {0x06121212, 0x12061212}, {0x06120612, 0x12061206}, {0x06060612, 0x06061206},
    {0x06061212, 0x06061212}};

} // namespace

uint32_t CFieldCadence::Init(uint32_t width, uint32_t height, int32_t parity) {
    *this = {};
    width_ = std::max(width, kLeastSize);
    height_ = std::max(height, kLeastSize);
    parity_ = parity;
    return motionThreshold_ = (width_ - 1) / 16 * kMotionPerBlock * ((height_ - 1) / 16);
}

uint32_t CFieldCadence::Update(std::span<const uint8_t> blocks, uint32_t stride, uint32_t width,
    uint32_t height, int32_t parity, bool isForCurrentFrame) {
    if (width != width_ || height != height_ || parity != parity_) {
        Init(width, height, parity);
        return 0;
    }
    previous_ = current_;
    current_ = {};
    SFieldDifferences block;
    for (size_t at = 0; stride && at + sizeof block <= blocks.size(); at += stride) {
        std::memcpy(&block, &blocks[at], sizeof block);
        current_ = {current_.sumA + block.sumA, current_.sumB + block.sumB,
            std::max(current_.peakA, block.peakA), std::max(current_.peakB, block.peakB)};
    }
    const bool a = current_.sumA >= motionThreshold_ || current_.peakA >= kPeakThreshold;
    const bool b = current_.sumB >= motionThreshold_ || current_.peakB >= kPeakThreshold;
    Advance(parity > 0 ? a : b, parity > 0 ? b : a);
    if (state_ != EState::Locked)
        return 0;
    return kWeaveCodes[(phase_ + !isForCurrentFrame) % kPhaseCount][parity > 0];
}

void CFieldCadence::Advance(bool hasFirstMoved, bool hasSecondMoved) {
    if (state_ == EState::Searching) {
        if (hasFirstMoved != hasSecondMoved) {
            state_ = EState::Tracking;
            phase_ = hasFirstMoved ? kSecondFieldRepeats : kFirstFieldRepeats;
            matches_ = 1;
        }
        return;
    }
    phase_ = (phase_ + 1) % kPhaseCount;
    const bool matches = hasFirstMoved == (phase_ != kFirstFieldRepeats) &&
                         hasSecondMoved == (phase_ != kSecondFieldRepeats);
    if (state_ == EState::Tracking) {
        if (!matches)
            state_ = EState::Searching;
        else if (++matches_ >= kMatchesToLock)
            state_ = EState::Locked;
    } else if (!matches && (hasFirstMoved || hasSecondMoved)) {
        phase_ = (phase_ + 1) % kPhaseCount;
        if (phase_ != kPhaseCount - 1 || !hasFirstMoved || !hasSecondMoved || !LooksLikeEdit())
            state_ = EState::Searching;
    }
}

// Whether an edit has cut out the frame with the repeated field, while the motion goes on as
// before.
bool CFieldCadence::LooksLikeEdit() const {
    if (current_.sumB == 0)
        return false;
    const float sum = current_.sumB;
    const float ratio = current_.sumA / sum;
    return std::abs((sum - previous_.sumB) / sum) <= 0.02f && ratio >= 0.75f && ratio <= 0.9f;
}

} // namespace Media
