// Converts single colours and palette entries from one colour space into another, in fixed point.
//
// From the lowest byte up, RGB is B, G, R, alpha. YUV comes in as V, U, Y, alpha and goes out as
// the sampler wants it: U, Y, V, alpha.
#pragma once

#include <cstdint>
#include <optional>

namespace Media {

enum class EColourSpace : uint32_t {
    None,
    Rgb,
    StudioRgb,
    Bt601,
    Bt709,
    ExtendedBt601,
    ExtendedBt709,
    Luma,
};

enum class EColourConversion : uint32_t {
    Copy,
    YuvToYuv,
    RgbToRgb,
    Bt601ToRgb,
    Bt709ToRgb,
    RgbToBt601,
    RgbToBt709,
    Bt601ToBt709,
    Bt709ToBt601,
};

std::optional<EColourConversion> MediaHw_GetColorConversionMode(
    EColourSpace source, EColourSpace target);
// Alpha is kept.
uint32_t ConvertPaletteEntry(uint32_t colour, EColourConversion mode);
// Converts as above, but chroma below its middle comes out one lower.
uint32_t MediaHw_ConvertColor(uint32_t colour, EColourConversion mode);

} // namespace Media
