#include "media/vp/sub_device/noise_query.h"

#include <algorithm>

namespace Media {

uint16_t GetNoiseStrength(uint32_t noise) {
    constexpr uint32_t kQuiet = 5, kLoudest = 63;
    return (std::clamp(noise, kQuiet, kLoudest) - kQuiet) * 255 / (kLoudest - kQuiet);
}

void AnswerNoiseQuery(const SMeasuredNoise& measured, VpNoiseQuery& query) {
    const auto strength = [&](uint32_t sum) {
        return GetNoiseStrength(measured.sums[sum] / measured.sampleCount);
    };
    const uint32_t ownField = measured.order == EFieldOrder::BottomFirst
                                  ? Measurement::kBottomWithOther
                                  : Measurement::kTopWithOther;
    if (query.flags & query.kAutomatic) {
        query.chromaStrength = strength(Measurement::kOwnFields);
        query.lumaStrength = strength(ownField);
    } else if (measured.order == EFieldOrder::Progressive) {
        query.lumaStrength = strength(Measurement::kTop);
    } else {
        query.lumaStrength = strength(measured.isSecondField ? ownField : Measurement::kOwnFields);
    }
}

} // namespace Media
