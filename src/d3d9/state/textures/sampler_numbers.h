// The front end numbers all samplers in one row: the pixel stages first, the vertex samplers behind
// them. A mask of samplers has the bits of these numbers.
#pragma once

#include <cstdint>

namespace D3d {

inline constexpr uint32_t kPixelSamplerCount = 16;
inline constexpr uint32_t kVertexSamplerCount = 4;
inline constexpr uint32_t kTotalSamplerCount = kPixelSamplerCount + kVertexSamplerCount;
inline constexpr uint32_t kAllSamplers = (1u << kTotalSamplerCount) - 1;
inline constexpr uint32_t kAllPixelSamplers = (1u << kPixelSamplerCount) - 1;

constexpr bool IsPixelSampler(uint32_t sampler) {
    return sampler < kPixelSamplerCount;
}

// The sampler's number within its shader.
constexpr uint32_t GetSamplerSlot(uint32_t sampler) {
    return IsPixelSampler(sampler) ? sampler : sampler - kPixelSamplerCount;
}

} // namespace D3d
