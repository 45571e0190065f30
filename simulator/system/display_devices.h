// Inside the host: the displays as the kernel thunks reach them.
#pragma once

#include <memory>

#include "platform/displays.h"
#include "simulator/system/host.h"

namespace sim {

// The display that a device context was made on; null when it was deleted.
std::shared_ptr<const SDisplay> FindDisplay(HDC context);

} // namespace sim
