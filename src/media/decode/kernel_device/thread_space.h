// How the threads of a task wait for each other, and in which order the hardware's walker starts
// them so that none waits for one that comes later.
#pragma once

#include <optional>

#include "media/decode/kernel_device/client_records.h"
#include "media/hw/interface/hw_interface.h"

namespace Media {

// The scoreboard is switched off for an unknown pattern.
SScoreboard GetScoreboard(EDependencyPattern pattern);
// Answers nothing for a space that is empty or beyond the walker's counters.
std::optional<WalkerLoops> GetWalkerLoops(const STaskRequest& task, uint32_t threadCount);

} // namespace Media
