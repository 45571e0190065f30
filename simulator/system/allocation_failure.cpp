#include "simulator/system/allocation_failure.h"

#include "simulator/system/host.h"

namespace sim {

constinit std::atomic<int64_t> allocationsBeforeFailure = -1;

void FailAllocation(uint32_t number) {
    allocationsBeforeFailure = int64_t{number} - 1;
}

bool StopFailingAllocations() {
    return allocationsBeforeFailure.exchange(-1) < 0;
}

} // namespace sim
