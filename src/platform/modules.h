// Libraries that the process loads, and functions found in them by name.
#pragma once

#include "platform/types.h"

struct Module;
using HMODULE = Module*;
using FARPROC = void (*)(); // cast it to the function's own type

// Names compare without case; one without an extension means a ".dll", and folders don't count.
// Each load wants a FreeLibrary.
TESK_PLATFORM HMODULE LoadLibraryA(const char* name) noexcept;
TESK_PLATFORM BOOL FreeLibrary(HMODULE module) noexcept;
TESK_PLATFORM FARPROC GetProcAddress(HMODULE module, const char* name) noexcept;

// Finds what is loaded already and loads nothing. Null names the executable, here and below.
TESK_PLATFORM HMODULE GetModuleHandleA(const char* name) noexcept;

// The full path with backslashes. Answers its length; when the buffer is too small, the buffer's
// size, with the path cut and terminated; 0 when there is no such module.
TESK_PLATFORM DWORD GetModuleFileNameA(HMODULE module, char* buffer, DWORD size) noexcept;
