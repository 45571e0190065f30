// What a test or a tool furnishes the machine with, on which the driver then runs.
#pragma once

#include <cstdint>

#include "platform/types.h"

namespace platform {

// Lets the allocation with this number (1 is the next one) fail, of whatever heap; those after it
// succeed again.
TESK_PLATFORM void FailAllocation(uint32_t number);

// Ends what FailAllocation began. Answers whether the allocation was reached and did fail.
TESK_PLATFORM bool StopFailingAllocations();

} // namespace platform
