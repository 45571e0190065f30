// Single colours as applications give them, for the renderers without a hardware context, and the
// matrix for a display that tells its primaries.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/common/colour_conversion.h"
#include "media/hw/common/colour_matrix.h"
#include "platform/d3dddi_video.h"

namespace Media {

// The standard matrices from YCbCr to RGB.
inline constexpr ColourMatrix kBt709ToRgb = {1.164383f, 0, 1.792741f, -248.10098f, 1.164383f,
    -0.213249f, -0.532909f, 76.87809f, 1.164383f, 2.112402f, 0, -289.01755f};
inline constexpr ColourMatrix kBt601ToRgb = {1.164383f, 0, 1.596027f, -222.92159f, 1.164383f,
    -0.391762f, -0.812968f, 135.57532f, 1.164383f, 2.017232f, 0, -276.83582f};

// Rounds the colour's components to bytes, and converts them as ConvertPaletteEntry does.
uint32_t VpAyuv16ToArgb8(const DXVADDI_AYUVSAMPLE16& colour, EColourConversion mode);
DXVADDI_AYUVSAMPLE16 VpArgb8ToAyuv16(uint32_t colour, bool isBt709); // No caller reaches this.
// Packs the high bytes, from the lowest byte up: Cr, Cb, Y, alpha.
constexpr uint32_t GetHighBytes(const DXVADDI_AYUVSAMPLE16& colour) {
    return colour.Cr >> 8 | colour.Cb >> 8 << 8 | colour.Y >> 8 << 16 |
           uint32_t{colour.Alpha} >> 8 << 24;
}

enum class ERgbDepth { Rgb888, Rgb565 };

// Answers the colour without alpha.
uint32_t VpYuvToRgb(
    uint8_t y, uint8_t cb, uint8_t cr, bool isBt709, ERgbDepth depth = ERgbDepth::Rgb888);
// No caller reaches this.
inline uint32_t VpPackedYuvToRgb(uint32_t packed, bool isBt709) {
    return VpYuvToRgb(packed >> 16, packed >> 8, packed, isBt709);
}

// `primaries` are x and y of red, green, blue and white. The matrix takes Y, Cb and Cr of BT.709.
ColourMatrix VpComputeGamutMatrix(const std::array<float, 8>& primaries);

} // namespace Media
