/*
 * Checks an array whose size is fixed when it is made and whose elements start at zero. Access
 * past the end is harmless, and without memory the size is 0, so callers can see the failure.
 */
#include "containers/static_array.h"

#include "containers/allocator.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using CNumbers = Ktl::CStaticArray<uint32_t, Dovr3D::CAllocator>;

class StaticArray : public MachineTest {};

TEST_F(StaticArray, StoresNothingPastItsEnd) {
    for (uint32_t size : {0u, 1u, 3u}) {
        CNumbers array(size);
        ASSERT_EQ(array.GetSize(), size);
        for (uint32_t i = 0; i < size; ++i) {
            EXPECT_EQ(array.GetElement(i), 0u);
            EXPECT_TRUE(array.SetElement(i, i + 1));
        }
        EXPECT_FALSE(array.SetElement(size, 9));
        // Past the end the reference leads to a spare element. The 9 written there must not show
        // in the next read, which gives 0 again.
        array.GetElement(size) = 9;
        EXPECT_EQ(array.GetElement(size), 0u);
        uint32_t expected = 0;
        for (uint32_t element : array)
            EXPECT_EQ(element, ++expected);
        EXPECT_EQ(expected, size);
    }
}

TEST_F(StaticArray, IsEmptyWhenMemoryRunsOut) {
    EXPECT_EQ(WithEachAllocationFailing([] {
        CNumbers array(8);
        EXPECT_EQ(array.SetElement(7, 1), array.GetSize() == 8);
        EXPECT_EQ(array.GetElement(7), array.GetSize() ? 1u : 0u);
    }),
        1u);
    // 0x40000001 elements of 4 bytes are 0x100000004 bytes, which would wrap to 4.
    EXPECT_EQ(CNumbers(0x40000001).GetSize(), 0u) << "the bytes must not wrap in 32 bits";
}

} // namespace
