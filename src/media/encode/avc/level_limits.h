// What H.264 allows a stream of each level, and how it derives the chroma's quantiser.
#pragma once

#include <cstdint>

namespace Media {

inline constexpr int32_t kMaxAvcQp = 51;

// The range of vertical vectors, in quarter samples.
uint32_t CodecHal_AvcLevelMaxVmvRange(uint32_t level);
uint32_t CodecHal_AvcGetMaxMvsPer2Mb(uint32_t level);
// The most macroblocks in a second.
uint32_t CodecHal_AvcLevelMaxMbps(uint32_t level);
// The most frames in a decoder's buffer of pictures.
uint32_t GetMostAvcFrames(uint32_t level, uint32_t frameMacroblocks);

// The chroma's QP for samples of eight bits.
uint32_t GetAvcChromaQp(uint32_t lumaQp, int32_t offset);

} // namespace Media
