#include "containers/dynamic_array.h"

#include <algorithm>
#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using CNumbers = Ktl::CDynamicArray<uint32_t, Dovr3D::CAllocator>;

class DynamicArray : public MachineTest {};

TEST_F(DynamicArray, GrowsByDoublingInStepsOf32) {
    const struct {
        uint32_t capacity, size, grown;
    } cases[] = {{0, 1, 32}, {0, 32, 32}, {0, 33, 64}, {32, 33, 64}, {32, 64, 64}, {32, 65, 96},
        {32, 100, 128}};
    for (const auto& [capacity, size, grown] : cases) {
        CNumbers array(capacity);
        EXPECT_TRUE(array.Resize(size));
        EXPECT_EQ(array.GetSize(), size);
        EXPECT_EQ(array.GetMaxSize(), grown) << capacity << " to " << size;
        EXPECT_EQ(std::count(array.begin(), array.end(), 0u), size);
    }
}

TEST_F(DynamicArray, NeitherClearsNorMovesWithinItsCapacity) {
    CNumbers array;
    for (uint32_t i = 0; i < 10; ++i)
        ASSERT_TRUE(array.Append(i));
    const uint32_t* store = array.begin();
    ASSERT_TRUE(array.Resize(5));
    EXPECT_FALSE(array.IsValidIndex(5));
    ASSERT_TRUE(array.Resize(0));
    EXPECT_EQ(array.GetSize(), 5u);
    ASSERT_TRUE(array.Resize(10));
    EXPECT_EQ(array.begin(), store);
    for (uint32_t i = 0; i < 10; ++i)
        EXPECT_EQ(array.GetElement(i), i);
}

TEST_F(DynamicArray, ZeroesWhatLiesBetweenTheEndAndANewElement) {
    struct SEntry {
        uint64_t handle = ~uint64_t{0};
        uint32_t access = 7;
    };
    Ktl::CDynamicArray<SEntry, Dovr3D::CAllocator> array;
    ASSERT_TRUE(array.SetElement(40, {1, 2}));
    EXPECT_EQ(array.GetSize(), 41u);
    EXPECT_EQ(array.GetMaxSize(), 64u);
    for (uint32_t i : {0u, 39u, 41u, UINT32_MAX}) {
        EXPECT_EQ(array.GetElement(i).handle, 0u) << i;
        EXPECT_EQ(array.GetElement(i).access, 0u) << i;
    }
    EXPECT_EQ(array.GetElement(40).handle, 1u);
}

TEST_F(DynamicArray, WritesPastTheEndAreForgotten) {
    CNumbers array(3);
    array.GetElement(3) = 5;
    EXPECT_EQ(array.GetElement(3), 0u);
    EXPECT_EQ(std::as_const(array).GetElement(4), 0u);
    ASSERT_TRUE(array.Resize(4));
    EXPECT_EQ(array.GetElement(3), 0u);
}

TEST_F(DynamicArray, ExactReallocationKeepsWhatFits) {
    CNumbers array;
    for (uint32_t i = 0; i < 10; ++i)
        ASSERT_TRUE(array.Append(i + 1));
    ASSERT_TRUE(array.Resize(2));
    ASSERT_TRUE(array.ResizeExact(3));
    EXPECT_EQ(array.GetMaxSize(), 3u);
    EXPECT_EQ(std::vector(array.begin(), array.end()), (std::vector<uint32_t>{1, 2, 3}));
    ASSERT_TRUE(array.ResizeExact(5));
    EXPECT_EQ(std::vector(array.begin(), array.end()), (std::vector<uint32_t>{1, 2, 3, 0, 0}));

    array.Delete();
    array.Delete();
    EXPECT_EQ(array.GetSize(), 0u);
    EXPECT_EQ(array.GetElement(0), 0u);
    EXPECT_TRUE(array.SetElement(0, 9));
    EXPECT_EQ(array.GetMaxSize(), 32u);
}

TEST_F(DynamicArray, StoresAnElementOfItsOwnWhileItGrows) {
    CNumbers array(32);
    ASSERT_TRUE(array.SetElement(0, 123));
    ASSERT_TRUE(array.Append(array.GetElement(0)));
    EXPECT_EQ(array.GetElement(32), 123u);
}

// In 32 bits these sizes wrap round to something small.
TEST_F(DynamicArray, RefusesWhatDoesNotFit32Bits) {
    Ktl::CDynamicArray<uint64_t, Dovr3D::CAllocator> array;
    ASSERT_TRUE(array.SetElement(0, 1));
    EXPECT_FALSE(array.Resize(0x20000001));
    EXPECT_FALSE(array.ResizeExact(0x20000001));
    EXPECT_FALSE(array.SetElement(UINT32_MAX, 2));
    EXPECT_FALSE(array.SetElement(UINT32_MAX - 1, 2));
    EXPECT_EQ(array.GetSize(), 1u);
    EXPECT_EQ(array.GetMaxSize(), 32u);
    EXPECT_EQ(array.GetElement(0), 1u);
}

TEST_F(DynamicArray, StaysAsItWasWhenMemoryRunsOut) {
    EXPECT_EQ(WithEachAllocationFailing([] {
        CNumbers array(40);
        const uint32_t made = array.GetSize();
        EXPECT_TRUE(made == 40 || made == 0);

        std::vector<uint32_t> expected(made);
        for (uint32_t i = 0; i < 100; ++i) {
            if (array.Append(i))
                expected.push_back(i);
            ASSERT_EQ(array.GetSize(), expected.size());
        }
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), array.begin(), array.end()));

        const uint32_t size = array.GetSize();
        EXPECT_EQ(array.GetSize(), array.ResizeExact(300) ? 300 : size);
        EXPECT_EQ(array.GetElement(size - 1), expected.back());
    }),
        4u);
}

} // namespace
