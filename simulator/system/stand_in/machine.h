// Inside the stand-in: what each of its parts does for a clean machine.
#pragma once

#include <vector>

#include "simulator/system/host.h"

namespace sim {

void ClearRegistry();
void RemoveDisk();
void RemoveDisplays();
void ResetEnvironment();
void ResetModules();
void ResetTracing();

bool IsEvent(HANDLE handle);
// Does nothing once the event is closed.
void SignalEvent(HANDLE handle);

int64_t ClockCount();

// What "gdi32.dll" exports.
std::vector<SExport> KernelThunks();

} // namespace sim
