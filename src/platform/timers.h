// The performance counter and waiting.
#pragma once

#include "platform/types.h"

// The frequency in ticks a second never changes.
TESK_PLATFORM BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency) noexcept;
TESK_PLATFORM BOOL QueryPerformanceCounter(LARGE_INTEGER* count) noexcept;

TESK_PLATFORM void Sleep(DWORD milliseconds) noexcept;
