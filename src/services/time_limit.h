// How long to wait for something that may never come.
#pragma once

#include <cstdint>

#include "services/performance_counter.h"

// How long to wait for the GPU before it counts as lost. The system resets a GPU that has not
// answered for two seconds.
inline constexpr uint32_t kLongestGpuWaitMilliseconds = 5000;

// The time begins when the object is made, and is taken from the clock: Sleep(1) may last 16
// milliseconds, so counting sleeps would make the wait many times longer.
class CTimeLimit {
public:
    explicit CTimeLimit(uint32_t milliseconds)
        : ticks_(GetPerformanceFrequency() * milliseconds / 1000) {}

    bool IsOver() const { return ReadPerformanceCounter() - start_ >= ticks_; }

private:
    uint64_t ticks_;
    uint64_t start_ = ReadPerformanceCounter();
};
