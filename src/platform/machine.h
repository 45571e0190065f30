// Inside the platform layer: what each of its parts does for a clean machine.
#pragma once

#include <vector>

#include "platform/host.h"

namespace platform {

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

} // namespace platform
