/*
 * Checks two sets of bit numbers: a scattered one that is changed bit by bit and grows as needed,
 * and a packed one that is assigned from a set as a whole. A long random run keeps both in step
 * with a std::set, whose sorted order is also the order in which they must list their members. The
 * other tests let allocations fail and expect the old members to remain.
 */
#include "containers/packed_bit_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"

namespace {

using CScatteredBitSet = Ktl::CScatteredBitSet<Dovr3D::CAllocator>;
using CPackedBitSet = Ktl::CPackedBitSet<Dovr3D::CAllocator>;
using testing::ElementsAre;
using testing::ElementsAreArray;

std::vector<uint32_t> List(const auto& set) {
    std::vector<uint32_t> members;
    for (uint32_t bit : set)
        members.push_back(bit);
    return members;
}

TEST(ScatteredBitSet, GrowsAndShrinks) {
    CScatteredBitSet set;
    EXPECT_TRUE(set.IsEmpty());
    // The size becomes the highest bit plus one, here 5001. For 0xFFFFFFFF that sum would wrap to
    // 0, so this bit is ignored.
    for (uint32_t bit : {5000u, 31u, 32u, 0u, 0xFFFFFFFFu})
        set.SetBit(bit);
    EXPECT_EQ(set.GetSize(), 5001u);
    EXPECT_THAT(List(set), ElementsAre(0, 31, 32, 5000));
    // Clearing a bit beyond the end has nothing to do and must not grow the set.
    set.ClearBit(7000);
    EXPECT_EQ(set.GetSize(), 5001u);
    // Bits cut off by shrinking are lost: 32 and 5000 must not come back when the set grows again.
    EXPECT_TRUE(set.Resize(32));
    EXPECT_TRUE(set.Resize(6000));
    EXPECT_THAT(List(set), ElementsAre(0, 31));
    set.Clear();
    EXPECT_TRUE(set.IsEmpty());
    EXPECT_FALSE(set.IsSet(0));
}

TEST(ScatteredBitSet, StaysWhenMemoryRunsOut) {
    const auto expectSame = [](const CScatteredBitSet& set, const std::vector<uint32_t>& members) {
        EXPECT_THAT(List(set), ElementsAreArray(members));
        EXPECT_TRUE(std::ranges::equal(set.GetBits(), members));
    };
    EXPECT_EQ(WithEachAllocationFailing([&] {
        CScatteredBitSet set;
        if (!set.Resize(5001))
            return;
        for (const uint32_t bit : {3u, 40u, 5000u})
            set.SetBit(bit);
        // Shrinking can fail as well as growing. Either way the set must still hold all three
        // members, through its iterators and through GetBits.
        for (const uint32_t size : {9000u, 32u}) {
            if (!set.Resize(size))
                return expectSame(set, {3, 40, 5000});
        }
        expectSame(set, {3});
    }),
        5u);
}

TEST(PackedBitSet, HoldsWhatTheOtherSetHeld) {
    constexpr uint32_t kRange = 3000;
    std::mt19937 random(1);
    CScatteredBitSet set;
    ASSERT_TRUE(set.Resize(kRange));
    std::set<uint32_t> expected;
    CPackedBitSet packed;
    for (uint32_t i = 0; i < 2000; ++i) {
        // Half of the bits fall below 70, so that the same bits are often set and cleared again;
        // the others spread over the whole range.
        const uint32_t bit = random() % 2 ? random() % kRange : random() % 70;
        if (random() % 5 < 2) {
            set.SetBit(bit);
            expected.insert(bit);
        } else {
            set.ClearBit(bit);
            expected.erase(bit);
        }
        if (i % 500 == 499) {
            set.Clear();
            expected.clear();
        }
        ASSERT_THAT(List(set), ElementsAreArray(expected)) << i;
        // The packed set may still hold the content of an earlier step, so the comparison is tried
        // on unequal sets as well as on equal ones.
        ASSERT_EQ(packed == set, List(packed) == List(set)) << i;
        if (i % 3)
            continue;
        ASSERT_TRUE(packed.Assign(set));
        ASSERT_TRUE(packed == set);
        ASSERT_THAT(List(packed), ElementsAreArray(expected)) << i;
        ASSERT_EQ(packed.IsEmpty(), expected.empty());
        ASSERT_EQ(packed.IsSet(bit), expected.contains(bit));
        // The same bit position in the neighbouring 32-bit word, which catches a mix-up of words.
        ASSERT_EQ(packed.IsSet(bit ^ 32), expected.contains(bit ^ 32));
        CPackedBitSet cut;
        ASSERT_TRUE(cut.Assign(packed));
        // Removes the bit itself and all above it, which is why the expected members end at
        // lower_bound.
        cut.ClearFrom(bit);
        const std::vector<uint32_t> below(expected.begin(), expected.lower_bound(bit));
        ASSERT_THAT(List(cut), ElementsAreArray(below)) << i;
        ASSERT_EQ(cut.IsEmpty(), below.empty());
        CScatteredBitSet more;
        more.SetBit(bit);
        // Joins the packed members to the one already there. The size must then follow the highest
        // member, whichever set it came from.
        ASSERT_TRUE(more.SetBits(packed));
        expected.insert(bit);
        ASSERT_THAT(List(more), ElementsAreArray(expected)) << i;
        ASSERT_EQ(more.GetSize(), *expected.rbegin() + 1);
        // The expected set gained this bit above, so the scattered set has to gain it too before
        // the next step.
        set.SetBit(bit);
    }
}

TEST(PackedBitSet, StaysWhenMemoryRunsOut) {
    // Filled outside the function below, so that only the allocations of the packed set are
    // counted, one for each Assign.
    CScatteredBitSet few, many;
    few.SetBit(3);
    for (uint32_t bit : {40u, 80u, 120u})
        many.SetBit(bit);
    EXPECT_EQ(WithEachAllocationFailing([&] {
        CPackedBitSet packed;
        if (!packed.Assign(few))
            EXPECT_TRUE(packed.IsEmpty());
        else if (!packed.Assign(many))
            EXPECT_THAT(List(packed), ElementsAre(3));
        else
            EXPECT_THAT(List(packed), ElementsAre(40, 80, 120));
    }),
        2u);
}

} // namespace
