/*
 * Serves the driver's heap calls from the C library's heap. Blocks come from malloc, calloc or
 * posix_memalign, and free can release them all, so the heap handle plays no part. Each allocation
 * first asks MustAllocationFail, and answers null if it says so.
 */
#include "platform/heap.h"

#include <cstdlib>
#include <cstring>

#include "simulator/system/allocation_failure.h"
#include "simulator/system/host.h"

namespace {

void* Allocate(SIZE_T size, bool zeroFill) {
    if (sim::MustAllocationFail())
        return nullptr;
    // Windows gives a block of memory even for a request of 0 bytes.
    const SIZE_T bytes = size ? size : 1;
    return zeroFill ? std::calloc(1, bytes) : std::malloc(bytes);
}

// Only its address counts: it serves as a heap handle that isn't null.
char processHeap;

} // namespace

HANDLE GetProcessHeap() noexcept {
    return &processHeap;
}

void* HeapAlloc(HANDLE, DWORD flags, SIZE_T size) noexcept {
    return Allocate(size, flags & HEAP_ZERO_MEMORY);
}

BOOL HeapFree(HANDLE, DWORD, void* block) noexcept {
    std::free(block);
    return TRUE;
}

void* _aligned_malloc(SIZE_T size, SIZE_T alignment) {
    if (sim::MustAllocationFail())
        return nullptr;
    void* block = nullptr;
    // posix_memalign takes no alignment below the size of a pointer: with 8-byte pointers, 4
    // becomes 8.
    const SIZE_T atLeast = alignment < sizeof(void*) ? sizeof(void*) : alignment;
    return posix_memalign(&block, atLeast, size ? size : 1) == 0 ? block : nullptr;
}

void _aligned_free(void* block) {
    std::free(block);
}

HLOCAL LocalAlloc(UINT flags, SIZE_T size) noexcept {
    return Allocate(size, flags & LMEM_ZEROINIT);
}

HLOCAL LocalFree(HLOCAL block) noexcept {
    std::free(block);
    return nullptr;
}

size_t sim::CountLostBlocks() {
    return 0;
}
