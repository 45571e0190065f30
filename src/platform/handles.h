// Handles of files and file mappings.
#pragma once

#include "platform/types.h"

// No constexpr can hold a pointer made from a number. The compiler stores the value in the image
// all the same, so it stands before the first constructor runs.
inline const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(~uintptr_t{0});

TESK_PLATFORM BOOL CloseHandle(HANDLE handle) noexcept;
