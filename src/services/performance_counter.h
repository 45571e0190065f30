// The processor's high-resolution clock.
#pragma once

#include <cstdint>

uint64_t ReadPerformanceCounter();

// In ticks a second. The system is asked once a process.
uint64_t GetPerformanceFrequency();
