/*
 * Widens sizes for 4 or 8 samples by whole pixel pairs, then aligns them.
 */
#include "surface_layout/sample_footprint.h"

#include <algorithm>

#include "surface_layout/arithmetic.h"

namespace {

// Even a size of 0 takes up one full alignment unit.
uint64_t Align(uint64_t size, uint32_t alignment) {
    return Sarq::RoundUp(std::max<uint64_t>(size, alignment), alignment);
}

uint64_t PixelPairs(uint64_t size) {
    return Sarq::HalfRoundedUp(std::max<uint64_t>(size, 1));
}

} // namespace

uint64_t SarqAlignMsaaWidth(uint64_t width, uint32_t alignment, uint32_t samples) {
    // Nine pixels at 4 samples make five pairs, so 20 columns.
    if (samples == 4 || samples == 8)
        width = samples * PixelPairs(width);
    return Align(width, alignment);
}

// Rows grow alike for 4 and 8 samples; the width absorbs the difference.
uint64_t SarqAlignMsaaHeight(uint64_t height, uint32_t alignment, uint32_t samples) {
    if (samples == 4 || samples == 8)
        height = 4 * PixelPairs(height);
    return Align(height, alignment);
}
