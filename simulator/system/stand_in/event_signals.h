// Inside the stand-in: events as the registry signals them.
#pragma once

#include "platform/types.h"

namespace sim {

bool IsEvent(HANDLE handle);
// Does nothing once the event is closed.
void SignalEvent(HANDLE handle);

} // namespace sim
