#include "media/vp/sub_device/noise_query.h"

#include <algorithm>

namespace Media {

namespace {

// Places among the sums: the difference from the frame before, between the two fields, and of each
// field.
constexpr uint32_t kFrameSum = 0;
constexpr uint32_t kFieldsSum = 2;
constexpr uint32_t kTopSum = 3;
constexpr uint32_t kBottomSum = 4;

} // namespace

uint16_t GetNoiseStrength(uint32_t noise) {
    constexpr uint32_t kQuiet = 5, kLoudest = 63;
    return (std::clamp(noise, kQuiet, kLoudest) - kQuiet) * 255 / (kLoudest - kQuiet);
}

void AnswerNoiseQuery(const SMeasuredNoise& measured, VpNoiseQuery& query) {
    const auto strength = [&](uint32_t sum) {
        return GetNoiseStrength(measured.sums[sum] / measured.sampleCount);
    };
    const uint32_t ownField = measured.order == EFieldOrder::BottomFirst ? kBottomSum : kTopSum;
    if (query.flags & query.kAutomatic) {
        query.chromaStrength = strength(kFieldsSum);
        query.lumaStrength = strength(ownField);
    } else if (measured.order == EFieldOrder::Progressive) {
        query.lumaStrength = strength(kFrameSum);
    } else {
        query.lumaStrength = strength(measured.isSecondField ? ownField : kFieldsSum);
    }
}

} // namespace Media
