// Where the samples of a pixel lie, and how a kernel learns from the sampler which pattern a
// surface has: component w of its answer about the samples is a code, component x their number.
#pragma once

#include <cstdint>
#include <span>

namespace Dovr3D {

// Where a sample lies, in pixels from the pixel's centre.
struct SSamplePosition {
    float x;
    float y;
};

inline constexpr SSamplePosition kTwoSamplePositions[] = {{0.25f, 0.25f}, {-0.25f, -0.25f}};
inline constexpr SSamplePosition kFourSamplePositions[] = {
    {-0.125f, -0.375f}, {0.375f, -0.125f}, {-0.375f, 0.125f}, {0.125f, 0.375f}};
inline constexpr SSamplePosition kEightSamplePositions[] = {{0.0625f, -0.1875f},
    {-0.0625f, 0.1875f}, {0.3125f, 0.0625f}, {-0.1875f, -0.3125f}, {-0.3125f, 0.3125f},
    {-0.4375f, -0.0625f}, {0.1875f, 0.4375f}, {0.4375f, -0.4375f}};

struct SSamplePattern {
    // What the sampler answers; with EAdapterFlag::SampleCodesFromOne it is one more.
    uint32_t code;
    // Whether another pattern has the same code, as from generation 7 on: the number of samples
    // then tells them apart.
    bool sharesCode;
    bool existsOnGeneration6;
    std::span<const SSamplePosition> positions;
};

inline constexpr SSamplePattern kSamplePatterns[] = {
    {3, false, true, kTwoSamplePositions},
    {1, true, true, kFourSamplePositions},
    {1, true, false, kEightSamplePositions},
};

} // namespace Dovr3D
