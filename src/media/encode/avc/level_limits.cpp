#include "media/encode/avc/level_limits.h"

#include <algorithm>
#include <iterator>

namespace Media {

namespace {

struct SLevelLimits {
    uint32_t level;
    uint32_t macroblocksPerSecond;
    uint32_t verticalRange;
    uint32_t vectorsPerTwoMacroblocks;
    uint32_t bufferedMacroblocks;
};

// The first entry is level 1b, which has the number 9 in High profile.
constexpr SLevelLimits kLevels[] = {
    {9, 1485, 256, 32, 396},
    {10, 1485, 256, 32, 396},
    {11, 3000, 512, 32, 900},
    {12, 6000, 512, 32, 2376},
    {21, 19800, 1024, 32, 4752},
    {22, 20250, 1024, 32, 8100},
    {30, 40500, 1024, 32, 8100},
    {31, 108000, 2048, 16, 18000},
    {32, 216000, 2048, 16, 20480},
    {40, 245760, 2048, 16, 32768},
    {41, 245760, 2048, 16, 32768},
    {42, 522240, 2048, 16, 34816},
    {50, 589824, 2048, 16, 110400},
    {51, 983040, 2048, 16, 184320},
    {52, 2073600, 2048, 16, 184320},
};
// The limits of levels 1.3 and 2, which also hold for numbers that are no level.
constexpr SLevelLimits kOtherLevels = {20, 11880, 512, 32, 2376};

const SLevelLimits& FindLimits(uint32_t level) {
    const auto* limits = std::ranges::find(kLevels, level, &SLevelLimits::level);
    return limits != std::end(kLevels) ? *limits : kOtherLevels;
}

} // namespace

uint32_t CodecHal_AvcLevelMaxVmvRange(uint32_t level) {
    return FindLimits(level).verticalRange;
}

uint32_t CodecHal_AvcGetMaxMvsPer2Mb(uint32_t level) {
    return FindLimits(level).vectorsPerTwoMacroblocks;
}

uint32_t CodecHal_AvcLevelMaxMbps(uint32_t level) {
    return FindLimits(level).macroblocksPerSecond;
}

uint32_t GetMostAvcFrames(uint32_t level, uint32_t frameMacroblocks) {
    return FindLimits(level).bufferedMacroblocks / frameMacroblocks;
}

uint32_t GetAvcChromaQp(uint32_t lumaQp, int32_t offset) {
    constexpr int32_t kFirstMapped = 30;
    constexpr uint8_t kMapped[] = {
        29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
    const int32_t index = std::clamp(int32_t(lumaQp) + offset, 0, kMaxAvcQp);
    return index < kFirstMapped ? index : kMapped[index - kFirstMapped];
}

} // namespace Media
