/*
 * Drives the recording functions, mostly with a stopped clock, and reads the outcome straight from
 * the mapped statistics file. A slot changes only while its enabled word is 1, and timers and set
 * values keep a count in the slot after their own. Events go into a ring whose indices are shared
 * with the tool. State and target process in the configuration decide whether the driver collects
 * at all.
 */
#include "services/metrics/metrics_recording.h"

#include <atomic>
#include <thread>

#include "services/metrics/performance_tool.h"

namespace {

constexpr EMetricsTimer kTimer = EMetricsTimer::CompileVertexShader;

class MetricsRecordingTest : public PerformanceToolTest {
protected:
    MetricsRecordingTest() {
        sim::StopClock(1000);
        DiscoverCollection();
    }

    uint64_t Value(uint32_t slot) { return statistics->values[slot]; }
};

TEST_F(MetricsRecordingTest, ATimerThatIsStartedTwiceCountsItsTimeOnce) {
    MetricsStartTimer(kTimer);
    sim::StopClock(1010);
    MetricsStartTimer(kTimer);
    sim::StopClock(1030);
    MetricsStopTimer(kTimer);
    EXPECT_EQ(Value(2), 0u);
    sim::StopClock(1060);
    MetricsStopTimer(kTimer);
    // From the first start at 1000 to the last stop at 1060; the stop at 1030 only closes the
    // inner start.
    EXPECT_EQ(Value(2), 60u);
    EXPECT_EQ(Value(3), 2u);

    MetricsStopTimer(kTimer); // which never began
    MetricsStartTimer(kTimer);
    sim::StopClock(1065);
    MetricsStopTimer(kTimer);
    EXPECT_EQ(Value(2), 65u);
    // Stops are counted, not starts: there were three starts, and the stop without one counts too,
    // though it adds no time.
    EXPECT_EQ(Value(3), 4u);
}

TEST_F(MetricsRecordingTest, AFrameIsCountedTimedAndReported) {
    answers[2] = {{28, 4096}};
    for (const int64_t time : {2000, 2500, 2700}) {
        sim::StopClock(time);
        MetricsEndOfFrame();
    }
    EXPECT_EQ(Value(0), 3u);
    EXPECT_EQ(Value(1), 3u);
    EXPECT_EQ(Value(18), 200u); // the last frame alone
    EXPECT_EQ(Value(19), 3u);
    for (const uint32_t slot : {20, 22}) {
        EXPECT_EQ(Value(slot), 4096u);
        EXPECT_EQ(Value(slot + 1), 3u);
    }
    EXPECT_EQ(statistics->writeIndex, 3u);
    // The index moves on before the entry is written, so writeIndex names the newest event and the
    // first one went to entry 1.
    EXPECT_EQ(statistics->events[3].event, EMetricsEvent::EndOfFrame);
    EXPECT_EQ(statistics->events[3].time, 2700u);
    EXPECT_EQ(statistics->events[3].value, 3u);
}

TEST_F(MetricsRecordingTest, OnlySlotsThatAreOnChange) {
    // Being nonzero is not enough to turn a slot on.
    for (uint32_t& enabled : configuration->enabled)
        enabled = 2;
    MetricsIncrementCounter(kFrameCountSlot);
    MetricsSetValue(EMetricsValue::SoftwareVertexProcessing, 1);
    MetricsStartTimer(kTimer);
    for (const uint64_t value : statistics->values)
        EXPECT_EQ(value, 0u);

    configuration->enabled[0] = 1;
    // This word also covers the count in slot 25.
    configuration->enabled[24] = 1;
    MetricsIncrementCounter(kFrameCountSlot);
    MetricsIncrementCounter(kMetricsSlotCount); // where the target process stands
    MetricsSetValue(EMetricsValue::SoftwareVertexProcessing, 1);
    EXPECT_EQ(Value(0), 1u);
    EXPECT_EQ(Value(24), 1u);
    EXPECT_EQ(Value(25), 1u);
    EXPECT_EQ(configuration->targetProcess, kProcess);
}

TEST_F(MetricsRecordingTest, AFullRingDropsEvents) {
    statistics->readIndex = 5;
    statistics->writeIndex = 3;
    // The first event takes entry 4. The next would bring writeIndex up to readIndex, which would
    // look like an empty ring, so it and the third are dropped.
    for (uint64_t i = 0; i < 3; ++i)
        MetricsRecordEvent(EMetricsEvent::EndOfFrame, i);
    EXPECT_EQ(statistics->writeIndex, 4u);
    EXPECT_EQ(statistics->droppedEvents, 2u);

    statistics->writeIndex = 63;
    MetricsRecordEvent(EMetricsEvent::EndOfFrame, 7);
    EXPECT_EQ(statistics->writeIndex, 0u);
    EXPECT_EQ(statistics->events[0].value, 7u);
    statistics->writeIndex = 200; // no entry of the ring
    MetricsRecordEvent(EMetricsEvent::EndOfFrame, 8);
    EXPECT_LT(statistics->writeIndex, SMetricsStatisticsFile::kEventCapacity);
}

TEST_F(MetricsRecordingTest, TheToolDecidesForWhomAndHowLong) {
    EXPECT_TRUE(IsCollecting());
    configuration->state = ECollectionState::Changing;
    EXPECT_FALSE(IsCollecting());
    configuration->state = ECollectionState::Collecting;
    configuration->targetProcess = kProcess + 1;
    EXPECT_FALSE(IsCollecting());
    configuration->targetProcess = kProcess;
    EXPECT_TRUE(IsCollecting());

    // Closing leaves the file in place; it is the driver, asked again after Stopping, that deletes
    // it.
    statistics.Close();
    EXPECT_TRUE(statistics.Exists());
    configuration->state = ECollectionState::Stopping;
    EXPECT_FALSE(IsCollecting());
    EXPECT_FALSE(statistics.Exists());

    configuration->state = ECollectionState::Collecting;
    MetricsIncrementCounter(kFrameCountSlot); // nowhere to count
    EXPECT_FALSE(IsCollecting());
}

TEST_F(MetricsRecordingTest, ThreadsRecordWhileTheToolComesAndGoes) {
    std::atomic<bool> done = false;
    std::thread compiler([&] {
        while (!done) {
            MetricsStartTimer(kTimer);
            MetricsStopTimer(kTimer);
        }
    });
    for (int round = 0; round < 200; ++round) {
        MetricsEndOfFrame();
        // The frame after Stopping gives the driver a chance to let go of the old file. The new
        // one is complete before Collecting is written, so that the driver is not sent to a
        // half-made file. WriteShared is needed because the other thread may read the state
        // meanwhile.
        WriteShared(configuration->state, ECollectionState::Stopping);
        MetricsEndOfFrame();
        CToolFile<SMetricsStatisticsFile> next(kStatisticsName);
        WriteShared(configuration->state, ECollectionState::Collecting);
    }
    done = true;
    compiler.join();
}

} // namespace
