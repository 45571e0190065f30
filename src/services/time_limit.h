// How long to wait for something that may never come.
#pragma once

#include <cstdint>

#include "services/performance_counter.h"

// The system resets a GPU that has not answered for two seconds. After this time it is lost.
inline constexpr uint32_t kLongestGpuWaitMilliseconds = 5000;

// Begins when it is made, and goes by the clock: Sleep(1) may last 16 milliseconds, so whoever
// counts his sleeps waits as much longer.
class CTimeLimit {
public:
    explicit CTimeLimit(uint32_t milliseconds)
        : ticks_(GetPerformanceFrequency() * milliseconds / 1000) {}

    bool IsOver() const { return ReadPerformanceCounter() - start_ >= ticks_; }

private:
    uint64_t ticks_;
    uint64_t start_ = ReadPerformanceCounter();
};
