#include "containers/linked_list.h"

#include <gtest/gtest.h>

#include "containers/allocator.h"

namespace {

TEST(LinkedList, Quick) {
    Ktl::CLinkedList<uint32_t, Dovr3D::CAllocator> list;
    EXPECT_TRUE(list.AddTail(2));
    EXPECT_TRUE(list.AddTail(3));
    EXPECT_TRUE(list.AddHead(1));
    uint32_t expected = 1;
    for (uint32_t value : list)
        EXPECT_EQ(value, expected++);
    const auto& constant = list;
    EXPECT_EQ(*constant.Begin(), 1u);
    EXPECT_TRUE(constant.Begin() == list.Begin());
    EXPECT_TRUE(list.Remove(2));
    EXPECT_EQ(list.GetCount(), 2u);
    Ktl::CLinkedList<uint32_t, Dovr3D::CAllocator> other;
    other.Splice(other.End(), list, list.Begin(), list.End());
    EXPECT_EQ(other.GetCount(), 2u);
    EXPECT_TRUE(list.IsEmpty());
}

} // namespace
