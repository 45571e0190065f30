// Whether a performance tool collects on this machine, and what the process has to do with it.
//
// While the hook is active, trace events flow, the hardware layer makes its instrumented classes,
// and the metrics functions record. They all do nothing otherwise.
#pragma once

#include "services/event_trace.h"

inline bool IsHookActive() {
    return !(
        eventTraceState.obstacles.load(std::memory_order_relaxed) & SEventTraceState::NoCollection);
}

// Asks the kernel-mode driver whether a tool collects, and activates the hook when it does. Each
// context of the hardware layer begins with it; the first one opens the kernel adapter.
void DiscoverCollection();

// Whether the driver or the tool has counted on the counters of this process.
bool IsReferenced();

// Whether the process may have queries that measure.
bool IsInstrumentationAllowed();
