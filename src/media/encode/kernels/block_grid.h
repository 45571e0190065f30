// A picture counted in blocks of 16 x 16, as the kernels' threads see it.
#pragma once

#include <cstdint>

namespace Media {

inline constexpr uint32_t kBlockSide = 16;

struct SBlockGrid {
    constexpr uint32_t GetCount() const { return columns * rows; }
    constexpr uint32_t GetWidth() const { return columns * kBlockSide; }
    constexpr uint32_t GetHeight() const { return rows * kBlockSide; }
    constexpr SBlockGrid GetField() const { return {columns, (rows + 1) / 2}; }
    // The grid of the picture made smaller by 2, 4 or 16.
    constexpr SBlockGrid Reduce(uint32_t factor) const {
        return {(columns + factor - 1) / factor, (rows + factor - 1) / factor};
    }

    bool operator==(const SBlockGrid&) const = default;

    uint32_t columns = 0;
    uint32_t rows = 0;
};

} // namespace Media
