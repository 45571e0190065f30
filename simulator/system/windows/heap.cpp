#include "platform/heap.h"

#include "simulator/system/allocation_failure.h"
#include "simulator/system/windows/replacement.h"

using sim::MustAllocationFail;

extern "C" {

void* HostHeapAlloc(HANDLE heap, DWORD flags, SIZE_T size) noexcept {
    return MustAllocationFail() ? nullptr : HeapAlloc(heap, flags, size);
}
TESK_REPLACES(HeapAlloc);

void* Host_aligned_malloc(SIZE_T size, SIZE_T alignment) {
    return MustAllocationFail() ? nullptr : _aligned_malloc(size, alignment);
}
TESK_REPLACES(_aligned_malloc);

HLOCAL HostLocalAlloc(UINT flags, SIZE_T size) noexcept {
    return MustAllocationFail() ? nullptr : LocalAlloc(flags, size);
}
TESK_REPLACES(LocalAlloc);
}
