// Colours that the runtime gives in one format and the hardware wants in another.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/resources/surface_formats.h"

namespace D3d {

// Red, green, blue and alpha of an A8R8G8B8 colour, from 0 to 1.
inline std::array<float, 4> ToChannels(uint32_t color) {
    const auto channel = [&](uint32_t lowestBit) { return (color >> lowestBit & 0xFF) / 255.0f; };
    return {channel(16), channel(8), channel(0), channel(24)};
}

// The range of A8R8G8B8 colours that the sampler may read a texel as, whatever it makes of the
// missing bits.
struct SColorKeyRange {
    uint32_t low = 0;
    uint32_t high = 0;
};
// `key` is a texel of the format.
SColorKeyRange ColorKeyToArgb(uint32_t key, ESurfaceFormat format);

// What the sampler of a texture of this format must be told for an A8R8G8B8 border. Hardware that
// converts borders itself needs this for video formats only. No caller reaches this for others:
// every GPU that gets a device converts them.
uint32_t ConvertBorderColor(uint32_t color, const SFormat& format, bool doesHardwareConvert);

// The bytes that an A8R8G8B8 colour, or an AYUV one, is stored as; 0 for a format without a rule.
uint32_t ConvertFillColor(uint32_t color, ESurfaceFormat format);

} // namespace D3d
