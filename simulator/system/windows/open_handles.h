// Inside the host on Windows: the system's handles that the driver holds.
#pragma once

#include "platform/types.h"

namespace sim {

// Remembers a handle until the driver closes it. Answers it.
HANDLE KeepHandle(HANDLE handle);

// Whether the driver holds it, which it does no more.
bool ForgetHandle(HANDLE handle);

} // namespace sim
