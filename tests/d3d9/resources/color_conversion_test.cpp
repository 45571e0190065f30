/*
 * Compares conversions of colour keys, border colours and fill colours between 32-bit ARGB and
 * surface formats with tables of expected values.
 */
#include "d3d9/resources/color_conversion.h"

#include <gtest/gtest.h>

namespace {

using namespace D3d;
using enum ESurfaceFormat;

TEST(ColorConversion, AKeyCoversWhateverTheSamplerMakesOfItsTexel) {
    // A key covers a range where the format has fewer bits than ARGB: in 0xF81F green 0 stands for
    // 0x00 to 0x03 and the absent alpha for 0x00 to 0xFF.
    const struct {
        ESurfaceFormat format;
        uint32_t key, low, high;
    } cases[] = {{B5G6R5Unorm, 0xF81F, 0x00F800F8, 0xFFFF03FF},
        {B5G5R5A1Unorm, 0x83E0, 0x8000F800, 0xFF07FF07},
        {B4G4R4A4Unorm, 0x1234, 0x10203040, 0x1F2F3F4F},
        {B8G8R8X8Unorm, 0x12345678, 0x345678, 0xFF345678},
        {R16G16Unorm, 0x11112222, 0x22221111, 0x22221111},
        {L8A8Unorm, 0x8040, 0x80404040, 0x80404040}, {R8Unorm, 0x12, 0x120000, 0xFF12FFFF},
        {P4A4Unorm, 0x3C, 0x33CCCCCC, 0x33CCCCCC}, {R32Float, 1, 0, 0}};
    for (const auto& [format, key, low, high] : cases) {
        EXPECT_EQ(ColorKeyToArgb(key, format).low, low) << uint32_t(format);
        EXPECT_EQ(ColorKeyToArgb(key, format).high, high) << uint32_t(format);
    }
}

TEST(ColorConversion, BordersAndFillsTakeTheFormatsOwnForm) {
    EXPECT_EQ(ConvertBorderColor(0xFF808080, FindFormat(FourCc("YUY2")), true), 0xFF807F80);
    EXPECT_EQ(ConvertBorderColor(0x11223344, FindFormat(D3DDDIFMT_G16R16), false), 0x22003300u);
    EXPECT_EQ(ConvertBorderColor(0x11223344, FindFormat(D3DDDIFMT_G16R16), true), 0x11223344u);

    // Channels are rounded, not cut: blue 0x0A * 15 / 255 is 0.59, which makes the last digit of
    // 0x8F41 a 1. The packed YUV formats take red as luma, unconverted.
    const std::pair<ESurfaceFormat, uint32_t> fills[] = {{B5G6R5Unorm, 0xFA01},
        {B5G5R5A1Unorm, 0xFD01}, {B4G4R4A4Unorm, 0x8F41}, {R10G10B10A2Unorm, 0x828407FF},
        {Yuy2, 0x0AFF40FF}, {Uyvy, 0xFF0AFF40}, {Vyuy, 0xFF40FF0A}};
    for (const auto& [format, bytes] : fills)
        EXPECT_EQ(ConvertFillColor(0x80FF400A, format), bytes) << uint32_t(format);
}

} // namespace
