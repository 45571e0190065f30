// How the GPU's performance counters are set up: what the queries that measure need to know.
#pragma once

#include <cstdint>

#include "services/instrumentation_escapes.h"
#include "services/metrics/metrics_state.h"

// One of the kCounterArchitecture numbers, or kUnknownArchitecture while the kernel-mode driver has
// not told. The device is the one whose counters are meant; null for the primary display's.
uint32_t GetCounterArchitecture(HANDLE device);

struct SSampling {
    ESamplingState state;
    uint32_t shift;
};
SSampling GetSamplingState();
void SetSamplingState(const SSampling& sampling);

// Fetches one of the driver's metrics sets. needsStream tells that the counters are sampled, so
// that their reports have to be streamed. False, with nothing changed, when the kernel-mode driver
// doesn't answer.
bool FillCounterConfiguration(
    uint32_t metricsSet, SCounterConfiguration& configuration, bool& needsStream);
