#include "services/program_allocator.h"

#include <atomic>
#include <cstring>

#include "platform/heap.h"

namespace {

constexpr uint64_t kLargestBlock = UINT32_MAX;

// The process heap. The handle is kept, since asking for it costs as much as a small allocation,
// and it is asked for on first use: other static objects may need memory before this file's would
// exist.
constinit std::atomic<HANDLE> heap = nullptr;

HANDLE GetHeap() {
    HANDLE known = heap.load(std::memory_order_relaxed);
    if (!known) [[unlikely]] {
        known = GetProcessHeap();
        heap.store(known, std::memory_order_relaxed);
    }
    return known;
}

} // namespace

void* AllocateMemory(uint32_t flags, uint64_t size) noexcept {
    if (size > kLargestBlock)
        return nullptr;
    return HeapAlloc(GetHeap(), flags & kAllocateZeroFilled ? HEAP_ZERO_MEMORY : 0, size);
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
        HeapFree(GetHeap(), 0, block);
}

void FreeAlignedMemory(void* block) noexcept {
    _aligned_free(block);
}
