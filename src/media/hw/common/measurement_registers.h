// What the sampler measures of each frame that it denoises or deinterlaces, and the registers in
// which it leaves that until the next one.
#pragma once

#include <array>
#include <cstdint>

namespace Media {

// The words of FrameMeasurements. "Before" is the frame that was given as the reference.
namespace Measurement {
enum : uint32_t {
    // By how much two fields differ.
    kTop,             // the top field from the top field before
    kBottom,          // the bottom field from the bottom field before
    kOwnFields,       // the two fields of the frame
    kTopWithOther,    // the top field from the bottom field before
    kBottomWithOther, // the bottom field from the top field before
    kCombing,         // of the frame as it is

    // Blocks: all that move, and how many of those comb in the frame as it is, and with either of
    // its fields taken from the frame before.
    kMovingBlocks = 7,
    kOwnCombs,
    kTopCombs,
    kBottomCombs,

    kNoiseSum, // over the blocks whose noise could be measured
    kNoiseBlockCount,
    kCount,
};
} // namespace Measurement

using FrameMeasurements = std::array<uint32_t, Measurement::kCount>;

// How often each luma occurs: two sums, then 64 words with two bins in each.
inline constexpr uint32_t kHistogramSumCount = 2;
using LumaHistogram = std::array<uint32_t, kHistogramSumCount + 64>;

inline constexpr uint32_t kMeasurementRegisters = 0x5000;
inline constexpr uint32_t kHistogramSumRegisters = 0x5070;
inline constexpr uint32_t kHistogramBinRegisters = 0x5080;

} // namespace Media
