// Counts what the GPU was given to do.
#pragma once

#include <cstdint>

namespace sim {

struct SStatistics {
    uint64_t batches = 0;
    uint64_t commandBytes = 0;
    uint64_t draws = 0;   // draw commands, clears and copies among them
    uint64_t kernels = 0; // different kernels that have run
    uint64_t threads = 0;
    uint64_t fastClears = 0; // fast clears of colour and of depth
    uint64_t resolves = 0;
};

} // namespace sim
