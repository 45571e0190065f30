/*
 * Checks how floats become half, normalized and fixed-point numbers, above all at the ends of each
 * range and for NaN.
 */
#include "dovr3d/runtime/state/processor/number_conversions.h"

#include <gtest/gtest.h>

#include <cmath>

namespace Dovr3D {
namespace {

TEST(NumberConversions, HalvesAreCutOffAndStayFinite) {
    // Bits that do not fit are dropped: 1.00097 lies just below 1 + 1/1024 and becomes 1. Large
    // finite values stop at the largest half, while infinity stays infinite.
    const std::pair<float, uint16_t> cases[] = {{1, 0x3C00}, {-0.0f, 0x8000}, {1.00097f, 0x3C00},
        {65504, 0x7BFF}, {-1e9f, 0xFBFF}, {INFINITY, 0x7C00}, {NAN, 0xFE00}, {0x1p-14f, 0x400},
        {0x1.8p-15f, 0x300}, {0x1p-24f, 1}, {0x1.fp-25f, 0}};
    for (const auto& [value, half] : cases)
        EXPECT_EQ(FloatToHalf(value), half) << value;
}

TEST(NumberConversions, NormalizedNumbersAreClampedAndRounded) {
    struct SCase {
        float value;
        uint32_t unorm8, unorm16, unorm24, snorm8, snorm16;
    };
    // Rounding goes to the nearest step: 0.5 * 255 = 127.5 gives 0x80. The last value is 1 -
    // 2^-24, which only 24 bits can tell from 1.
    const SCase cases[] = {{NAN, 0, 0, 0, 0, 0}, {2, 0xFF, 0xFFFF, 0xFFFFFF, 0x7F, 0x7FFF},
        {0.5f, 0x80, 0x8000, 0x800000, 0x40, 0x4000}, {-2, 0, 0, 0, 0xFF, 0xFFFF},
        {-1e-9f, 0, 0, 0, 0, 0}, {0x1.fffffep-1f, 0xFF, 0xFFFF, 0xFFFFFE, 0x7F, 0x7FFF}};
    for (const SCase& expected : cases) {
        SCOPED_TRACE(expected.value);
        EXPECT_EQ(FloatToUnorm8(expected.value), expected.unorm8);
        EXPECT_EQ(FloatToUnorm16(expected.value), expected.unorm16);
        EXPECT_EQ(FloatToUnorm24(expected.value), expected.unorm24);
        EXPECT_EQ(FloatToSnorm8(expected.value), expected.snorm8);
        EXPECT_EQ(FloatToSnorm16(expected.value), expected.snorm16);
    }
}

TEST(NumberConversions, FixedPointNumbersStopAtTheEndsOfTheirRange) {
    // The fraction is cut towards zero: -1.99 * 4 = -7.96 gives -7.
    EXPECT_EQ(FloatToFixed(-1.99f, 2), -7);
    EXPECT_EQ(FloatToFixed(1.9f, 2, 2), 8);
    EXPECT_EQ(FloatToFixed(1e30f, 6), INT32_MAX);
    EXPECT_EQ(FloatToFixed(-INFINITY, 6), INT32_MIN);
    EXPECT_EQ(FloatToFixed(NAN, 6), 0);
}

} // namespace
} // namespace Dovr3D
