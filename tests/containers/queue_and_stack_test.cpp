/*
 * Checks the queue and the stack, which give back 0 when they are empty and reuse the nodes of
 * popped elements. The stack is also built in arrays, where both the array and each push can run
 * out of memory.
 */
#include "containers/allocator.h"
#include "containers/queue.h"
#include "containers/release.h"
#include "containers/stack.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

class QueueAndStack : public MachineTest {};

TEST_F(QueueAndStack, PopInTheirOrderAndThenZero) {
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
        // For 1, 2, 3 the stack gives 4 - value, so 3, 2, 1; the fourth round finds both empty.
        EXPECT_EQ(stack.Pop(), value ? 4 - value : 0);
    }
    EXPECT_EQ(stack.Top(), 0u);
    EXPECT_EQ(queue.GetCount(), 0u);
    EXPECT_EQ(stack.GetCount(), 0u);
}

TEST_F(QueueAndStack, RefillWithoutMemory) {
    Ktl::CStack<bool, Dovr3D::CAllocator> stack;
    // More pushes than the 33 nodes that are kept, so the pool is full after the pops. The pushes
    // below then live on it alone, and the 34th fails.
    for (int i = 0; i < 40; ++i)
        EXPECT_TRUE(stack.Push(true));
    while (!stack.IsEmpty())
        EXPECT_TRUE(stack.Pop());

    sim::FailAllocation(1);
    for (int i = 0; i < 33; ++i)
        EXPECT_TRUE(stack.Push(true));
    EXPECT_FALSE(stack.Push(false));
    // The refused false must not have become the top.
    EXPECT_TRUE(stack.Top());
    EXPECT_EQ(stack.GetCount(), 33u);
}

TEST_F(QueueAndStack, StandInArrays) {
    WithEachAllocationFailing([] {
        using CIndices = Ktl::CStack<uint32_t, Dovr3D::CAllocator>;
        auto* stacks = new CIndices[3];
        // The array itself may be what failed, so the pointer is tested before each use.
        for (uint32_t i = 0; stacks && i < 3; ++i) {
            const bool pushed = stacks[i].Push(i);
            EXPECT_EQ(stacks[i].GetCount(), pushed ? 1u : 0u);
        }
        // The stacks may still hold elements here, and the pointer may be null.
        Ktl::SafeDeleteArray(stacks);
        EXPECT_EQ(stacks, nullptr);
    });
}

} // namespace
