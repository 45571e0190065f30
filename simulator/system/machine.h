// Inside the host: what each part of the machine does to make it a clean one.
#pragma once

#include <vector>

#include "simulator/system/host.h"

namespace sim {

void ClearRegistry();
void CloseHandles();
void RemoveDisk();
void RemoveDisplays();
void ResetEnvironment();
void ResetModules();
void ResetTracing();

int64_t ClockCount();

// What "gdi32.dll" exports.
std::vector<SExport> KernelThunks();

} // namespace sim
