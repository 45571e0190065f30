// Inside the host on Windows: the system's handles that the driver holds.
#pragma once

#include "platform/types.h"

namespace sim {

// Remembers a handle until the driver closes it. Answers it.
HANDLE KeepHandle(HANDLE handle);

// Forgets a handle that the driver closes. Answers whether the driver held it.
bool ForgetHandle(HANDLE handle);

} // namespace sim
