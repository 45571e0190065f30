// The program-wide allocator: every heap block of the driver's own code comes from here. It keeps
// no state and may be called from any thread.
#pragma once

#include <cstdint>

// The one flag that the allocation functions know.
inline constexpr uint32_t kAllocateZeroFilled = 1;

// AllocateMemory and AllocateAlignedMemory answer null when the heap cannot satisfy the request. A
// request for 0 bytes yields a valid, distinct block. The size is 64 bits wide so that a product
// computed by the caller cannot wrap; a size that doesn't fit 32 bits is refused.
void* AllocateMemory(uint32_t flags, uint64_t size) noexcept;
void* AllocateAlignedMemory(uint32_t flags, uint64_t size, uint32_t alignment) noexcept;

// Each kind of block has its own release; null is ignored.
void FreeMemory(void* block) noexcept;
void FreeAlignedMemory(void* block) noexcept;
