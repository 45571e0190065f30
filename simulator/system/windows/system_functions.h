// Inside the host on Windows: what it needs of the system beyond what the driver does.
#pragma once

#include "platform/modules.h"
#include "platform/registry.h"
#include "platform/types.h"

struct SECURITY_ATTRIBUTES;

extern "C" {

BOOL SetEnvironmentVariableA(const char* name, const char* value) noexcept;

inline constexpr DWORD REG_OPTION_VOLATILE = 1;
inline constexpr REGSAM KEY_ALL_ACCESS = 0xF003F;
LSTATUS RegOpenKeyExW(
    HKEY key, const char16_t* subkey, DWORD options, REGSAM access, HKEY* result) noexcept;
LSTATUS RegCreateKeyExW(HKEY key, const char16_t* subkey, DWORD reserved, char16_t* className,
    DWORD options, REGSAM access, const void* security, HKEY* result, DWORD* disposition) noexcept;
LSTATUS RegDeleteTreeA(HKEY key, const char* subkey) noexcept;
// Lets this process alone have another key in place of one of the roots.
LSTATUS RegOverridePredefKey(HKEY root, HKEY key) noexcept;

inline constexpr int KeyNameInformation = 3;
NTSTATUS NtQueryKey(HANDLE key, int kind, void* buffer, ULONG size, ULONG* needed) noexcept;

BOOL CreateDirectoryW(const char16_t* path, const SECURITY_ATTRIBUTES* security) noexcept;

HMODULE LoadLibraryW(const char16_t* path) noexcept;
HMODULE GetModuleHandleW(const char16_t* name) noexcept;
struct SAnsiString {
    USHORT length;
    USHORT capacity;
    const char* text;
};
NTSTATUS LdrGetProcedureAddress(
    HMODULE module, const SAnsiString* name, ULONG ordinal, void** address) noexcept;

inline constexpr DWORD PAGE_WRITABLE = 4;
BOOL VirtualProtect(void* address, SIZE_T size, DWORD protection, DWORD* before) noexcept;
}
