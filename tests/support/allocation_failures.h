// Runs a piece of work again and again, each time with a later allocation failing, until it runs
// through without reaching the failure. The work must notice by itself that it failed; leaks and
// crashes are the sanitizers' part.
#pragma once

#include <cstdint>

#include "simulator/system/host.h"

template <class Work>
uint32_t WithEachAllocationFailing(Work work) {
    for (uint32_t number = 1;; ++number) {
        sim::FailAllocation(number);
        work();
        if (!sim::StopFailingAllocations())
            return number - 1;
    }
}
