// How strongly the denoisers work: for chroma, and for luma in the stage that denoises both.
#pragma once

#include <cstdint>

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/saturate.h"
#include "media/hw/layer.h"

namespace Media {

// The differences between frames up to which a pixel counts as noise. When all are 0, nothing is
// denoised.
struct SNoiseThresholds {
    static SNoiseThresholds FromNoiseLevel(uint32_t level, const SDenoiseOptions& options) {
        if (level <= 200)
            return {};
        const uint32_t heavy = options.isLargeFrame ? 275 : 350;
        return level >= heavy ? SNoiseThresholds{144, 8, 14} : SNoiseThresholds{128, 6, 12};
    }
    static SNoiseThresholds Of(const SDenoiseParameters& luma) {
        if (luma.temporalDifference == 0)
            return {};
        return {luma.staticDifference, luma.lowTemporalDifference, luma.temporalDifference};
    }

    uint32_t staticDifference = 0;
    uint32_t lowTemporalDifference = 0;
    uint32_t temporalDifference = 0;
};

inline SDenoiseParameters GetManualDenoise(const SDenoiseOptions& options) {
    return SDenoiseParameters::FromStrength(
        SaturateTo<uint32_t>(ClampFloat(options.strength, 0, 64)));
}

inline SDenoiseParameters GetAutomaticDenoise(uint32_t level, const SDenoiseOptions& options) {
    return SDenoiseParameters::FromNoiseLevel(level, options.isLargeFrame);
}

// The mean noise of `count` measurements, in hundredths.
constexpr uint32_t GetNoiseLevel(uint64_t sum, uint64_t count) {
    return std::min<uint64_t>(sum * 100 / (count + 1), UINT32_MAX);
}

constexpr uint32_t GetMeanLevel(uint64_t previous, uint64_t level) {
    return (previous + level + 1) / 2;
}

} // namespace Media
