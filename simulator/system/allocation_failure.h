// The one place that decides whether an allocation fails on request of the host.
#pragma once

#include <atomic>
#include <cstdint>

namespace sim {

// Allocations still to succeed before one fails; negative while none is to fail.
extern std::atomic<int64_t> allocationsBeforeFailure;

inline bool MustAllocationFail() {
    if (allocationsBeforeFailure.load(std::memory_order_relaxed) < 0) [[likely]]
        return false;
    return allocationsBeforeFailure.fetch_sub(1, std::memory_order_relaxed) == 0;
}

} // namespace sim
