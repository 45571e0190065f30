/*
 * Writes counters, times, values and events into the statistics file of the collection that
 * targets this process. The public functions pass a small action to WhileCollecting, which takes
 * the metrics mutex, looks for the mapped files and hands the action a CRecorder; without a
 * collection the action doesn't run. The recorder checks the slot's enable word in the
 * configuration before it changes a counter, a time or a value, whereas events are recorded
 * without such a check. State that must last between calls, such as running timers and the ring's
 * indices, lives in the statistics file itself.
 */
#include "services/metrics/metrics_recording.h"

#include "services/instrumentation_escapes.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_state.h"
#include "services/performance_counter.h"

namespace {

// Records into the files of one collection; the mutex is held while it lives.
class CRecorder {
public:
    CRecorder(const SMetricsConfigurationFile& configuration, SMetricsStatisticsFile& statistics)
        : configuration_(configuration), statistics_(statistics) {}

    uint64_t GetValue(uint32_t slot) const { return ReadShared(statistics_.values[slot]); }

    void Increment(uint32_t slot) {
        if (IsEnabled(slot))
            Add(slot, 1);
    }

    // Starts nest: with starts at 100 and 150 and stops at 180 and 200, depth goes 1, 2, 1, 0 and
    // the time is 200 - 100 = 100. The enable word is tested first, so a start that isn't
    // collected leaves depth alone.
    void StartTimer(EMetricsTimer timer) {
        SMetricsTimer& running = GetTimer(timer);
        if (IsEnabled(TimeSlot(timer)) && ++running.depth == 1)
            running.startTime = ReadPerformanceCounter();
    }

    // Starts the timer anew, however often it was started before.
    void RestartTimer(EMetricsTimer timer) {
        GetTimer(timer).depth = 0;
        StartTimer(timer);
    }

    void StopTimer(EMetricsTimer timer) {
        const uint32_t slot = TimeSlot(timer);
        SMetricsTimer& running = GetTimer(timer);
        if (IsEnabled(slot) && running.depth > 0 && --running.depth == 0) {
            const uint64_t elapsed = ReadPerformanceCounter() - running.startTime;
            // The frame's slot holds the duration of the last frame, while the other timers add up
            // their times.
            if (timer == EMetricsTimer::Frame)
                WriteShared(statistics_.values[slot], elapsed);
            else
                Add(slot, elapsed);
        }
        // Counts calls of this function, including those that only end an inner start or find no
        // timer running.
        Add(slot + 1, 1);
    }

    void SetValue(EMetricsValue value, uint64_t number) {
        const uint32_t slot = ValueSlot(value);
        if (!IsEnabled(slot))
            return;
        WriteShared(statistics_.values[slot], number);
        Add(slot + 1, 1);
    }

    void RecordEvent(EMetricsEvent event, uint64_t value) {
        // writeIndex names the entry written last, so the first event of a new file goes to entry
        // 1. With readIndex 0 and writeIndex 63, next is 0 and the ring is full, with 63 events
        // waiting.
        const auto next = static_cast<uint8_t>(
            (statistics_.writeIndex + 1) % SMetricsStatisticsFile::kEventCapacity);
        if (next == ReadShared(statistics_.readIndex)) {
            ++statistics_.droppedEvents;
            return;
        }
        statistics_.events[next] = {event, ReadPerformanceCounter(), value, 0};
        WriteShared(statistics_.writeIndex, next); // the tool reads the entry from here on
    }

private:
    bool IsEnabled(uint32_t slot) const { return ReadShared(configuration_.enabled[slot]) == 1; }

    void Add(uint32_t slot, uint64_t number) {
        WriteShared(statistics_.values[slot], GetValue(slot) + number);
    }

    SMetricsTimer& GetTimer(EMetricsTimer timer) {
        return statistics_.timers[static_cast<uint32_t>(timer)];
    }

    const SMetricsConfigurationFile& configuration_;
    SMetricsStatisticsFile& statistics_;
};

template <class Record>
void WhileCollecting(Record record) {
    // Tested before the lock, so that callers don't contend for the mutex when the hook isn't
    // active.
    if (!IsHookActive())
        return;
    std::lock_guard lock(metricsMutex);
    // The lookup may map or delete the statistics file, and the recorder holds references into the
    // views, so both need the mutex until the action has ended.
    if (SMetricsStatisticsFile* statistics = metricsState.FindStatistics())
        record(CRecorder(*metricsState.GetConfiguration(), *statistics));
}

} // namespace

bool IsCollecting() {
    bool isCollecting = false;
    WhileCollecting([&](CRecorder) { isCollecting = true; });
    return isCollecting;
}

void MetricsIncrementCounter(uint32_t slot) {
    // The slot is a plain number that indexes two arrays in shared files, so one of 26 or more is
    // ignored.
    if (slot < kMetricsSlotCount)
        WhileCollecting([=](CRecorder recorder) { recorder.Increment(slot); });
}

void MetricsStartTimer(EMetricsTimer timer) {
    WhileCollecting([=](CRecorder recorder) { recorder.StartTimer(timer); });
}

void MetricsStopTimer(EMetricsTimer timer) {
    WhileCollecting([=](CRecorder recorder) { recorder.StopTimer(timer); });
}

void MetricsSetValue(EMetricsValue value, uint64_t number) {
    WhileCollecting([=](CRecorder recorder) { recorder.SetValue(value, number); });
}

void MetricsRecordEvent(EMetricsEvent event, uint64_t value) {
    WhileCollecting([=](CRecorder recorder) { recorder.RecordEvent(event, value); });
}

void MetricsEndOfFrame() {
    WhileCollecting([](CRecorder recorder) {
        // Stop comes before restart, or the elapsed time would be lost. In the first frame no
        // timer runs yet, so no duration is written.
        recorder.StopTimer(EMetricsTimer::Frame);
        recorder.RestartTimer(EMetricsTimer::Frame);
        recorder.Increment(kFrameCountSlot);
        recorder.Increment(kFrameRateSlot);
        // Comes after the increment, so the event carries the number that includes this frame.
        recorder.RecordEvent(EMetricsEvent::EndOfFrame, recorder.GetValue(kFrameCountSlot));
        uint32_t memoryUsed;
        if (ReadMemoryUsed(memoryUsed)) {
            recorder.SetValue(EMetricsValue::VideoMemoryUsed, memoryUsed);
            recorder.SetValue(EMetricsValue::TextureMemoryUsed, memoryUsed);
        }
    });
}
