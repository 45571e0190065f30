// What the driver records for a performance tool: counters, times, values and events. Each function
// returns at once unless the tool collects for this process, and none can fail its caller.
#pragma once

#include "services/metrics/metrics_files.h"

bool IsCollecting(); // No caller reaches this.

// Adds one to a slot's value.
void MetricsIncrementCounter(uint32_t slot); // No caller reaches this.

// A timer that is started again while it runs counts its time once.
void MetricsStartTimer(EMetricsTimer timer);
void MetricsStopTimer(EMetricsTimer timer);

void MetricsSetValue(EMetricsValue value, uint64_t number); // No caller reaches this.

// An event that finds the ring full is dropped, and counted as such.
void MetricsRecordEvent(EMetricsEvent event, uint64_t value); // No caller reaches this.

// Counts a frame and begins to time the next one. Whatever presents a frame calls it.
void MetricsEndOfFrame();
