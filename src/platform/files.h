// Files and folders. Wide paths may begin with "\??\"; narrow ones are in the system's code page.
#pragma once

#include "platform/handles.h"
#include "platform/types.h"

inline constexpr DWORD GENERIC_READ = 0x80000000;
inline constexpr DWORD GENERIC_WRITE = 0x40000000;
inline constexpr DWORD FILE_APPEND_DATA = 0x4;

inline constexpr DWORD FILE_SHARE_READ = 0x1;
inline constexpr DWORD FILE_SHARE_WRITE = 0x2;
inline constexpr DWORD FILE_SHARE_DELETE = 0x4;

inline constexpr DWORD CREATE_NEW = 1;
inline constexpr DWORD CREATE_ALWAYS = 2;
inline constexpr DWORD OPEN_EXISTING = 3;
inline constexpr DWORD OPEN_ALWAYS = 4;
inline constexpr DWORD TRUNCATE_EXISTING = 5;

inline constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;

inline constexpr DWORD FILE_BEGIN = 0;
inline constexpr DWORD FILE_CURRENT = 1;
inline constexpr DWORD FILE_END = 2;

inline constexpr DWORD INVALID_SET_FILE_POINTER = 0xFFFFFFFF;
inline constexpr DWORD INVALID_FILE_SIZE = 0xFFFFFFFF;

struct SECURITY_ATTRIBUTES;
struct OVERLAPPED;

// CreateFileA and CreateFileW answer INVALID_HANDLE_VALUE on failure. CREATE_ALWAYS and OPEN_ALWAYS
// leave ERROR_ALREADY_EXISTS as last error when the file was there.
TESK_PLATFORM HANDLE CreateFileA(const char* path, DWORD access, DWORD shareMode,
    const SECURITY_ATTRIBUTES* security, DWORD disposition, DWORD attributes,
    HANDLE templateFile) noexcept;
TESK_PLATFORM HANDLE CreateFileW(const char16_t* path, DWORD access, DWORD shareMode,
    const SECURITY_ATTRIBUTES* security, DWORD disposition, DWORD attributes,
    HANDLE templateFile) noexcept;

// Reading at the end of the file succeeds with 0 bytes. Only synchronous transfers exist here.
TESK_PLATFORM BOOL ReadFile(
    HANDLE file, void* buffer, DWORD size, DWORD* sizeRead, OVERLAPPED* overlapped) noexcept;
TESK_PLATFORM BOOL WriteFile(
    HANDLE file, const void* data, DWORD size, DWORD* sizeWritten, OVERLAPPED* overlapped) noexcept;

// SetFilePointer and GetFileSize answer the low half of the number, which can be 0xFFFFFFFF: then
// the last error tells success from failure.
TESK_PLATFORM DWORD SetFilePointer(
    HANDLE file, LONG distance, LONG* distanceHigh, DWORD method) noexcept;
TESK_PLATFORM DWORD GetFileSize(HANDLE file, DWORD* sizeHigh) noexcept;

TESK_PLATFORM BOOL DeleteFileW(const char16_t* path) noexcept;
TESK_PLATFORM BOOL CreateDirectoryA(const char* path, const SECURITY_ATTRIBUTES* security) noexcept;

// Answers the length without the terminator, or the size needed when the buffer is too small.
TESK_PLATFORM UINT GetWindowsDirectoryA(char* buffer, UINT size) noexcept;
