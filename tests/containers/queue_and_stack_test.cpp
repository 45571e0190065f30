#include <gtest/gtest.h>

#include "containers/allocator.h"
#include "containers/queue.h"
#include "containers/stack.h"

namespace {

TEST(QueueAndStack, PopInTheirOrder) {
    Ktl::CQueue<uint32_t, D3d::CAllocator> queue;
    Ktl::CStack<uint32_t, D3d::CAllocator> stack;
    for (uint32_t value : {1u, 2u, 3u}) {
        EXPECT_TRUE(queue.Push(value));
        EXPECT_TRUE(stack.Push(value));
    }
    EXPECT_EQ(stack.Top(), 3u);
    EXPECT_EQ(stack.GetCount(), 3u);
    for (uint32_t value : {1u, 2u, 3u, 0u}) {
        EXPECT_EQ(queue.Pop(), value);
        EXPECT_EQ(stack.Pop(), value ? 4 - value : 0);
    }
    EXPECT_EQ(stack.Top(), 0u);
    EXPECT_EQ(queue.GetCount(), 0u);
    EXPECT_EQ(stack.GetCount(), 0u);
}

} // namespace
