#include "containers/dynamic_array.h"

#include <gtest/gtest.h>

#include "containers/allocator.h"

namespace {

TEST(DynamicArray, Quick) {
    Ktl::CDynamicArray<uint32_t, Dovr3D::CAllocator> array;
    EXPECT_TRUE(array.SetElement(40, 5));
    EXPECT_EQ(array.GetSize(), 41u);
    EXPECT_EQ(array.GetMaxSize(), 64u);
    EXPECT_EQ(array.GetElement(40), 5u);
    EXPECT_EQ(array.GetElement(41), 0u);
}

} // namespace
