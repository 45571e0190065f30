/*
 * Runs the discovery of a collection against answers of the simulated driver and checks the state
 * it leaves behind: whether the hook is active, instrumentation is allowed and the collection is
 * referenced. A test changes the answer first, then calls DiscoverCollection, and only then looks
 * at the state. The last test takes the counters' architecture, configuration and sampling from
 * the driver instead.
 */
#include "services/metrics/instrumentation_hook.h"

#include "services/metrics/counter_setup.h"
#include "services/metrics/metrics_overrides.h"
#include "services/metrics/metrics_recording.h"
#include "services/metrics/performance_tool.h"

namespace {

using InstrumentationHookTest = PerformanceToolTest;

TEST_F(InstrumentationHookTest, WithoutAToolNothingIsActive) {
    // The request alone has no effect: without a hook the override stays off.
    configuration->overrideRequests[3] = kOverrideOn;
    // An empty entry is a query that succeeds with an empty folder.
    answers[1] = {};
    DiscoverCollection();
    EXPECT_EQ(records.back().GetWord(24), kProcess);
    EXPECT_FALSE(IsHookActive());
    EXPECT_FALSE(IsCollecting());
    EXPECT_FALSE(IsOverrideActive(EMetricsOverride::NullQuery, kProcess));
    EXPECT_FALSE(IsInstrumentationAllowed());
    EXPECT_FALSE(IsReferenced());
    EXPECT_TRUE(eventTraceState.obstacles & SEventTraceState::NoCollection);

    answers.erase(1); // the driver refuses, with a folder in the record all the same
    DiscoverCollection();
    EXPECT_FALSE(IsHookActive());
}

TEST_F(InstrumentationHookTest, ACollectionIsDiscoveredOnce) {
    DiscoverCollection();
    EXPECT_TRUE(IsHookActive());
    EXPECT_TRUE(IsInstrumentationAllowed());
    EXPECT_TRUE(IsReferenced());
    EXPECT_FALSE(eventTraceState.obstacles & SEventTraceState::NoCollection);

    // Once a referenced collection is known, another discovery sends no record.
    const size_t asked = records.size();
    DiscoverCollection();
    EXPECT_EQ(records.size(), asked);
}

TEST_F(InstrumentationHookTest, ReferencesNeverFallBelowNone) {
    AnswerDiscovery(R"(C:\tool)", 1, 0);
    DiscoverCollection();
    // If the count fell below 0 here, the single reference answered later wouldn't lift it above
    // 0. An unreferenced collection is asked for again, which is how that later answer arrives.
    DiscoverCollection();
    EXPECT_FALSE(IsReferenced());
    AnswerDiscovery(R"(C:\tool)", 1, 1);
    DiscoverCollection();
    EXPECT_TRUE(IsReferenced());
}

TEST_F(InstrumentationHookTest, TheDriverAllowsItExceptForTheCompositor) {
    AnswerDiscovery(R"(C:\tool)", 0, 0);
    DiscoverCollection();
    EXPECT_FALSE(IsInstrumentationAllowed());
    AnswerDiscovery(R"(C:\tool)", 1, 0);
    DiscoverCollection();
    EXPECT_TRUE(IsInstrumentationAllowed());
    AnswerDiscovery(R"(C:\tool)", 2, 0);
    DiscoverCollection();
    EXPECT_TRUE(IsInstrumentationAllowed()); // neither yes nor no

    // This answer was enough above; now the process is the compositor, and that outweighs it.
    AnswerDiscovery(R"(C:\tool)", 1, 0);
    sim::SetExecutable(R"(C:\Windows\System32\dwm.exe)");
    sim::AddModule("dwmredir.dll", {}, true);
    sim::AddModule("dwmcore.dll", {}, true);
    DiscoverCollection();
    EXPECT_FALSE(IsInstrumentationAllowed());
}

TEST_F(InstrumentationHookTest, AFolderThatIsNoneActivatesNothing) {
    // 3 + 1021 characters take all 1024 of the field and leave no room for a terminator.
    const std::string longFolder = R"(C:\)" + std::string(1021, 'a'); // fills its field
    // With the file's name, one fills the longest path, and the other is longer.
    const std::string fits(232, 'a'), tooLong(233, 'a');
    const CToolFile<SMetricsConfigurationFile> files[] = {
        CToolFile<SMetricsConfigurationFile>(fits + R"(\GfxMetrics.cfg)"),
        CToolFile<SMetricsConfigurationFile>(tooLong + R"(\GfxMetrics.cfg)")};
    for (const std::string& folder :
        {std::string(R"(C:\other)"), longFolder, R"(C:\tool\)" + tooLong}) {
        AnswerDiscovery(folder);
        DiscoverCollection();
        EXPECT_FALSE(IsHookActive()) << folder.size();
        // Each refused folder is reported once, and taking the output empties it for the next
        // round.
        EXPECT_EQ(sim::TakeDebuggerOutput().size(), 1u);
    }
    AnswerDiscovery(R"(C:\tool\)" + fits);
    DiscoverCollection();
    EXPECT_TRUE(IsHookActive());
}

TEST_F(InstrumentationHookTest, TheCountersAreSetUpAsTheDriverSays) {
    EXPECT_EQ(GetCounterArchitecture(nullptr), kUnknownArchitecture);
    answers[6] = {{24, 4}, {28, 1}};
    EXPECT_EQ(GetCounterArchitecture(nullptr), 4u);
    // An architecture once learnt is kept, so this refusal doesn't change it.
    answers.erase(6);
    EXPECT_EQ(GetCounterArchitecture(nullptr), 4u);

    EXPECT_EQ(GetSamplingState().state, ESamplingState::Off);
    EXPECT_EQ(GetSamplingState().shift, 1u);
    SCounterConfiguration configuration;
    bool needsStream = false;
    EXPECT_FALSE(FillCounterConfiguration(2, configuration, needsStream));
    // Word 32 is the number of pairs. Words 2200 and 2204 bring the sampling from Off with shift 1
    // to Running with shift 6.
    answers[4] = {{32, 9}, {2200, 2}, {2204, 6}};
    EXPECT_TRUE(FillCounterConfiguration(2, configuration, needsStream));
    EXPECT_EQ(configuration.pairCount, 9u);
    EXPECT_TRUE(needsStream);
    EXPECT_EQ(GetSamplingState().state, ESamplingState::Running);
    EXPECT_EQ(GetSamplingState().shift, 6u);
}

} // namespace
