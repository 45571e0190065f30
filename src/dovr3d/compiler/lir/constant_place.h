// Where a constant lies in a buffer that is cut into blocks of equal size.
//
// An offset that is added to an index register may be negative. The blocks below 0 lie one constant
// higher than division would put them: of four constants each, block -1 holds -3 to 0. What
// describes a load and what rebuilds its offset must agree on that, so both use this file.
#pragma once

#include <cstdint>

namespace Dovr3D {

struct SConstantPlace {
    int32_t block = 0;
    uint32_t element = 0;

    bool operator==(const SConstantPlace&) const = default;
};

// `blockSize` must not be 0.
constexpr SConstantPlace GetConstantPlace(int32_t offset, uint32_t blockSize) {
    const int64_t size = blockSize;
    if (offset >= 0)
        return {static_cast<int32_t>(offset / size), static_cast<uint32_t>(offset % size)};
    const int64_t distance = -int64_t{offset};
    return {static_cast<int32_t>(-(distance / size) - 1),
        static_cast<uint32_t>(size - distance % size - 1)};
}

constexpr int32_t GetConstantOffset(const SConstantPlace& place, uint32_t blockSize) {
    const int64_t first = int64_t{place.block} * blockSize + place.element;
    return static_cast<int32_t>(place.block < 0 ? first + 1 : first);
}

} // namespace Dovr3D
