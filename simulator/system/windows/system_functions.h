// Inside the host on Windows: what it needs of the system beyond what the driver does.
#pragma once

#include "platform/file_mapping.h"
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

inline constexpr DWORD PAGE_WRITECOPY = 8;
inline constexpr DWORD MEM_COMMIT = 0x1000;
inline constexpr DWORD MEM_RELEASE = 0x8000;
inline constexpr DWORD MEM_IMAGE = 0x1000000;
struct MEMORY_BASIC_INFORMATION {
    uintptr_t BaseAddress;
    void* AllocationBase;
    DWORD AllocationProtect;
    uintptr_t RegionSize;
    DWORD State;
    DWORD Protect;
    DWORD Type;
};
void* VirtualAlloc(void* address, SIZE_T size, DWORD type, DWORD protection) noexcept;
BOOL VirtualFree(void* address, SIZE_T size, DWORD type) noexcept;
BOOL VirtualProtect(void* address, SIZE_T size, DWORD protection, DWORD* before) noexcept;
SIZE_T VirtualQuery(const void* address, MEMORY_BASIC_INFORMATION* region, SIZE_T size) noexcept;

inline constexpr WORD PROCESS_HEAP_ENTRY_BUSY = 4;
struct PROCESS_HEAP_ENTRY {
    void* lpData;
    DWORD cbData;
    BYTE cbOverhead;
    BYTE iRegionIndex;
    WORD wFlags;
    void* more[3];
};
DWORD GetProcessHeaps(DWORD capacity, HANDLE* heaps) noexcept;
BOOL HeapWalk(HANDLE heap, PROCESS_HEAP_ENTRY* entry) noexcept;
BOOL HeapLock(HANDLE heap) noexcept;
BOOL HeapUnlock(HANDLE heap) noexcept;
}
