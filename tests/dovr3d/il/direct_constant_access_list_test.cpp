/*
 * Collects weighted reads of constant buffers and checks how the list joins them, scores them and
 * selects from them. An access gives buffer, element, component mask, order key and weight, and
 * may name an operation. A record that was joined into another keeps its position with weight 0,
 * so positions in the expectations stay valid. Scoring takes other lists whose reads are already
 * paid for; selecting goes by weight, after which the selection can be sorted by key.
 */
#include "dovr3d/il/direct_constant_access_list.h"

#include <vector>

#include <gmock/gmock.h>

#include "support/allocation_failures.h"

namespace {

using namespace Dovr3D;
using testing::ElementsAre;
using testing::FloatEq;

using CList = CShaderDirectConstantBufferAccessList;
using SAccess = SShaderDirectConstantBufferAccessData;

constexpr uint32_t kX = 1;
constexpr uint32_t kY = 2;
constexpr uint32_t kZ = 4;
constexpr uint32_t kBufferLimit = 16;

class AccessListTest : public testing::Test {
protected:
    static void Add(CList& list, std::initializer_list<SAccess> accesses) {
        for (const SAccess& access : accesses)
            ASSERT_EQ(list.AddAccess(access), kSuccess);
    }
    static std::vector<float> GetWeights(const CList& list, uint32_t count) {
        std::vector<float> weights;
        for (uint32_t position = 0; position < count; ++position)
            weights.push_back(list.GetRecord(position).weight);
        return weights;
    }

