#include "platform/heap.h"

#include "simulator/system/allocation_failure.h"
#include "simulator/system/windows/owned_blocks.h"
#include "simulator/system/windows/replacement.h"

using namespace sim;

extern "C" {

void* HostHeapAlloc(HANDLE heap, DWORD flags, SIZE_T size) noexcept {
    return MustAllocationFail() ? nullptr : KeepBlock(HeapAlloc(heap, flags, size), size);
}
TESK_REPLACES(HeapAlloc);

BOOL HostHeapFree(HANDLE heap, DWORD flags, void* block) noexcept {
    ForgetBlock(block);
    return HeapFree(heap, flags, block);
}
TESK_REPLACES(HeapFree);

void* Host_aligned_malloc(SIZE_T size, SIZE_T alignment) {
    return MustAllocationFail() ? nullptr : KeepBlock(_aligned_malloc(size, alignment), size);
}
TESK_REPLACES(_aligned_malloc);

void Host_aligned_free(void* block) {
    ForgetBlock(block);
    _aligned_free(block);
}
TESK_REPLACES(_aligned_free);

HLOCAL HostLocalAlloc(UINT flags, SIZE_T size) noexcept {
    return MustAllocationFail() ? nullptr : KeepBlock(LocalAlloc(flags, size), size);
}
TESK_REPLACES(LocalAlloc);

HLOCAL HostLocalFree(HLOCAL block) noexcept {
    ForgetBlock(block);
    return LocalFree(block);
}
TESK_REPLACES(LocalFree);
}
