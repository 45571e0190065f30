#include "containers/indexed_array.h"

#include <algorithm>

#include "containers/allocator.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using CNumbers = Ktl::CArray<uint32_t, Dovr3D::CAllocator>;

class IndexedArray : public MachineTest {};

TEST_F(IndexedArray, HandsOutTheIndexBehindTheHighestOne) {
    CNumbers array;
    EXPECT_EQ(array.GetFreeIndex(), 0u);
    EXPECT_EQ(array.GetFreeIndex(), 1u);
    EXPECT_TRUE(array.SetElement(7, 70));
    EXPECT_TRUE(array.SetElement(3, 30));
    EXPECT_EQ(array.GetNextIndex(), 8u);
    EXPECT_EQ(array.GetFreeIndex(), 8u);
    EXPECT_TRUE(array.Append(80));
    EXPECT_EQ(array.GetElement(8), 80u);
    EXPECT_EQ(array.GetNextIndex(), 9u);

    ASSERT_TRUE(array.ResizeExact(2));
    EXPECT_EQ(array.GetNextIndex(), 9u);
    array.Delete();
    EXPECT_EQ(array.GetSize(), 0u);
    EXPECT_EQ(array.GetFreeIndex(), 0u);
}

TEST_F(IndexedArray, QueuedIndicesComeFirst) {
    CNumbers array(4);
    array.CreateIndexQueue(3);
    EXPECT_EQ(array.GetFreeIndex(), 0u);
    EXPECT_EQ(array.GetNextIndex(), 1u) << "a new array has an empty queue already";

    ASSERT_TRUE(array.ResizeExact(4));
    array.CreateIndexQueue(3);
    for (uint32_t expected : {0u, 1u, 2u, 1u, 2u})
        EXPECT_EQ(array.GetFreeIndex(), expected);

    array.Delete();
    ASSERT_TRUE(array.SetElement(0, 1));
    array.CreateIndexQueue(3);
    EXPECT_EQ(array.GetFreeIndex(), 1u) << "growing made an empty queue";
}

TEST_F(IndexedArray, CountsNoIndexThatCouldNotBeStored) {
    EXPECT_EQ(WithEachAllocationFailing([] {
        CNumbers array;
        uint32_t next = 0;
        for (uint32_t index : {5u, 50u, 500u}) {
            if (array.SetElement(index, index))
                next = index + 1;
            EXPECT_EQ(array.GetNextIndex(), next);
            EXPECT_EQ(array.GetSize(), next);
        }
    }),
        3u);
}

} // namespace
