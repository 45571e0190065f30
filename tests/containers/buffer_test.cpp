#include "containers/buffer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "containers/allocator.h"
#include "simulator/system/host.h"

namespace {

using CBuffer = Ktl::CBuffer<D3d::CAllocator>;

bool IsFilledWith(const uint8_t* bytes, uint32_t size, uint8_t value) {
    return std::all_of(bytes, bytes + size, [=](uint8_t byte) { return byte == value; });
}

TEST(Buffer, BlocksAreAlignedAndZeroed) {
    for (uint32_t alignment : {0u, 1u, 2u, 12u, 16u, 4096u}) {
        SCOPED_TRACE(alignment);
        CBuffer buffer;
        ASSERT_TRUE(buffer.Allocate(100, alignment));
        if (alignment) {
            EXPECT_EQ(buffer.GetBase() % alignment, 0u);
        }
        EXPECT_TRUE(IsFilledWith(buffer.GetData(), 100, 0));
        void* content = buffer.Allocate(100);
        EXPECT_EQ(content, buffer.GetData());
        std::fill_n(buffer.GetData(), 100, uint8_t{1});
        EXPECT_EQ(buffer.Allocate(1), nullptr);

        ASSERT_TRUE(buffer.Allocate(50, alignment));
        EXPECT_EQ(buffer.GetAvailableSize(), 50u) << "the old content is gone";
    }
}

TEST(Buffer, GrowsWithItsContent) {
    CBuffer buffer;
    ASSERT_TRUE(buffer.Reallocate(10, 2));
    std::fill_n(static_cast<uint8_t*>(buffer.Allocate(10)), 10, uint8_t{7});
    ASSERT_TRUE(buffer.Reallocate(5000, 64));
    EXPECT_EQ(buffer.GetBase() % 64, 0u);
    EXPECT_EQ(buffer.GetUsedSize(), 10u);
    EXPECT_EQ(buffer.GetAvailableSize(), 5000u);
    EXPECT_TRUE(IsFilledWith(buffer.GetData(), 10, 7));
    EXPECT_TRUE(IsFilledWith(buffer.GetData() + 10, 5000, 0));
}

TEST(Buffer, WithoutMemoryThereIsNoRoom) {
    CBuffer buffer;
    EXPECT_FALSE(buffer.Allocate(0, 0));
    EXPECT_FALSE(buffer.Allocate(0, 16));
    // The sum of both doesn't fit 32 bits.
    EXPECT_FALSE(buffer.Allocate(UINT32_MAX - 3, 16));
    EXPECT_EQ(buffer.Allocate(1), nullptr);

    ASSERT_TRUE(buffer.Allocate(8, 4));
    *static_cast<uint8_t*>(buffer.Allocate(8)) = 9;
    EXPECT_FALSE(buffer.Reallocate(UINT32_MAX, 4));
    sim::FailAllocation(1);
    EXPECT_FALSE(buffer.Reallocate(8, 4));
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(buffer.GetSize(), 8u);
    EXPECT_EQ(*buffer.GetData(), 9);

    sim::FailAllocation(1);
    EXPECT_FALSE(buffer.Allocate(8, 4));
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(buffer.GetSize(), 0u);
    EXPECT_EQ(buffer.Allocate(1), nullptr);
}

} // namespace
