// Where the sampler leaves what it has measured of the last frame that it denoised or deinterlaced.
#pragma once

#include <cstdint>

namespace Media {

inline constexpr uint32_t kNoiseRegisters = 0x5000; // eleven of the fields, then two of the noise
inline constexpr uint32_t kHistogramSumRegisters = 0x5070;
inline constexpr uint32_t kHistogramBinRegisters = 0x5080; // two bins in each

} // namespace Media
