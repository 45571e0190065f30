#include "platform/timers.h"

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/errors.h"
#include "simulator/system/host.h"

namespace sim {

namespace {

constexpr int64_t kRunning = -1;
// The system wakes sleepers when its timer ticks, 64 times a second.
constexpr int64_t kWakingInterval = kClockFrequency / 64;

int64_t RoundToWaking(int64_t milliseconds) {
    const int64_t ticks = milliseconds * kClockFrequency / 1000;
    return (ticks + kWakingInterval - 1) / kWakingInterval * kWakingInterval;
}

// The count at which the host has stopped the clock, or kRunning.
constinit std::atomic<int64_t> stoppedAt = kRunning;

int64_t RunningCount() {
    using Ticks = std::chrono::duration<int64_t, std::ratio<1, kClockFrequency>>;
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<Ticks>(now).count();
}

} // namespace

void StopClock(int64_t count) {
    stoppedAt = count;
}

void RunClock() {
    stoppedAt = kRunning;
}

int64_t ClockCount() {
    const int64_t stopped = stoppedAt;
    return stopped == kRunning ? RunningCount() : stopped;
}

} // namespace sim

BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency) noexcept {
    if (!frequency) {
        SetLastError(ERROR_NOACCESS);
        return FALSE;
    }
    frequency->QuadPart = sim::kClockFrequency;
    return TRUE;
}

BOOL QueryPerformanceCounter(LARGE_INTEGER* count) noexcept {
    if (!count) {
        SetLastError(ERROR_NOACCESS);
        return FALSE;
    }
    count->QuadPart = sim::ClockCount();
    return TRUE;
}

void Sleep(DWORD milliseconds) noexcept {
    using namespace sim;
    // A driver that reads the clock in a loop until some time has come would wait for ever if the
    // clock stood still.
    int64_t stopped = stoppedAt;
    while (stopped != kRunning)
        if (stoppedAt.compare_exchange_weak(stopped, stopped + RoundToWaking(milliseconds)))
            return;
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}
