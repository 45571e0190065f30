#include "containers/disjoint_set.h"

#include <gtest/gtest.h>

#include <memory>

#include "containers/allocator.h"
#include "simulator/system/host.h"

namespace {

using CElement = Ktl::CDisjointSet<uint32_t, Dovr3D::CAllocator>;

std::unique_ptr<CElement[]> MakeElements(uint32_t count) {
    std::unique_ptr<CElement[]> elements(new CElement[count]);
    for (uint32_t i = 0; elements && i < count; ++i)
        elements[i].SetValue(i);
    return elements;
}

TEST(DisjointSet, TheSecondGroupGivesTheValue) {
    const auto elements = MakeElements(4);
    elements[0].Union(elements[1]);
    elements[2].Union(elements[0]);
    elements[1].Union(elements[2]);
    for (uint32_t i = 0; i < 3; ++i)
        EXPECT_EQ(elements[i].GetValue(), 1u) << i;
    EXPECT_EQ(elements[3].GetValue(), 3u);
    elements[2].SetValue(9);
    EXPECT_EQ(elements[0].GetValue(), 9u);
    EXPECT_EQ(elements[0].Find(), &elements[1]);
}

TEST(DisjointSet, LongChainsLeadToOneRoot) {
    constexpr uint32_t kCount = 1000;
    const auto elements = MakeElements(kCount);
    for (uint32_t i = 1; i < kCount; ++i)
        elements[i - 1].Union(elements[i]);
    for (uint32_t i = 0; i < kCount; ++i)
        ASSERT_EQ(elements[i].GetValue(), kCount - 1) << i;
}

TEST(DisjointSet, NoElementsWithoutMemory) {
    sim::FailAllocation(1);
    EXPECT_EQ(MakeElements(4), nullptr);
    EXPECT_TRUE(sim::StopFailingAllocations());
}

} // namespace
