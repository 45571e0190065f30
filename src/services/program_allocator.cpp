#include "services/program_allocator.h"

#include <cstring>

#include "platform/heap.h"

namespace {

constexpr uint64_t kLargestBlock = UINT32_MAX;

} // namespace

void* AllocateMemory(uint32_t flags, uint64_t size) noexcept {
    if (size > kLargestBlock)
        return nullptr;
    return HeapAlloc(GetProcessHeap(), flags & kAllocateZeroFilled ? HEAP_ZERO_MEMORY : 0, size);
}

void* AllocateAlignedMemory(uint32_t flags, uint64_t size, uint32_t alignment) noexcept {
    if (size > kLargestBlock)
        return nullptr;
    void* block = _aligned_malloc(size, alignment);
    if (block && (flags & kAllocateZeroFilled))
        std::memset(block, 0, size);
    return block;
}

void FreeMemory(void* block) noexcept {
    if (block)
        HeapFree(GetProcessHeap(), 0, block);
}

void FreeAlignedMemory(void* block) noexcept {
    _aligned_free(block);
}
