// Files mapped into memory.
#pragma once

#include "platform/handles.h"
#include "platform/types.h"

inline constexpr DWORD PAGE_READONLY = 0x2;
inline constexpr DWORD PAGE_READWRITE = 0x4;

inline constexpr DWORD FILE_MAP_WRITE = 0x2;
inline constexpr DWORD FILE_MAP_READ = 0x4;
inline constexpr DWORD FILE_MAP_ALL_ACCESS = 0xF001F;

struct SECURITY_ATTRIBUTES;

// Answers null on failure. A size of 0 means the file's own; a larger one than that lengthens the
// file. Mappings have no name here.
TESK_PLATFORM HANDLE CreateFileMappingA(HANDLE file, const SECURITY_ATTRIBUTES* security,
    DWORD protection, DWORD sizeHigh, DWORD sizeLow, const char* name) noexcept;

// The offset is a multiple of 64 KiB; a size of 0 reaches to the end of the mapping. The view
// outlives the handles of mapping and file.
TESK_PLATFORM void* MapViewOfFile(
    HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size) noexcept;
TESK_PLATFORM BOOL UnmapViewOfFile(const void* view) noexcept;
