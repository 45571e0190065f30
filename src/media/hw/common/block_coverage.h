// Which columns and rows of a block of 16 by 16 pixels lie inside a rectangle.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/d3dddi_types.h"

namespace Media {

inline constexpr int32_t kBlockSize = 16;

// Bit i says whether `block` + i lies in [begin, end).
constexpr uint16_t GetCoverage(int32_t block, int32_t begin, int32_t end) {
    const auto before = [block](int64_t edge) {
        return (1u << std::clamp<int64_t>(edge - block, 0, kBlockSize)) - 1;
    };
    return before(end) & ~before(begin);
}

// The columns' bits are in the low half, the rows' in the high.
constexpr uint32_t GetBlockCoverage(int32_t x, int32_t y, const RECT& rect) {
    return GetCoverage(x, rect.left, rect.right) | uint32_t{GetCoverage(y, rect.top, rect.bottom)}
                                                       << 16;
}

} // namespace Media
