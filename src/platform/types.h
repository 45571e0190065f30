// The basic types of the platform, in the sizes that 64-bit Windows 7 gives them. `long` is 32 bits
// there and 64 bits here, hence the fixed-width types.
#pragma once

#include <cstddef>
#include <cstdint>

// Begins the declaration of a function that one of the system's libraries exports. On Windows tests
// put a library of their own before the system's; on other systems a stand-in takes its place.
#if defined(TESK_BUILDS_HOST)
#define TESK_PLATFORM extern "C" __declspec(dllexport)
#elif defined(_WIN32)
#define TESK_PLATFORM extern "C" __declspec(dllimport)
#else
#define TESK_PLATFORM extern "C" __attribute__((visibility("default")))
#endif

using BYTE = uint8_t;
using UCHAR = uint8_t;
using WORD = uint16_t;
using USHORT = uint16_t;
using DWORD = uint32_t;
using LONG = int32_t;
using ULONG = uint32_t;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using INT = int32_t;
using UINT = uint32_t;
using BOOL = int32_t;
using SIZE_T = size_t;
using HRESULT = int32_t;
using HANDLE = void*;

inline constexpr BOOL FALSE = 0;
inline constexpr BOOL TRUE = 1;

struct LARGE_INTEGER {
    LONGLONG QuadPart;
};

struct GUID {
    DWORD Data1;
    WORD Data2;
    WORD Data3;
    BYTE Data4[8];

    friend bool operator==(const GUID&, const GUID&) = default;
};
