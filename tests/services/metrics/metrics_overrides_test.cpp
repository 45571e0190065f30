/*
 * Plays a tool that writes override words into the shared configuration, and checks what the
 * driver makes of them. One test asks IsOverrideActive after each change of request, permission,
 * target process or state; the others have BuildOverrideRegisterLists turn the words into flags
 * and register pairs. Both need a discovered collection, so the fixture's constructor sees to that
 * first.
 */
#include "services/metrics/metrics_overrides.h"

#include <gmock/gmock.h>

#include "services/metrics/performance_tool.h"

namespace {

class MetricsOverridesTest : public PerformanceToolTest {
protected:
    MetricsOverridesTest() { DiscoverCollection(); }

    using Pairs = std::vector<SRegisterPair>;

    // Copies the first count pairs, so that lists can be compared as vectors; a count of 0 gives
    // an empty one.
    static Pairs GetPairs(const SRegisterList& list) {
        EXPECT_EQ(list.marker, 255u);
        return {list.pairs, list.pairs + list.count};
    }
};

TEST_F(MetricsOverridesTest, ARequestTakesEffectInTheTargetProcess) {
    uint32_t& request = configuration->overrideRequests[3];
    const auto isActive = [&] { return IsOverrideActive(EMetricsOverride::NullQuery, kProcess); };
    EXPECT_FALSE(isActive());

    request = kOverrideOn | kOverrideChanged;
    EXPECT_TRUE(isActive());
    EXPECT_EQ(request, kOverrideOn); // the change was seen
    EXPECT_TRUE(isActive());
    EXPECT_FALSE(IsOverrideActive(EMetricsOverride::NullQuery, kProcess + 1));

    SetInstrAllowed(false);
    EXPECT_FALSE(isActive());
    SetInstrAllowed(true);
    configuration->targetProcess = kProcess + 1;
    EXPECT_FALSE(isActive());
    configuration->targetProcess = kProcess;
    EXPECT_TRUE(isActive());
    configuration->state = ECollectionState::Stopping;
    statistics.Close();
    EXPECT_FALSE(isActive());
}

TEST_F(MetricsOverridesTest, EachOverrideHasItsRegisters) {
    // The word at 28 comes back as limits[1], those at 140 and 144 as the pair that overrides 7
    // and 8 set.
    answers[11] = {{28, 7}, {136, 1}, {140, 0x7000}, {144, 5}};
    // Both have 0x10 in the upper half; the lower half alone tells set from clear.
    const SRegisterPair kCull{0x20C0, 0x100010};
    const SRegisterPair kUncull{0x20C0, 0x100000};
    struct {
        uint32_t override;
        uint32_t architecture;
        uint32_t flags;
        Pairs set;
        Pairs clear;
    } const cases[] = {
        {0, 3, 0x1, {{0x20C0, 0x1C001C}}, {{0x20C0, 0x1C0000}}},
        {1, 3, 0, {}, {}},
        {2, 3, 0, {}, {}},
        {3, 3, 0x8, {}, {}},
        {4, 3, 0x10, {kCull, {0x6500, 0x40000000}}, {kUncull, {0x6500, 0}}},
        {5, 3, 0x20, {kCull, {0x6B00, 0x40000000}}, {kUncull, {0x6B00, 0}}},
        {6, 3, 0x40, {kCull, {0x6C00, 0x2000000}}, {kUncull, {0x6C00, 0}}},
        {6, 5, 0x40, {kCull, {0x7400, 0x2000000}}, {kUncull, {0x7400, 0}}},
        {6, 0, 0, {}, {}}, // unknown
        {7, 3, 0x100, {{0x7000, 5}}, {}},
        {8, 3, 0x80, {{0x7000, 5}}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.override);
        MetricsInitialize();
        // Otherwise the row without an architecture would still find the 5 of the row before it.
        answers.erase(6);
        if (c.architecture)
            answers[6] = {{24, c.architecture}};
        DiscoverCollection();
        // The file outlives the round, and a word left on would add its flag to the next case.
        std::ranges::fill(configuration->targetOverrides, 0);
        configuration->targetOverrides[c.override] = kOverrideOn | kOverrideChanged;
        SOverrideRegisters registers;
        BuildOverrideRegisterLists(registers);
        EXPECT_EQ(registers.flags, c.flags);
        EXPECT_EQ(GetPairs(registers.set), c.set);
        EXPECT_EQ(GetPairs(registers.clear), c.clear);
        EXPECT_EQ(registers.limits[1], c.override >= 7 ? 7u : 0u);
    }
}

TEST_F(MetricsOverridesTest, OverridesAddUpAndEndWithTheCollection) {
    answers[6] = {{24, 4}};
    for (uint32_t& word : configuration->targetOverrides)
        word = kOverrideOn;
    SOverrideRegisters registers;
    BuildOverrideRegisterLists(registers); // without an answer about the limits
    // 0x1 + 0x8 + 0x70 + 0x180: overrides 7 and 8 raise their flags even without pairs. The 7
    // pairs are one from override 0 and two each from 4, 5 and 6, so 0x20C0 is repeated, not
    // merged.
    EXPECT_EQ(registers.flags, 0x1F9u);
    EXPECT_EQ(registers.set.count, 7u);
    EXPECT_EQ(records.back().GetWord(24), 1u);
    EXPECT_EQ(records.back().GetWord(28), 1u);

    configuration->targetOverrides[0] = kOverrideOn | 0x2;
    BuildOverrideRegisterLists(registers);
    EXPECT_EQ(registers.flags, 0x1F8u);

    configuration->state = ECollectionState::Changing;
    // The structure is used again, so a build has to empty what the last one left.
    BuildOverrideRegisterLists(registers);
    EXPECT_EQ(registers.flags, 0u);
    EXPECT_TRUE(GetPairs(registers.set).empty());
}

} // namespace
