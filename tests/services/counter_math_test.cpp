#include "services/counter_math.h"

#include <gtest/gtest.h>

#include <climits>

namespace {

TEST(CounterMath, Bits) {
    struct {
        int32_t value;
        uint32_t highestBit;
        uint32_t nextPower;
        bool isPower;
    } const cases[] = {
        {0, 0, 0, true},
        {1, 0, 1, true},
        {5, 2, 8, false},
        {8, 3, 8, true},
        {0x40000001, 30, 0x80000000, false},
        {-1, 31, 0, false},
        {INT_MIN, 31, 0, true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(HighestSetBit(c.value), c.highestBit) << c.value;
        EXPECT_EQ(NextPowerOfTwo(c.value), c.nextPower) << c.value;
        EXPECT_EQ(IsPowerOfTwo(static_cast<uint32_t>(c.value)), c.isPower) << c.value;
    }
}

TEST(CounterMath, BufferSizes) {
    struct {
        uint32_t architecture;
        bool largest;
        uint32_t size;
        SCounterBufferSize encoded;
    } const cases[] = {
        {3, false, 0, {0x4000, 0}},
        {3, false, 65536, {0x10000, 3}},
        {4, false, ~0u, {0x20000, 7}},
        {4, true, 0, {0x20000, 7}},
        {5, false, 0, {0x20000, 0}},
        {5, false, 3 * 131072, {0x40000, 1}},
        {5, false, 0x80000, {0x80000, 2}},
        {5, false, ~0u, {0x1000000, 7}},
        {5, true, 0, {0x1000000, 7}},
        {6, true, 65536, {0, 0}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(EncodeCounterBufferSize(c.architecture, c.largest, c.size), c.encoded)
            << c.architecture << " " << c.size;
}

TEST(CounterMath, TimeStamps) {
    EXPECT_EQ(ScaleTimestampFrequency(12'500'000), 12'800'000u);
    EXPECT_EQ(ScaleTimestampFrequency(2'435'123), 12'467'829u);
    EXPECT_EQ(ScaleTimestampFrequency(0), 0u);

    EXPECT_EQ(ComposeTimestamp(10, 0, 0x1234, 0xFF), 0x0000000A'00000034u);
    EXPECT_EQ(ComposeTimestamp(100, 10, 0x1234, 0xFFFF), 0x0000000A'00001234u);
    EXPECT_EQ(ComposeTimestamp(uint64_t{1} << 63, -1, 5, ~0ull), 5u);
}

TEST(CounterMath, LaterTimeStampIsFoundAcrossAWrap) {
    constexpr uint64_t kMask = 0x1FFFFFFF;
    constexpr int64_t kHalf = 62'500'000;
    const auto stamp = [](int64_t time, int64_t ticks) { return time << 32 | ticks; };
    struct {
        int64_t a;
        int64_t b;
        int32_t later;
    } const cases[] = {
        {stamp(9, 0), stamp(5, 100), 1},
        {stamp(5, 100), stamp(9, 0), -1},
        {stamp(8, 0), stamp(5, 100), -1}, // near enough for the ticks to tell
        {stamp(5, 100), stamp(5, 100), 0},
        {stamp(5, 100), stamp(5, 100 + (int64_t{1} << 29)), 0}, // alike under the mask
        {stamp(5, kHalf - 1), stamp(5, 0), 1},
        {stamp(5, kHalf), stamp(5, 0), -1},
        {stamp(5, 0), stamp(5, kHalf), -1},
        {stamp(5, 0), stamp(5, kHalf + 1), 1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CompareWrappedTimestamps(c.a, c.b, kMask), c.later) << c.a << " " << c.b;
}

TEST(CounterMath, TheTimeOfAReportIsOneWordOrTwoHalves) {
    EXPECT_EQ(SelectCounterWord({0, 0x11112222, 0, 0, 0, 0x33334444}), 0x33334444u);
    EXPECT_EQ(SelectCounterWord({0, 0x11112222, 0, 1, 0, 0x33334444}), 0x11114444u);
}

} // namespace
