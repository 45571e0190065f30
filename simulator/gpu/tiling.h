// Where the bytes of a surface lie in memory. Tiles are 4096 bytes each and follow one another row
// by row.
#pragma once

#include <cstdint>

namespace sim {

enum class ETiling {
    Linear,
    X,       // 512 bytes by 8 rows, row after row
    Y,       // 128 bytes by 32 rows, in columns of 16 bytes
    Stencil, // 64 bytes by 64 rows, in interleaved squares; the pitch counts two rows
};

inline constexpr uint32_t kTileBytes = 4096;

constexpr uint32_t TileWidth(ETiling tiling) {
    return tiling == ETiling::Linear ? 1 : tiling == ETiling::X ? 512 : 128;
}

constexpr uint32_t TileHeight(ETiling tiling) {
    return tiling == ETiling::Linear ? 1 : tiling == ETiling::X ? 8 : 32;
}

constexpr uint32_t RoundUp(uint32_t value, uint32_t unit) {
    return (value + unit - 1) / unit * unit;
}

// Answers the offset of byte `x` of row `y`.
constexpr uint64_t TiledOffset(ETiling tiling, uint64_t pitch, uint64_t x, uint64_t y) {
    switch (tiling) {
    case ETiling::X:
        return y / 8 * 8 * pitch + x / 512 * kTileBytes + y % 8 * 512 + x % 512;
    case ETiling::Y:
        return y / 32 * 32 * pitch + x / 16 * 512 + y % 32 * 16 + x % 16;
    case ETiling::Stencil:
        return y / 64 * 32 * pitch + x / 8 * 512 + y % 64 / 8 * 64 + (y & 4) * 8 + (x & 4) * 4 +
               (y & 2) * 4 + (x & 2) * 2 + (y & 1) * 2 + (x & 1);
    default:
        return y * pitch + x;
    }
}

} // namespace sim
