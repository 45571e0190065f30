/*
 * Gives access under the metrics lock to the counter architecture and the sampling state, and
 * passes on what a fetched set says about sampling.
 */
#include "services/metrics/counter_setup.h"

uint32_t GetCounterArchitecture(HANDLE device) {
    std::lock_guard lock(metricsMutex);
    metricsState.LearnArchitecture(device);
    return metricsState.counterArchitecture;
}

SSampling GetSamplingState() {
    std::lock_guard lock(metricsMutex);
    return {metricsState.samplingState, metricsState.counterShift};
}

void SetSamplingState(const SSampling& sampling) {
    std::lock_guard lock(metricsMutex);
    metricsState.samplingState = sampling.state;
    metricsState.counterShift = sampling.shift;
}

bool FillCounterConfiguration(
    uint32_t metricsSet, SCounterConfiguration& configuration, bool& needsStream) {
    uint32_t state;
    uint32_t shift;
    if (!ReadCounterConfiguration(metricsSet, configuration, state, shift))
        return false;
    // State and shift are replaced under one lock, so GetSamplingState can't return one old and
    // one new.
    SetSamplingState({static_cast<ESamplingState>(state), shift});
    needsStream = state != 0;
    return true;
}
