// Inside the stand-in: events as the registry signals them.
#pragma once

#include "platform/types.h"

namespace sim {

bool IsEvent(HANDLE handle);
// Signals an event. Does nothing if the event is closed already.
void SignalEvent(HANDLE handle);

} // namespace sim
