// Inside the host: the displays as the kernel thunks reach them.
#pragma once

#include <memory>

#include "platform/displays.h"
#include "simulator/system/host.h"

namespace sim {

// Answers the display for which a device context was made, or null when that context was deleted.
std::shared_ptr<const SDisplay> FindDisplay(HDC context);

} // namespace sim
