#include "containers/binary_tree.h"

#include <map>
#include <random>

#include "containers/allocator.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using CTree = Ktl::CBinaryTree<uint64_t, uint32_t, Dovr3D::CAllocator>;
using SEntry = std::pair<uint64_t, uint32_t>;

class BinaryTree : public MachineTest {};

TEST_F(BinaryTree, KeyKeepsItsFirstValue) {
    CTree tree;
    EXPECT_TRUE(tree.Insert(5, 50));
    EXPECT_TRUE(tree.Insert(5, 50));
    EXPECT_FALSE(tree.Insert(5, 51));
    EXPECT_EQ(tree.GetCount(), 1u);
    uint32_t value = 0;
    EXPECT_TRUE(tree.Find(5, value));
    EXPECT_EQ(value, 50u);
}

TEST_F(BinaryTree, GivesKeysBackInOrderWhateverHappens) {
    std::mt19937_64 random(108);
    CTree tree;
    std::map<uint64_t, uint32_t> expected;
    uint64_t key = 0;
    uint32_t value = 0;
    for (uint32_t step = 0; step < 20000; ++step) {
        // Long stretches of both kinds, so that the tree fills up and runs empty.
        const uint32_t removals = step / 500 % 2 ? 3 : 1;
        if (random() % 4 < removals) {
            ASSERT_EQ(tree.RemoveMinimum(key, value), !expected.empty());
            if (!expected.empty()) {
                ASSERT_EQ(SEntry(key, value), SEntry(*expected.begin()));
                expected.erase(expected.begin());
            }
        } else {
            // Keys beyond 32 bits, some of them twice.
            const uint64_t newKey = random() % 2000 << 30;
            ASSERT_EQ(tree.Insert(newKey, step), expected.emplace(newKey, step).second);
        }
        ASSERT_EQ(tree.GetCount(), expected.size()) << "step " << step;
        ASSERT_EQ(tree.IsEmpty(), expected.empty());
        ASSERT_EQ(tree.GetMinimum(key, value), !expected.empty());
        if (!expected.empty()) {
            ASSERT_EQ(SEntry(key, value), SEntry(*expected.begin()));
        }
        const uint64_t wanted = random() % 2000 << 30;
        const auto found = expected.find(wanted);
        ASSERT_EQ(tree.Find(wanted, value), found != expected.end());
        if (found != expected.end()) {
            ASSERT_EQ(value, found->second);
        }
    }
}

TEST_F(BinaryTree, StaysAsItWasWhenMemoryRunsOut) {
    EXPECT_EQ(WithEachAllocationFailing([] {
        CTree tree;
        uint32_t inserted = 0;
        for (uint32_t key : {50, 30, 70, 20, 40}) {
            uint32_t value;
            const bool stored = tree.Insert(key, key);
            inserted += stored;
            EXPECT_EQ(tree.Find(key, value), stored);
            EXPECT_EQ(tree.GetCount(), inserted);
        }
    }),
        5u);
}

} // namespace
