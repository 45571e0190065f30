/*
 * Sends requests of the instrumentation to the simulated driver and checks both directions: the
 * words of the record that arrive there, and the values that the caller takes from the answer. The
 * Take and Give functions bring calls with differing results to one signature, so that a table can
 * run them, with an empty list for a failure. The fixture copies each record before it writes the
 * answer, which is why request and answer can be compared apart.
 */
#include "services/instrumentation_escapes.h"

#include <gmock/gmock.h>

#include "services/instrumentation_driver.h"

namespace {

using InstrumentationEscapesTest = InstrumentationTest;
using Numbers = std::vector<uint64_t>; // what a caller took from an answer; none after a failure

// All four halves differ, so a swap of words shows: the low one, 0x22222222, has to stand at the
// lower offset.
constexpr uint64_t kFirst = 0x1111111122222222;
constexpr uint64_t kSecond = 0x3333333344444444;

Numbers TakeCollectionState() {
    SCollectionState state;
    if (!ReadCollectionState(77, state))
        return {};
    // The first and last characters mark the bounds of the folder: it starts at offset 4120, so
    // character 1023 lies at 4120 + 2046 = 6166, the upper half of word 6164.
    return {
        state.folder[0], state.folder[1023], state.isActive, state.isAllowed, state.isReferenced};
}

Numbers TakeMemoryUsed() {
    uint32_t used;
    return ReadMemoryUsed(used) ? Numbers{used} : Numbers{};
}

Numbers TakeFrequencyFields() {
    uint32_t first;
    uint64_t second;
    return FillCounterSetFrequencyFields(kFirst, kSecond, first, second) ? Numbers{first, second}
                                                                         : Numbers{};
}

Numbers TakeConfiguration() {
    SCounterConfiguration configuration;
    uint32_t sampling;
    uint32_t shift;
    if (!ReadCounterConfiguration(2, configuration, sampling, shift))
        return {};
    // The answer in the table doesn't give the set; the 2 expected for it is the one that was
    // asked for.
    return {configuration.metricsSet, configuration.pairCount, configuration.streamProgram[284],
        sampling, shift};
}

Numbers GiveConfiguration() {
    SCounterConfiguration configuration{};
    configuration.metricsSet = 5;
    configuration.streamProgram[284] = 6;
    return SendCounterConfiguration(configuration) ? Numbers{1} : Numbers{};
}

Numbers TakeArchitecture() {
    uint32_t architecture;
    uint32_t variant;
    // The braces let this compile only where a pointer has 64 bits, as kFirst wouldn't fit
    // otherwise.
    const auto device = reinterpret_cast<HANDLE>(uintptr_t{kFirst});
    return ReadCounterArchitecture(device, architecture, variant) ? Numbers{architecture, variant}
                                                                  : Numbers{};
}

Numbers TakeStatus() {
    std::array<uint32_t, 3> answer;
    return ReadCounterStatus(8, answer) ? Numbers(answer.begin(), answer.end()) : Numbers{};
}

Numbers TakeSampling() {
    SCounterSampling sampling;
    return ReadCounterSampling(sampling) ? Numbers{sampling.first, sampling.second, sampling.third}
                                         : Numbers{};
}

Numbers TakeMode() {
    uint32_t mode;
    return ReadInstrumentationMode(mode) ? Numbers{mode} : Numbers{};
}

Numbers TakeLimits() {
    SExecutionLimits limits;
    if (!ReadExecutionLimits(false, true, limits))
        return {};
    // Pairs take 8 bytes each from offset 140, so the value of pair 63 is at 140 + 63 * 8 + 4 =
    // 648.
    return {limits.state[27], limits.pairCount, limits.pairs[63].value};
}

Numbers TakeCommand14() {
    SMetricsCommand14Answer answer;
    if (!SendMetricsCommand14(kFirst, answer))
        return {};
    return {std::begin(answer.words), std::end(answer.words)};
}

TEST_F(InstrumentationEscapesTest, EachRequestHasItsRecordAndTakesItsAnswer) {
    struct {
        uint32_t command;
        uint32_t subcommand;
        uint32_t size;
        Numbers (*ask)();
        Words asked; // those that aren't 0, behind the subcommand
        Words answered;
        Numbers taken;
    } const cases[] = {
        {kFamily, 1, 6224, TakeCollectionState, {{24, 77}},
            {{4120, 'C'}, {6164, 'z' << 16}, {6168, 1}, {6172, 2}, {6176, 3}}, {'C', 'z', 1, 2, 3}},
        {kFamily, 2, 88, TakeMemoryUsed, {}, {{28, 5}}, {5}},
        {kFamily, 3, 80, TakeFrequencyFields,
            {{24, 0x22222222}, {28, 0x11111111}, {32, 0x44444444}, {36, 0x33333333}},
            {{24, 5}, {28, ~0u}}, {5, ~0u}},
        {kFamily, 4, 2248, TakeConfiguration, {{24, 2}}, {{32, 9}, {2196, 6}, {2200, 7}, {2204, 8}},
            {2, 9, 6, 7, 8}},
        {kFamily, 5, 2240, GiveConfiguration, {{24, 5}, {2196, 6}}, {}, {1}},
        {kFamily, 6, 72, TakeArchitecture, {{32, 0x22222222}, {36, 0x11111111}}, {{24, 4}, {28, 1}},
            {4, 1}},
        {kFamily, 7, 80, TakeStatus, {{24, 8}}, {{28, 3}, {32, 2}, {36, 1}}, {1, 2, 3}},
        {kFamily, 9, 80, TakeSampling, {}, {{20, 1}, {24, 3}, {28, 5}}, {1, 24, 5}},
        {kFamily, 10, 192, TakeMode, {}, {{20, 32}}, {32}},
        {kFamily, 11, 696, TakeLimits, {{28, 1}}, {{132, 4}, {136, 64}, {648, 5}}, {4, 64, 5}},
        {14, 0, 72, TakeCommand14, {{32, 0x22222222}, {36, 0x11111111}},
            {{20, 1}, {24, 2}, {28, 3}}, {1, 2, 3}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        answers.clear();
        // Without an entry in answers the driver sets word 16 of the record to 1, which the caller
        // has to take as a refusal.
        EXPECT_EQ(c.ask(), Numbers{}); // refused
        // A command without a subcommand is looked up by its own number. An empty entry, as for
        // GiveConfiguration, still means that the driver accepts.
        answers[c.subcommand ? c.subcommand : c.command] = c.answered;
        EXPECT_EQ(c.ask(), c.taken);

        // Word 0 counts the bytes behind a header of 16, so it is 72 for the record of 88.
        Words expected{{0, c.size - 16}, {8, 12}, {16, c.command}};
        if (c.subcommand)
            expected[20] = c.subcommand;
        expected.insert(c.asked.begin(), c.asked.end());
        EXPECT_EQ(records.back().GetSize(), c.size);
        EXPECT_EQ(records.back().GetWords(), expected);
    }
}

TEST_F(InstrumentationEscapesTest, NumbersOfTheDriverAreKeptInBounds) {
    // One pair more than the limit refuses the whole answer, while the 64 in the table above are
    // taken.
    answers[11] = {{136, SExecutionLimits::kMaxPairs + 1}};
    SExecutionLimits limits;
    EXPECT_FALSE(ReadExecutionLimits(true, true, limits));

    SCounterSampling sampling;
    // The answered number is multiplied by 8, as 3 becomes 24 in the table. But 0 gives 8 rather
    // than 0, and ~0u gives the last multiple of 8 that 32 bits hold.
    answers[9] = {{24, 0}};
    EXPECT_TRUE(ReadCounterSampling(sampling));
    EXPECT_EQ(sampling.second, 8u);
    answers[9] = {{24, ~0u}};
    EXPECT_TRUE(ReadCounterSampling(sampling));
    EXPECT_EQ(sampling.second, 0xFFFFFFF8);
}

} // namespace
