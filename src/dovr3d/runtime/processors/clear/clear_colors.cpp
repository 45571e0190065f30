/*
 * Prepares clear colors for surfaces. ConvertClearColor gives integer formats integer bits, and
 * PackColor folds an 8-bit color into one 32-bit pixel for the formats that CanPackColor accepts.
 * GetUnsignedIntegerFormat and PackClearValues belong together: one picks an unsigned format to
 * use in place of the surface's own, the other fits raw channel bits to it. An SFloat4 from here
 * may hold integer bits, so it must not be calculated with.
 */
#include "dovr3d/runtime/processors/clear/clear_colors.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "dovr3d/runtime/state/processor/number_conversions.h"

namespace Dovr3D {
namespace {

using enum ESurfaceFormat;

constexpr ESurfaceFormat kSignedFormats[] = {R32G32B32A32Sint, R32G32Sint, R32Sint,
    R16G16B16A16Sint, R16G16Sint, R16Sint, R8G8B8A8Sint, R8G8Sint, R8Sint};

// The rows rely on the order of ESurfaceFormat: a format matches when its value lies between
// `first` and `last`, and the first match wins. Channels not listed have 0 bits.
struct SUnsignedFormat {
    ESurfaceFormat format;
    // The range of formats that `format` stands for.
    ESurfaceFormat first, last;
    std::array<uint8_t, 4> bits;
};

constexpr SUnsignedFormat kUnsignedFormats[] = {
    {R32G32B32A32Uint, R32G32B32A32Float, R32G32B32A32Snorm, {32, 32, 32, 32}},
    {R32G32Uint, R32G32Float, R32G32Snorm, {32, 32}},
    {R32Uint, R32Float, R32Snorm, {32}},
    {R32Uint, R11G11B10Float, R11G11B10Float, {11, 11, 10}},
    {R16G16B16A16Uint, R16G16B16A16Float, R16G16B16A16Snorm, {16, 16, 16, 16}},
    {R16G16Uint, R16G16Float, R16G16Snorm, {16, 16}},
    {R16Uint, R16Float, R16Snorm, {16}},
    {R10G10B10A2Uint, R10G10B10A2Unorm, R10G10B10A2Unorm, {10, 10, 10, 2}},
    {R10G10B10A2Uint, R10G10B10A2Uint, R10G10B10A2Uint, {10, 10, 10, 2}},
    {R8G8B8A8Uint, R8G8B8A8Sint, R8G8B8A8Unorm, {8, 8, 8, 8}},
    {R8G8B8A8Uint, R8G8B8A8Snorm, R8G8B8A8Snorm, {8, 8, 8, 8}},
    {R8G8Uint, R8G8Sint, R8G8Snorm, {8, 8}},
    {R8Uint, R8Sint, R8Snorm, {8}},
    {R8Uint, A8Unorm, A8Unorm, {8}},
};

const SUnsignedFormat* FindUnsignedFormat(ESurfaceFormat format) {
    for (const SUnsignedFormat& row : kUnsignedFormats)
        if (format >= row.first && format <= row.last)
            return &row;
    return nullptr;
}

bool IsBlueFirst(ESurfaceFormat format) {
    return format >= B8G8R8A8Unorm && format <= B8G8R8X8Srgb;
}

bool IsSrgb(ESurfaceFormat format) {
    return format == R8G8B8A8Srgb || format == R8G8B8X8Srgb || format == B8G8R8A8Srgb ||
           format == B8G8R8X8Srgb;
}

} // namespace

uint32_t ConvertColorToSigned(float value) {
    return static_cast<uint32_t>(FloatToFixed(value, 0));
}

// Clamps as double because float can't hold UINT32_MAX: it would round up to 2^32, which the cast
// can't take. -1 becomes 0 and 3.7 becomes 3.
uint32_t ConvertColorToUnsigned(float value) {
    return static_cast<uint32_t>(SRange<double>{0, UINT32_MAX}.Clamp(value));
}

SFloat4 ConvertClearColor(ESurfaceFormat format, const SFloat4& color) {
    const bool isSigned = std::ranges::count(kSignedFormats, format);
    if (!isSigned && GetUnsignedIntegerFormat(format) != format)
        return color;
    SColorBits bits;
    std::ranges::transform(
        color, bits.begin(), isSigned ? ConvertColorToSigned : ConvertColorToUnsigned);
    return std::bit_cast<SFloat4>(bits);
}

float LinearToSrgb(float value) {
    return value <= 0.0031308f ? 12.92f * value : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

bool CanPackColor(ESurfaceFormat format) {
    return IsBlueFirst(format) || IsSrgb(format) || format == R8G8B8A8Unorm ||
           format == R8G8B8X8Unorm;
}

// Opaque red gives 0xFFFF0000 in a blue-first format and 0xFF0000FF in the others. PackedBy2
// spreads the pixel over two channels of 16 bits, the first example as {0, 0xFFFF, 0, 0xFFFF}.
// Alpha gets no sRGB curve.
SFloat4 PackColor(ESurfaceFormat format, const SFloat4& color, EDrawMode mode) {
    constexpr uint32_t kAlpha = 3;
    uint32_t pixel = uint32_t{FloatToUnorm8(color[kAlpha])} << 24;
    for (uint32_t channel = 0; channel < kAlpha; ++channel) {
        const float linear = SRange<float>{0, 1}.Clamp(color[channel]);
        const uint32_t byte = IsBlueFirst(format) ? 2 - channel : channel;
        pixel |= uint32_t{FloatToUnorm8(IsSrgb(format) ? LinearToSrgb(linear) : linear)}
                 << 8 * byte;
    }
    const uint32_t low = pixel & 0xFFFF, high = pixel >> 16;
    return std::bit_cast<SFloat4>(mode == EDrawMode::PackedBy2
                                      ? SColorBits{low, high, low, high}
                                      : SColorBits{pixel, pixel, pixel, pixel});
}

ESurfaceFormat GetUnsignedIntegerFormat(ESurfaceFormat format) {
    const SUnsignedFormat* row = FindUnsignedFormat(format);
    return row ? row->format : Unknown;
}

SColorBits PackClearValues(ESurfaceFormat format, const SColorBits& values) {
    const SUnsignedFormat* row = FindUnsignedFormat(format);
    if (!row)
        return values;
    SColorBits low;
    // The mask is made in 64 bits because a 32-bit channel shifts by 32. Values wrap rather than
    // clamp: 300 in an 8-bit channel becomes 44.
    for (uint32_t channel = 0; channel < low.size(); ++channel)
        low[channel] = values[channel] & ((uint64_t{1} << row->bits[channel]) - 1);
    // R32Uint replaces this format, so the three channels share one value: {1, 2, 3} gives
    // 0xC01001.
    if (format == R11G11B10Float)
        return {low[0] | low[1] << 11 | low[2] << 22};
    // The one channel of A8Unorm is alpha, but R8Uint takes its value from the first place, so the
    // fourth value moves there.
    return format == A8Unorm ? SColorBits{values[3] & 0xFF} : low;
}

} // namespace Dovr3D
