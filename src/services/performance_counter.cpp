/*
 * Reads the system's clock, and keeps its frequency after the first question.
 */
#include "services/performance_counter.h"

#include <atomic>

#include "platform/timers.h"

uint64_t ReadPerformanceCounter() {
    LARGE_INTEGER count{};
    QueryPerformanceCounter(&count);
    return static_cast<uint64_t>(count.QuadPart);
}

uint64_t GetPerformanceFrequency() {
    // 0 means not asked yet. Threads that race here store the same number, since the frequency
    // stays fixed while the system runs.
    static constinit std::atomic<uint64_t> frequency = 0;
    if (const uint64_t known = frequency.load(std::memory_order_relaxed))
        return known;
    LARGE_INTEGER answered{};
    QueryPerformanceFrequency(&answered);
    frequency = static_cast<uint64_t>(answered.QuadPart);
    return frequency;
}
