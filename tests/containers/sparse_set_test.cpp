/*
 * Checks a set of small numbers that keeps its members in a dense list and remembers each one's
 * position. Adding or removing a number beyond the size grows the set first, while a test for
 * membership doesn't. Removal fills the gap with the last member, so the order of members isn't
 * kept.
 */
#include "containers/sparse_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "containers/allocator.h"
#include "simulator/system/host.h"

namespace {

using CSparseSet = Ktl::CSparseSet<Dovr3D::CAllocator>;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kNone = 0xFFFFFFFF;

std::vector<uint32_t> GetMembers(const CSparseSet& set) {
    return {set.begin(), set.end()};
}

TEST(SparseSet, TheLastMemberFillsTheGap) {
    CSparseSet set(8);
    for (uint32_t value : {5u, 2u, 7u, 2u})
        set.Add(value);
    EXPECT_THAT(GetMembers(set), ElementsAre(5, 2, 7));
    // 7 is the last member and moves to place 0, so 5, 2, 7 becomes 7, 2. Removing 6, which was
    // never added, changes nothing.
    set.Remove(5);
    set.Remove(6);
    EXPECT_THAT(GetMembers(set), ElementsAre(7, 2));
    EXPECT_FALSE(set.IsMember(5));
    set.Remove(2);
    EXPECT_THAT(GetMembers(set), ElementsAre(7));
    EXPECT_EQ(set.GetMember(0), 7u);
    // A place past the last member gives 0.
    EXPECT_EQ(set.GetMember(1), 0u);

    set.Clear();
    EXPECT_TRUE(set.IsEmpty());
    set.Add(2);
    // 7 last stood at place 0, where 2 stands now. The position alone is therefore not enough; the
    // member found there must be compared too.
    EXPECT_FALSE(set.IsMember(7)) << "its position is still that of a member";
}

TEST(SparseSet, KeepsItsMembersWhenItGrowsOnly) {
    CSparseSet set(8);
    set.Add(1);
    set.Add(3);
    EXPECT_FALSE(set.IsMember(20));
    EXPECT_EQ(set.GetSize(), 8u) << "a test never grows the set";
    set.Add(20);
    EXPECT_EQ(set.GetSize(), 21u);
    EXPECT_THAT(GetMembers(set), ElementsAre(1, 3, 20));
    // Removing grows the set to 31 as well, though it adds no member.
    set.Remove(30);
    EXPECT_EQ(set.GetSize(), 31u);
    // The size needed for this number would wrap to 0, so both calls ignore it.
    set.Add(kNone);
    set.Remove(kNone);
    EXPECT_EQ(set.GetSize(), 31u);
    EXPECT_THAT(GetMembers(set), ElementsAre(1, 3, 20));

    // An explicit Resize empties the set, even of 1 and 3, which would still fit.
    EXPECT_TRUE(set.Resize(4));
    EXPECT_THAT(GetMembers(set), IsEmpty());
    set.Add(3);
    EXPECT_THAT(GetMembers(set), ElementsAre(3));
    set.Delete();
    EXPECT_EQ(set.GetSize(), 0u);
    EXPECT_FALSE(set.IsMember(3));
}

TEST(SparseSet, AFailedGrowthChangesNothing) {
    CSparseSet set(8);
    set.Add(3);
    for (uint32_t value : {8u, 0xFFFFFFFEu}) {
        sim::FailAllocation(1);
        set.Add(value);
        sim::StopFailingAllocations();
        // Set up anew because Remove also tries to grow the set for a number beyond its size.
        sim::FailAllocation(1);
        set.Remove(value);
        sim::StopFailingAllocations();
        EXPECT_EQ(set.GetSize(), 8u);
        EXPECT_THAT(GetMembers(set), ElementsAre(3));
    }
    EXPECT_FALSE(set.Resize(0xFFFFFFFF));
    sim::FailAllocation(1);
    // A successful Resize would drop the members, so they may be given up only once the new memory
    // is there.
    EXPECT_FALSE(set.Resize(4));
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_THAT(GetMembers(set), ElementsAre(3));
}

} // namespace
