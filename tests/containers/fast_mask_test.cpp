#include "containers/fast_mask.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "simulator/system/host.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

template <class Mask>
void AddSome(Mask& mask) {
    for (uint32_t value : {5u, 1u, 31u, 3u, 1u})
        mask.Set(value);
    mask.SetRange(30, 5);
}

TEST(FastMask, ListsMembersInTheOrderAskedFor) {
    Ktl::CFastMask<0> added(33);
    Ktl::CFastMask<1> ascending(33);
    // The second round finds nothing left of the first.
    for (int round = 0; round < 2; ++round) {
        AddSome(added);
        AddSome(ascending);
        EXPECT_THAT(added.GetList(), ElementsAre(5, 1, 31, 3, 30, 32));
        EXPECT_THAT(ascending.GetList(), ElementsAre(1, 3, 5, 30, 31, 32));
        ascending.Set(0);
        EXPECT_THAT(ascending.GetList(), ElementsAre(0, 1, 3, 5, 30, 31, 32));
        EXPECT_EQ(ascending.GetCount(), 7u);

        added.Clear();
        ascending.Clear();
        EXPECT_FALSE(added.IsSet(5));
        EXPECT_THAT(added.GetList(), IsEmpty());
        EXPECT_THAT(ascending.GetList(), IsEmpty());
    }
}

TEST(FastMask, IgnoresWhatDoesNotFit) {
    Ktl::CFastMask<1> mask(32);
    mask.Set(32);
    mask.Set(0xFFFFFFFF);
    mask.SetRange(10, 0);
    mask.SetRange(10, 0xFFFFFFFF);
    EXPECT_FALSE(mask.IsSet(32));
    EXPECT_THAT(mask.GetList(), IsEmpty());

    sim::FailAllocation(1);
    Ktl::CFastMask<0> none(32);
    EXPECT_TRUE(sim::StopFailingAllocations());
    none.SetRange(0, 32);
    none.Clear();
    EXPECT_FALSE(none.IsSet(0));
    EXPECT_THAT(none.GetList(), IsEmpty());

    sim::FailAllocation(1);
    const std::unique_ptr<Ktl::CFastMask<0>> missing(new Ktl::CFastMask<0>(32));
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_EQ(missing, nullptr);
}

} // namespace