    CList list_{kBufferLimit};
    CList other_{kBufferLimit};
    const CList* others_[1] = {&other_};
};

TEST_F(AccessListTest, JoinsReadsThatShareAComponent) {
    constexpr auto kReciprocal = EShaderOpcode::Reciprocal;
    // Reads of one element stay apart as long as their masks share no component.
    Add(list_, {{0, 5, kX, 3, 1, kReciprocal}, {0, 5, kY | kZ, 9, 2, kReciprocal}});
    EXPECT_THAT(GetWeights(list_, 2), ElementsAre(1, 2));
    // The mask touches both records, so they become one: 1 + 2 + 4 = 7 in the second, and 0 in the
    // first.
    Add(list_, {{0, 5, kX | kY, 6, 4, kReciprocal}});
    EXPECT_THAT(GetWeights(list_, 2), ElementsAre(0, 7));
    EXPECT_EQ(list_.GetRecord(1).componentMask, kX | kY | kZ);
    EXPECT_EQ(list_.GetRecord(1).orderKey, 9u);
    EXPECT_EQ(list_.GetRecord(1).operation, kReciprocal);

    // Each component leads to the one record now, and another use changes what it is.
    Add(list_, {{0, 5, kX, 0, 1}});
    EXPECT_THAT(GetWeights(list_, 2), ElementsAre(0, 8));
    EXPECT_EQ(list_.GetRecord(1).operation, EShaderOpcode::None);
    EXPECT_EQ(list_.CountComponents(), 3u);
    EXPECT_EQ(list_.GetCoveredMask(0, 5), kX | kY | kZ);
    EXPECT_EQ(list_.GetCoveredMask(1, 5), 0u);

    // The read of z joins the record of element 5, 8 + 2 = 10, and the other buffer gets a new
    // record at the end.
    Add(other_, {{0, 5, kZ, 0, 2}, {2, 1, kX, 0, 1}});
    ASSERT_EQ(list_.Merge(other_), kSuccess);
    EXPECT_THAT(GetWeights(list_, 3), ElementsAre(0, 10, 1));
}

TEST_F(AccessListTest, NormalisesToTheWeightOfAComponent) {
    // The divisor is not simply the number of components: 7 over two gives 3.5 and 8 over four
    // gives 2, but 7 over three also gives 2.
    Add(list_, {{0, 0, 0x7, 0, 7}, {0, 1, 0x3, 0, 7}, {0, 2, 0xF, 0, 8}});
    list_.NormalizeWeights();
    EXPECT_THAT(GetWeights(list_, 3), ElementsAre(2, 3.5f, 2));
}

TEST_F(AccessListTest, WhatAnOuterRegionReadsCostsNothingInside) {
    Add(list_, {{0, 0, 0x7, 0, 2}, {0, 1, kX, 0, 2}});
    Add(other_, {{0, 0, kX, 0, 1}, {0, 1, kX, 0, 1}});
    // Of the first record y and z are left, so its weight 2 counts twice and becomes 4. The second
    // is covered completely and gets a tiny weight, which still differs from the 0 of a joined
    // record.
    list_.ReduceCovered(others_);
    EXPECT_THAT(GetWeights(list_, 2), ElementsAre(4, FloatEq(1e-6f)));
    EXPECT_EQ(list_.GetComponentCount(), 2u);
    EXPECT_EQ(list_.GetReadCount(), 2u);
}

TEST_F(AccessListTest, ReadsShareTheLoadOfTheirBlock) {
    Add(list_, {
                   {0, 0, kX, 0, 1}, // three reads of two elements in one load
                   {0, 1, kX, 0, 1},
                   {0, 1, kY, 0, 1},
                   {0, 8, kX, 0, 1}, // two loads
                   {0, 12, kX, 0, 1},
                   {1, 0, kX, 0, 1},  // covered
                   {1, 12, kX, 0, 1}, // the second load alone; the first is covered
                   {kBufferLimit, 0, kX, 0, 1},
               });
    Add(other_, {{1, 0, kX, 0, 1}, {1, 8, kX, 0, 1}});
    list_.ScoreBlocks(others_);
    // A load costs 1, shared first by its elements and then by the reads of each: 1/2 for element
    // 0, and 1/4 for each of the two reads of element 1. Elements 8 and 12 each pay for a load
    // alone. The read whose buffer number is the limit keeps its weight.
    EXPECT_THAT(GetWeights(list_, 8), ElementsAre(0.5f, 0.25f, 0.25f, 1, 1, FloatEq(1e-6f), 1, 1));
    EXPECT_EQ(list_.GetBlockCount(), 3u);
    EXPECT_EQ(list_.GetReadCount(), 5u);
}

TEST_F(AccessListTest, WeightsStayFiniteWhenTheFirstLoadIsCovered) {
    // With element 0 covered, its load has no paying read left to share the cost. Element 4 still
    // pays for its own load in full.
    Add(list_, {{0, 0, kX, 0, 1}, {0, 4, kX, 0, 1}});
    Add(other_, {{0, 0, kX, 0, 1}});
    list_.ScoreBlocks(others_);
    EXPECT_THAT(GetWeights(list_, 2), ElementsAre(FloatEq(1e-6f), 1));
}

TEST_F(AccessListTest, SelectsTheHeaviestThatFit) {
    // Three components, then one that fills the gap they leave, then one more.
    Add(list_, {{0, 0, kX, 0, 2}, {0, 1, 0x7, 0, 9}, {0, 2, kX, 0, 2}, {0, 3, kX, 0, 1}});
    // The weights are 2, 9, 2 and 1; equal ones keep the order in which they were added. With 4
    // components allowed, records 1 and 0 use up 3 + 1. The threshold 1.5 leaves out the last
    // record. A budget of one register is expected to give record 1 alone.
    const struct {
        float threshold;
        uint32_t componentBudget;
        uint32_t registerBudget;
        std::vector<uint32_t> selection;
    } cases[] = {
        {0, 100, 2, {1, 0, 2, 3}},
        {0, 100, 1, {1}},
        {0, 4, 2, {1, 0}},
        {1.5f, 100, 2, {1, 0, 2}},
        {0, 0, 0, {}},
    };
    for (const auto& row : cases) {
        // The same list serves all rows, so each call must replace the selection of the one
        // before.
        ASSERT_EQ(
            list_.SelectByWeight(row.threshold, row.componentBudget, row.registerBudget), kSuccess);
        EXPECT_THAT(list_.GetSelection(), testing::ElementsAreArray(row.selection));
    }
}

TEST_F(AccessListTest, OrdersTheSelection) {
    Add(list_, {{1, 0, kX, 5, 1}, {0, 7, kX, 9, 1}, {0, 2, kX, 7, 1}, {kBufferLimit, 0, kX, 8, 1}});
    // This needs no earlier selection: it makes one of the records whose buffer is below the
    // limit, by buffer and then element. Sorting by key then puts the largest first: 9, 7, 5.
    ASSERT_EQ(list_.OrderByAddress(), kSuccess);
    EXPECT_THAT(list_.GetSelection(), ElementsAre(2, 1, 0));
    list_.SortSelectionByKey();
    EXPECT_THAT(list_.GetSelection(), ElementsAre(1, 2, 0));
}

TEST_F(AccessListTest, EveryFailedAllocationIsReported) {
    const uint32_t failures = WithEachAllocationFailing([] {
        CList* list = nullptr;
        uint32_t result = CList::Create(kBufferLimit, list);
        // Forty different elements give forty records, so that the list has to grow while
        // allocations fail.
        for (uint32_t element = 0; Succeeded(result) && element < 40; ++element)
            result = list->AddAccess({0, element, kX, 0, 1});
        if (Succeeded(result))
            result = list->SelectByWeight(0, 100, 100);
        if (Succeeded(result))
            EXPECT_EQ(list->GetSelection().size(), 40u);
        else
            EXPECT_EQ(result, kOutOfMemory);
        SafeRelease(list);
    });
    EXPECT_GT(failures, 40u);
}

} // namespace
