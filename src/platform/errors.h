// What functions of the platform answer when they fail, and the error of a thread's last call.
#pragma once

#include "platform/types.h"

// Two families of codes are defined here. The DWORD ones are the error that a thread keeps for its
// last call, written by SetLastError and read by GetLastError, while NTSTATUS values are handed
// back directly. The numbers are those of Windows, so callers may compare against literal values,
// and they must not be renumbered.
inline constexpr DWORD ERROR_SUCCESS = 0;
inline constexpr DWORD NO_ERROR = 0;
inline constexpr DWORD ERROR_FILE_NOT_FOUND = 2;
inline constexpr DWORD ERROR_PATH_NOT_FOUND = 3;
inline constexpr DWORD ERROR_ACCESS_DENIED = 5;
inline constexpr DWORD ERROR_INVALID_HANDLE = 6;
inline constexpr DWORD ERROR_NOT_ENOUGH_MEMORY = 8;
inline constexpr DWORD ERROR_GEN_FAILURE = 31;
inline constexpr DWORD ERROR_SHARING_VIOLATION = 32;
inline constexpr DWORD ERROR_NOT_SUPPORTED = 50;
inline constexpr DWORD ERROR_BAD_NETPATH = 53;
inline constexpr DWORD ERROR_FILE_EXISTS = 80;
inline constexpr DWORD ERROR_INVALID_PARAMETER = 87;
inline constexpr DWORD ERROR_DISK_FULL = 112;
inline constexpr DWORD ERROR_INSUFFICIENT_BUFFER = 122;
inline constexpr DWORD ERROR_INVALID_NAME = 123;
inline constexpr DWORD ERROR_MOD_NOT_FOUND = 126;
inline constexpr DWORD ERROR_PROC_NOT_FOUND = 127;
inline constexpr DWORD ERROR_NEGATIVE_SEEK = 131;
inline constexpr DWORD ERROR_BAD_PATHNAME = 161;
inline constexpr DWORD ERROR_ALREADY_EXISTS = 183;
inline constexpr DWORD ERROR_INVALID_FLAG_NUMBER = 186;
inline constexpr DWORD ERROR_ENVVAR_NOT_FOUND = 203;
inline constexpr DWORD ERROR_FILENAME_EXCED_RANGE = 206;
inline constexpr DWORD ERROR_MORE_DATA = 234;
inline constexpr DWORD ERROR_INVALID_ADDRESS = 487;
inline constexpr DWORD ERROR_NOACCESS = 998;
inline constexpr DWORD ERROR_FILE_INVALID = 1006;
inline constexpr DWORD ERROR_MAPPED_ALIGNMENT = 1132;
inline constexpr DWORD ERROR_USER_MAPPED_FILE = 1224;
inline constexpr DWORD ERROR_UNSUPPORTED_TYPE = 1630;

// What the kernel thunks answer; negative is a failure.
using NTSTATUS = int32_t;
inline constexpr NTSTATUS STATUS_SUCCESS = 0;
// The literal is unsigned and too large for int32_t; the cast makes it -1073741811, so a test for
// a negative status catches it.
inline constexpr auto STATUS_INVALID_PARAMETER = static_cast<NTSTATUS>(0xC000000D);

// Read it straight after the call that failed, before another call on the same thread replaces it.
TESK_PLATFORM DWORD GetLastError() noexcept;
TESK_PLATFORM void SetLastError(DWORD error) noexcept;
