// Adaptive contrast: from the histogram of one frame's luma, the tone curve for the next.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/hw/common/enhancement_state.h"

namespace Media {

// A new curve is the identity. Its owner keeps it from frame to frame, so that it changes slowly.
struct SAceCurve : SToneCurve {
    static constexpr std::array<uint16_t, 5> kEvenPoints = {64, 284, 504, 724, 940};
    static constexpr std::array<uint16_t, 4> kEvenSlopes = {1024, 1024, 1024, 1024};

    SAceCurve() : SToneCurve{kEvenPoints, kEvenPoints, kEvenSlopes} {}
};

// The first histogram has two values of luma in each bin, the second one.
void AceComputeToneCurve(SAceCurve& curve, std::span<const uint16_t, 128> histogram);
void AceComputeToneCurve256(SAceCurve& curve, std::span<const uint32_t, 256> histogram);

// a * 2^shift / b, as the hardware's table of reciprocals gives it; 0 when b is 0.
int32_t AceDivide(int32_t a, int32_t b, int32_t shift);

} // namespace Media
