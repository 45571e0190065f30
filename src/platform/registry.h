// The registry. Key and value names compare without case.
#pragma once

#include "platform/types.h"

struct RegistryKey;
using HKEY = RegistryKey*;
using REGSAM = DWORD;
using LSTATUS = DWORD; // an error code, ERROR_SUCCESS when all went well

// Not constexpr, for the same reason as INVALID_HANDLE_VALUE; these, too, have their values before
// the first constructor runs.
inline const HKEY HKEY_CURRENT_USER = reinterpret_cast<HKEY>(uintptr_t{0xFFFFFFFF80000001});
inline const HKEY HKEY_LOCAL_MACHINE = reinterpret_cast<HKEY>(uintptr_t{0xFFFFFFFF80000002});

inline constexpr REGSAM KEY_QUERY_VALUE = 0x1;
inline constexpr REGSAM KEY_SET_VALUE = 0x2;
inline constexpr REGSAM KEY_READ = 0x20019;
inline constexpr REGSAM KEY_WRITE = 0x20006;

inline constexpr DWORD REG_SZ = 1;
inline constexpr DWORD REG_EXPAND_SZ = 2;
inline constexpr DWORD REG_BINARY = 3;
inline constexpr DWORD REG_DWORD = 4;
inline constexpr DWORD REG_MULTI_SZ = 7;
inline constexpr DWORD REG_QWORD = 11;

// The value types that RegGetValueA is to accept.
inline constexpr DWORD RRF_RT_REG_SZ = 0x2;
inline constexpr DWORD RRF_RT_REG_EXPAND_SZ = 0x4;
inline constexpr DWORD RRF_RT_REG_BINARY = 0x8;
inline constexpr DWORD RRF_RT_REG_DWORD = 0x10;
inline constexpr DWORD RRF_RT_REG_MULTI_SZ = 0x20;
inline constexpr DWORD RRF_RT_REG_QWORD = 0x40;
inline constexpr DWORD RRF_RT_ANY = 0xFFFF;

// Opens a key that exists; an empty subkey opens the key itself once more.
TESK_PLATFORM LSTATUS RegOpenKeyExA(
    HKEY key, const char* subkey, DWORD options, REGSAM access, HKEY* result) noexcept;
TESK_PLATFORM LSTATUS RegCloseKey(HKEY key) noexcept;

// RegQueryValueExA and RegGetValueA take the buffer's size in `size` and answer the value's there.
// When the value is longer than the buffer they answer ERROR_MORE_DATA and leave the buffer as it
// was. Without a buffer they answer the size alone. Text counts with its terminator, which only
// RegGetValueA guarantees.
TESK_PLATFORM LSTATUS RegQueryValueExA(
    HKEY key, const char* name, DWORD* reserved, DWORD* type, BYTE* data, DWORD* size) noexcept;
TESK_PLATFORM LSTATUS RegGetValueA(HKEY key, const char* subkey, const char* name, DWORD flags,
    DWORD* type, void* data, DWORD* size) noexcept;

TESK_PLATFORM LSTATUS RegSetValueExA(
    HKEY key, const char* name, DWORD reserved, DWORD type, const BYTE* data, DWORD size) noexcept;

inline constexpr DWORD REG_NOTIFY_CHANGE_LAST_SET = 0x4;

// Signals the event once, when next a value of the key itself is set. Only this form of the
// function exists here.
TESK_PLATFORM LSTATUS RegNotifyChangeKeyValue(
    HKEY key, BOOL watchesSubtree, DWORD filter, HANDLE event, BOOL isAsynchronous) noexcept;
