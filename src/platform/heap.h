// The process heap, the local heap and the C runtime's aligned blocks. A test
// can make any allocation fail.
#pragma once

#include "platform/types.h"

inline constexpr DWORD HEAP_ZERO_MEMORY = 0x8;

TESK_PLATFORM HANDLE GetProcessHeap() noexcept;
TESK_PLATFORM void* HeapAlloc(HANDLE heap, DWORD flags, SIZE_T size) noexcept;
TESK_PLATFORM BOOL HeapFree(HANDLE heap, DWORD flags, void* block) noexcept;

TESK_PLATFORM void* _aligned_malloc(SIZE_T size, SIZE_T alignment);
TESK_PLATFORM void _aligned_free(void* block);

using HLOCAL = void*;
inline constexpr UINT LMEM_FIXED = 0x0;
inline constexpr UINT LMEM_ZEROINIT = 0x40;
inline constexpr UINT LPTR = LMEM_FIXED | LMEM_ZEROINIT;

TESK_PLATFORM HLOCAL LocalAlloc(UINT flags, SIZE_T size) noexcept;
// Answers null when the block was released.
TESK_PLATFORM HLOCAL LocalFree(HLOCAL block) noexcept;
