#include "d3d9/resources/color_conversion.h"

#include <bit>

namespace D3d {

namespace {

using enum ESurfaceFormat;

struct SChannels {
    explicit SChannels(uint32_t color)
        : alpha(color >> 24), red(color >> 16 & 0xFF), green(color >> 8 & 0xFF),
          blue(color & 0xFF) {}

    uint32_t alpha, red, green, blue;
};

constexpr uint32_t Argb(uint32_t alpha, uint32_t red, uint32_t green, uint32_t blue) {
    return alpha << 24 | red << 16 | green << 8 | blue;
}

// `bitCount` bits of the key, moved to the top of a byte.
constexpr uint32_t Top(uint32_t key, uint32_t lowestBit, uint32_t bitCount) {
    return (key >> lowestBit & ((1u << bitCount) - 1)) << (8 - bitCount);
}

constexpr SColorKeyRange Range(uint32_t low, uint32_t unknownBits = 0) {
    return {low, low | unknownBits};
}

constexpr uint32_t Grey(uint32_t luminance) {
    return (luminance & 0xFF) * 0x010101;
}

// Scales a channel from eight bits to the nearest value of fewer or more.
constexpr uint32_t Scale(uint32_t channel, uint32_t bitCount) {
    const uint32_t greatest = (1u << bitCount) - 1;
    if (bitCount == 2 || bitCount > 8)
        return (channel * greatest + 127) / 255;
    return (greatest * channel + (channel >> (8 - bitCount)) + 128) >> 8;
}

uint32_t GetLuma(const SChannels& color) {
    return static_cast<uint32_t>(0.587 * color.green + 0.299 * color.red + 0.114 * color.blue);
}

} // namespace

SColorKeyRange ColorKeyToArgb(uint32_t key, ESurfaceFormat format) {
    const uint32_t low = key & 0xFF;
    const uint32_t second = key >> 8 & 0xFF;
    const uint32_t fiveBitColor = Argb(0, Top(key, 10, 5), Top(key, 5, 5), Top(key, 0, 5));
    switch (format) {
    case R10G10B10A2Unorm:
    case B10G10R10A2Unorm:
    case R8G8B8A8Unorm:
    case B8G8R8A8Unorm:
        return Range(key);
    case R8G8B8X8Unorm:
    case B8G8R8X8Unorm:
        return Range(key & 0xFFFFFF, 0xFF000000);
    case B5G6R5Unorm:
        return Range(Argb(0, Top(key, 11, 5), Top(key, 5, 6), Top(key, 0, 5)), 0xFF070307);
    case B5G5R5A1Unorm:
        return Range(Top(key, 15, 1) << 24 | fiveBitColor, 0x7F070707);
    case B5G5R5X1Unorm:
        return Range(fiveBitColor, 0xFF070707);
    case B4G4R4A4Unorm:
        return Range(
            Argb(Top(key, 12, 4), Top(key, 8, 4), Top(key, 4, 4), Top(key, 0, 4)), 0x0F0F0F0F);
    case R16G16Unorm:
    case R16G16Snorm:
        return Range(std::rotl(key, 16));
    case R10G10B10SnormA2Unorm:
        return Range((key & 0xC00FFC00) | (key & 0x3FF) << 20 | (key >> 20 & 0x3FF));
    case R8G8B8A8Snorm:
        return Range((key & 0xFF00FF00) | low << 16 | (key >> 16 & 0xFF));
    case R8G8Unorm:
        return Range(low << 16 | second << 8, 0xFF0000FF);
    case R8G8Snorm:
        return {second << 16 | low, 0xFFFF0000 | low};
    case R5G5SnormB6Unorm: {
        const uint32_t offsets = (key & 0x3E0) << 8 | (key & 0x1F);
        return {(key & 0xFC00) << 16 | offsets, 0xFF000000 | offsets};
    }
    case R8Unorm:
        return Range(low << 16, 0xFF00FFFF);
    case L16Unorm:
        return Range(key << 16 | second << 8, 0xFF);
    case L8A8Unorm:
        return Range(second << 24 | Grey(key));
    case I8Unorm:
    case L8Unorm:
        return Range(Grey(key), 0xFF000000);
    case A8Unorm:
        return Range(key << 24, 0xFFFFFF);
    case P4A4Unorm:
        return Range((low >> 4) * 0x11000000 | (low & 0xF) * 0x111111);
    case A4P4Unorm:
        return Range((low & 0xF) * 0x11000000 | (low >> 4) * 0x111111);
    default:
        return {};
    }
}

uint32_t ConvertBorderColor(uint32_t color, const SFormat& format, bool doesHardwareConvert) {
    const SChannels c(color);
    if (format.IsPackedYuv()) {
        const auto u = static_cast<int32_t>(0.331 * c.green + 0.169 * c.red - 0.5 * c.blue);
        const auto v = static_cast<int32_t>(0.419 * c.green - 0.5 * c.red + 0.081 * c.blue);
        return Argb(c.alpha, 128 - v, GetLuma(c), 128 - u);
    }
    if (doesHardwareConvert)
        return color;
    switch (format.surfaceFormat) {
    case R16G16Unorm:
        return c.red << 24 | c.green << 8;
    case R16G16Snorm:
        return c.red << 23 | c.green << 7;
    case R8G8B8A8Snorm:
        return Argb(c.alpha / 2, c.red / 2, c.green / 2, c.blue / 2);
    case L16Unorm:
        return GetLuma(c) << 24 | 0xFFFF;
    default:
        return color;
    }
}

uint32_t ConvertFillColor(uint32_t color, ESurfaceFormat format) {
    const SChannels c(color);
    const uint32_t y = c.red, u = c.green, v = c.blue;
    const auto inMemoryOrder = [](uint32_t first, uint32_t second, uint32_t third, uint32_t last) {
        return Argb(last, third, second, first);
    };
    const auto pack = [](uint32_t top, uint32_t high, uint32_t middle, uint32_t low,
                          uint32_t bits) {
        return top << 3 * bits | Scale(high, bits) << 2 * bits | Scale(middle, bits) << bits |
               Scale(low, bits);
    };
    switch (format) {
    case R10G10B10A2Unorm:
        return pack(Scale(c.alpha, 2), c.blue, c.green, c.red, 10);
    case B10G10R10A2Unorm:
        return pack(Scale(c.alpha, 2), c.red, c.green, c.blue, 10);
    case B8G8R8A8Unorm:
        return color;
    case B8G8R8X8Unorm:
        return color & 0xFFFFFF;
    case R8Unorm:
    case I8Unorm:
    case P4A4Unorm:
    case A4P4Unorm:
        return c.blue * 0x01010101;
    case A8Unorm:
        return c.alpha * 0x01010101;
    case B5G6R5Unorm:
        return Scale(c.red, 5) << 11 | Scale(c.green, 6) << 5 | Scale(c.blue, 5);
    case B5G5R5A1Unorm:
        return pack(Scale(c.alpha, 1), c.red, c.green, c.blue, 5);
    case B5G5R5X1Unorm:
        return pack(0, c.red, c.green, c.blue, 5);
    case B4G4R4A4Unorm:
        return pack(Scale(c.alpha, 4), c.red, c.green, c.blue, 4);
    case Yuy2:
        return inMemoryOrder(y, u, y, v);
    case Yvyu:
        return inMemoryOrder(y, v, y, u);
    case Uyvy:
        return inMemoryOrder(u, y, v, y);
    case Vyuy:
        return inMemoryOrder(v, y, u, y);
    default:
        return 0;
    }
}

} // namespace D3d
