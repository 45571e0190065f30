// The orders in which the standards send the coefficients of a block, and MPEG-2's default matrix.
#pragma once

#include <array>
#include <cstdint>

namespace Media {

// The raster position of each coefficient as it is sent: along the diagonals, to and fro.
template <uint32_t kSide>
constexpr std::array<uint8_t, kSide * kSide> MakeZigZag() {
    std::array<uint8_t, kSide * kSide> positions{};
    uint32_t next = 0;
    for (uint32_t diagonal = 0; diagonal < 2 * kSide - 1; ++diagonal) {
        for (uint32_t step = 0; step <= diagonal; ++step) {
            const uint32_t row = diagonal % 2 ? step : diagonal - step;
            if (row < kSide && diagonal - row < kSide)
                positions[next++] = row * kSide + diagonal - row;
        }
    }
    return positions;
}

inline constexpr auto kZigZag4x4 = MakeZigZag<4>();
inline constexpr auto kZigZag8x8 = MakeZigZag<8>();
static_assert(
    kZigZag8x8[1] == 1 && kZigZag8x8[2] == 8 && kZigZag8x8[3] == 16 && kZigZag8x8[61] == 55);

// The matrix of intra blocks, in raster order. The matrix of the other blocks is 16 throughout.
// clang-format off
inline constexpr std::array<uint8_t, 64> kMpeg2DefaultIntraMatrix = {
     8, 16, 19, 22, 26, 27, 29, 34,
    16, 16, 22, 24, 27, 29, 34, 37,
    19, 22, 26, 27, 29, 34, 34, 38,
    22, 22, 26, 27, 29, 34, 37, 40,
    22, 26, 27, 29, 32, 35, 40, 48,
    26, 27, 29, 32, 35, 40, 48, 58,
    26, 27, 29, 34, 38, 46, 56, 69,
    27, 29, 35, 38, 46, 56, 69, 83,
};
// clang-format on
inline constexpr uint8_t kMpeg2DefaultNonIntraValue = 16;

} // namespace Media
