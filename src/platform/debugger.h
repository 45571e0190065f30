// The debugger's output.
#pragma once

#include "platform/types.h"

TESK_PLATFORM void OutputDebugStringA(const char* text) noexcept;
