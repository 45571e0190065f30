// The process that the driver runs in.
#pragma once

#include "platform/types.h"

TESK_PLATFORM DWORD GetCurrentProcessId() noexcept;

// Names compare without case. Answers the length without the terminator, the size needed when the
// buffer is too small, or 0 when there is no such variable.
TESK_PLATFORM DWORD GetEnvironmentVariableA(const char* name, char* buffer, DWORD size) noexcept;
