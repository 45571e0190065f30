#include "containers/bit_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"

namespace {

using CBitSet = Ktl::CBitSet<Dovr3D::CAllocator>;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kNone = 0xFFFFFFFF;

std::vector<uint32_t> GetMembers(const CBitSet& set) {
    std::vector<uint32_t> members;
    for (uint32_t bit : set)
        members.push_back(bit);
    return members;
}

void SetBits(CBitSet& set, std::initializer_list<uint32_t> bits) {
    for (uint32_t bit : bits)
        set.SetBit(bit);
}

TEST(BitSet, GrowsToTheBitThatIsWritten) {
    CBitSet set;
    EXPECT_FALSE(set.IsSet(0));
    EXPECT_TRUE(set.IsEmpty());
    set.ClearBit(100);
    EXPECT_EQ(set.GetSize(), 101u);
    EXPECT_TRUE(set.IsEmpty());
    SetBits(set, {100, 31, 32, 0, 131});
    EXPECT_EQ(set.GetSize(), 132u);
    EXPECT_THAT(GetMembers(set), ElementsAre(0, 31, 32, 100, 131));
    EXPECT_FALSE(set.IsSet(132));
    EXPECT_EQ(set.GetSize(), 132u) << "reading never grows a set";

    set.SetBit(kNone);
    set.ClearBit(kNone);
    EXPECT_EQ(set.GetSize(), 132u);
    EXPECT_TRUE(set.IsSet(100));
}

TEST(BitSet, BitsCutOffDoNotComeBack) {
    for (uint32_t cut : {33u, 32u, 1u, 0u}) {
        SCOPED_TRACE(cut);
        CBitSet set(40);
        SetBits(set, {0, 32, 35, 39});
        EXPECT_TRUE(set.Resize(cut));
        EXPECT_TRUE(set.Resize(40));
        for (uint32_t bit : {0u, 32u, 35u, 39u})
            EXPECT_EQ(set.IsSet(bit), bit < cut) << bit;
    }
    CBitSet all(40);
    all.SetAll();
    EXPECT_EQ(all.GetWords()[1], 0xFFu);
    all.Clear();
    EXPECT_TRUE(all.IsEmpty());
    EXPECT_EQ(all.GetSize(), 40u);
}

TEST(BitSet, ComparesAndCopiesSizeAndBits) {
    CBitSet narrow(40);
    CBitSet wide(64);
    EXPECT_FALSE(narrow == wide) << "both are empty, but not of one size";
    narrow.SetBit(39);
    wide.SetAll();
    wide = narrow;
    EXPECT_EQ(wide.GetSize(), 40u);
    EXPECT_TRUE(wide == narrow);
    wide.SetBit(3);
    EXPECT_TRUE(wide != narrow);
    const CBitSet& itself = wide;
    wide = itself;
    EXPECT_THAT(GetMembers(wide), ElementsAre(3, 39));
    EXPECT_TRUE(CBitSet() == CBitSet());
}

TEST(BitSet, SetsOfUnequalSizeCombineWhatBothHave) {
    CBitSet wide(64);
    wide.SetAll();
    const CBitSet narrow(32);
    wide.Intersect(narrow);
    EXPECT_EQ(GetMembers(wide).front(), 32u);
    EXPECT_EQ(GetMembers(wide).size(), 32u) << "the word that the other lacks stays";

    CBitSet empty;
    empty.Union(wide).Subtract(narrow);
    EXPECT_TRUE(empty == wide);
}

// The three operations against a plain model, over sizes around the word boundaries.
TEST(BitSet, CombinesAsSetsDo) {
    constexpr uint32_t kSeed = 1106;
    std::mt19937 random(kSeed);
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        const uint32_t size = random() % 200 + 1;
        CBitSet sets[2];
        std::set<uint32_t> models[2];
        for (int i = 0; i < 2; ++i) {
            ASSERT_TRUE(sets[i].Resize(size));
            for (uint32_t count = random() % size; count; --count) {
                const uint32_t bit = random() % size;
                sets[i].SetBit(bit);
                models[i].insert(bit);
            }
        }
        CBitSet either, both, difference;
        either = both = difference = sets[0];
        either.Union(sets[1]);
        both.Intersect(sets[1]);
        difference.Subtract(sets[1]);
        for (uint32_t bit = 0; bit < size; ++bit) {
            const bool first = models[0].count(bit), second = models[1].count(bit);
            ASSERT_EQ(either.IsSet(bit), first || second) << bit;
            ASSERT_EQ(both.IsSet(bit), first && second) << bit;
            ASSERT_EQ(difference.IsSet(bit), first && !second) << bit;
        }
        ASSERT_THAT(GetMembers(sets[0]), testing::ElementsAreArray(models[0]));
    }
}

TEST(BitSet, AWalkFindsBitsFarApart) {
    constexpr uint32_t kSize = 700;
    for (uint32_t first = 0; first < kSize; ++first) {
        for (uint32_t last = first; last < kSize; last += 37) {
            CBitSet set(kSize);
            SetBits(set, {first, last});
            ASSERT_THAT(GetMembers(set), testing::ElementsAreArray(std::set{first, last}));
        }
    }
}

TEST(BitSet, AFailedGrowthChangesNothing) {
    const auto failing = [](auto operation) {
        CBitSet set(40);
        set.SetBit(39);
        sim::FailAllocation(1);
        operation(set);
        EXPECT_TRUE(sim::StopFailingAllocations());
        EXPECT_EQ(set.GetSize(), 40u);
        ASSERT_TRUE(set.Resize(64));
        EXPECT_THAT(GetMembers(set), ElementsAre(39));
    };
    CBitSet wide(128);
    wide.SetBit(39);
    wide.SetBit(50);
    failing([](CBitSet& set) { set.SetBit(64); });
    failing([](CBitSet& set) { set.ClearBit(64); });
    failing([](CBitSet& set) { EXPECT_FALSE(set.Resize(100)); });
    failing([&](CBitSet& set) { set = wide; });
    // Bit 50 lies in a word that this set has, but past its end.
    failing([&](CBitSet& set) { set.Union(wide); });
    failing([&](CBitSet& set) { set.Intersect(wide); });

    sim::FailAllocation(1);
    CBitSet none(40);
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(none.GetSize(), 0u);
    EXPECT_THAT(GetMembers(none), IsEmpty());
}

} // namespace
