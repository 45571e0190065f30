// Who the process is, and whether it may be instrumented.
#pragma once

#include <cstdint>

// Forgets what was recorded, names the instrumentation's log after the executable and opens the
// kernel adapter.
void InstrProcessInit();
void InstrRecordProcessId();
uint32_t GetInstrProcessId();

void SetInstrAllowed(bool isAllowed);
bool IsInstrAllowed();

// Whether the process is the one that composes the desktop. Its work is never measured.
bool IsDesktopCompositor();
