// The system's version, and its source of chance.
#pragma once

#include "platform/types.h"

struct OSVERSIONINFOA {
    DWORD dwOSVersionInfoSize;
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;
    char szCSDVersion[128];
};

// The caller sets the size.
TESK_PLATFORM BOOL GetVersionExA(OSVERSIONINFOA* version) noexcept;

// Bytes that nobody can foresee. The library exports the function under a number.
TESK_PLATFORM BYTE RtlGenRandom(void* bytes, ULONG size) noexcept asm("SystemFunction036");
