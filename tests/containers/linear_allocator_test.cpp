/*
 * Checks an allocator that hands out addresses from a range by advancing a used size. No address
 * is ever read or written here, so plain numbers serve as bases. A request that doesn't fit yields
 * null or 0, depending on the overload, and leaves the used size alone.
 */
#include "containers/linear_allocator.h"

#include <gtest/gtest.h>

#include "containers/allocator.h"

namespace {

using CRange = Ktl::CLinearAllocator<Dovr3D::CAllocator>;

constexpr uint64_t kBase = 0x80000000;

TEST(LinearAllocator, HandsOutTheWholeRangeAndNoByteMore) {
    CRange range(kBase, 100);
    EXPECT_EQ(reinterpret_cast<uint64_t>(range.Allocate(60)), kBase);
    EXPECT_EQ(reinterpret_cast<uint64_t>(range.Allocate(40)), kBase + 60);
    EXPECT_EQ(range.GetAvailableSize(), 0u);
    EXPECT_EQ(range.Allocate(1), nullptr);
    EXPECT_EQ(range.Allocate(1, 1), 0u);

    // Growing moves the end and not the used part, so the next piece begins at kBase + 100.
    range.Grow(10);
    EXPECT_EQ(reinterpret_cast<uint64_t>(range.Allocate(10)), kBase + 100);
    range.Clear();
    range.SetSize(50);
    EXPECT_EQ(range.Allocate(51), nullptr);
    EXPECT_EQ(reinterpret_cast<uint64_t>(range.Allocate(50)), kBase);
}

// Base plus used size is rounded up to a multiple of the alignment, which needn't be a power of
// two: 120 + 1 becomes 132 = 11 * 12, and 12 + 4 bytes are then used.
TEST(LinearAllocator, AlignsOnTheAddressNotOnTheOffset) {
    struct {
        uint64_t base;
        uint32_t used, size, alignment;
        uint64_t expected;
        uint32_t usedAfter;
    } const cases[] = {
        {kBase, 0, 10, 16, kBase, 10},
        {kBase, 10, 4, 16, kBase + 16, 20},
        {kBase + 4, 10, 4, 16, kBase + 16, 16},
        {120, 1, 4, 12, 132, 16},
        {120, 12, 4, 12, 132, 16},
        // The padding fits, the piece behind it doesn't.
        {kBase, 241, 1, 16, 0, 241},
        {kBase, 225, 17, 16, 0, 225},
        // Neither may wrap round.
        {kBase, 1, UINT32_MAX, 16, 0, 1},
        {kBase, 1, 1, 0x80000000, 0, 1},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(
            testing::Message() << each.base << " + " << each.used << ", " << each.alignment);
        CRange range(each.base, 256);
        range.Allocate(each.used);
        EXPECT_EQ(range.Allocate(each.size, each.alignment), each.expected);
        EXPECT_EQ(range.GetUsedSize(), each.usedAfter);
    }
}

} // namespace
