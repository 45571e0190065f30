/*
 * Converts single colours between YCbCr and RGB on the CPU, and builds the matrix that takes
 * BT.709 video to a display's own primaries. The gamut matrix goes through XYZ: it inverts the
 * display's primaries, scales them to its white, and multiplies the result with the fixed BT.709
 * matrices.
 */
#include "media/vp/vp_colours.h"

#include <algorithm>
#include <cmath>

#include "media/hw/common/saturate.h"

namespace Media {

namespace {

using Vector = std::array<float, 3>;
using Matrix = std::array<Vector, 3>;

// The rows are X, Y and Z, the columns red, green and blue. The Y row adds up to 1, the same scale
// for white as in ToXyz.
constexpr Matrix kBt709ToXyz = {
    {{0.4124f, 0.3576f, 0.1805f}, {0.2126f, 0.7152f, 0.0722f}, {0.0193f, 0.1192f, 0.9505f}}};

float Dot(const Vector& a, const Vector& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

Vector Cross(const Vector& a, const Vector& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

// Answers the rows of a matrix's inverse, given its columns.
Matrix Invert(const Matrix& columns) {
    // Each row is at right angles to the two other columns, so its product with them is 0, and
    // with its own column the determinant.
    Matrix rows = {Cross(columns[1], columns[2]), Cross(columns[2], columns[0]),
        Cross(columns[0], columns[1])};
    const float determinant = Dot(columns[0], rows[0]);
    for (Vector& row : rows) {
        // Primaries on one line have a determinant of 0; the tiny divisor then avoids a division
        // by zero.
        for (float& value : row)
            value /= determinant != 0 ? determinant : 0.000000001f;
    }
    return rows;
}

// Answers the colour with a luminance of 1.
Vector ToXyz(float x, float y) {
    // For x 0.3127 and y 0.3290 this gives about 0.9505, 1, 1.0891. A y of 0 gives a zero vector
    // instead of a division by zero.
    return y != 0 ? Vector{x / y, 1, (1 - x - y) / y} : Vector{};
}

} // namespace

uint32_t VpAyuv16ToArgb8(const DXVADDI_AYUVSAMPLE16& colour, EColourConversion mode) {
    // 0x1080 rounds up to 0x11. 0xFFFF would round to 256, hence the limit. Alpha doesn't pass
    // through here: its low byte is dropped.
    const auto round = [](uint32_t value) { return std::min((value + 128) >> 8, 255u); };
    return ConvertPaletteEntry(round(colour.Cr) | round(colour.Cb) << 8 | round(colour.Y) << 16 |
                                   uint32_t{colour.Alpha} >> 8 << 24,
        mode);
}

DXVADDI_AYUVSAMPLE16 VpArgb8ToAyuv16(uint32_t colour, bool isBt709) {
    const uint32_t yuv = ConvertPaletteEntry(
        colour, isBt709 ? EColourConversion::RgbToBt709 : EColourConversion::RgbToBt601);
    const auto widen = [yuv](uint32_t byte) { return USHORT((yuv >> 8 * byte & 0xFF) << 8); };
    return {.Cr = widen(2), .Cb = widen(0), .Y = widen(1), .Alpha = widen(3)};
}

uint32_t VpYuvToRgb(uint8_t y, uint8_t cb, uint8_t cr, bool isBt709, ERgbDepth depth) {
    const auto convert = [&](uint32_t row) -> uint32_t {
        // A row has four factors, the last an offset that already contains the bias of 16 and 128.
        // With BT.709, Y 16 and chroma 128 give 0, and Y 235 gives 255.
        const float* factors = &(isBt709 ? kBt709ToRgb : kBt601ToRgb)[4 * row];
        return SaturateTo<uint8_t>(
            std::round(factors[0] * y + factors[1] * cb + factors[2] * cr + factors[3]));
    };
    const uint32_t red = convert(0), green = convert(1), blue = convert(2);
    if (depth == ERgbDepth::Rgb888)
        return red << 16 | green << 8 | blue;
    // Rounds to 5, 6 and 5 bits. 255 becomes 259 >> 3 = 32, which would spill into the next field
    // without the limit of 31.
    return std::min((red + 4) >> 3, 31u) << 11 | std::min((green + 2) >> 2, 63u) << 5 |
           std::min((blue + 4) >> 3, 31u);
}

ColourMatrix VpComputeGamutMatrix(const std::array<float, 8>& primaries) {
    Matrix display;
    for (uint32_t primary = 0; primary < 3; ++primary)
        display[primary] = ToXyz(primaries[2 * primary], primaries[2 * primary + 1]);
    // Scales the primaries so that all three at their brightest make white.
    const Matrix unscaled = Invert(display);
    for (uint32_t primary = 0; primary < 3; ++primary) {
        for (float& value : display[primary])
            value *= Dot(unscaled[primary], ToXyz(primaries[6], primaries[7]));
    }

    ColourMatrix result{};
    const Matrix fromXyz = Invert(display);
    for (uint32_t row = 0; row < 3; ++row) {
        for (uint32_t channel = 0; channel < 3; ++channel) {
            // How much of the display's primary `row` goes into a full BT.709 `channel`. A display
            // with the BT.709 primaries and white gets about 1 where the two are equal and 0
            // elsewhere, so the result is then about kBt709ToRgb.
            const float share = Dot(fromXyz[row],
                {kBt709ToXyz[0][channel], kBt709ToXyz[1][channel], kBt709ToXyz[2][channel]});
            // Column 3 is the offset. It is mixed with the same shares as the factors, so that
            // black stays black.
            for (uint32_t column = 0; column < 4; ++column)
                result[4 * row + column] += share * kBt709ToRgb[4 * channel + column];
        }
    }
    return result;
}

} // namespace Media
