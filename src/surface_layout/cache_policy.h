// How processor and GPU may cache and map a resource, as the adapter's flags tell.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/types.h"
#include "surface_layout/resource_info.h"

// The byte of cache control that the GPU's surface descriptions take.
uint8_t SarqResGetGpuCacheRecommendation(const SarqResInfo* info);

inline bool SarqResGetCpuCacheType(const SarqResInfo* info) {
    return info->tex.flags.placement & SarqPlacement::kCpuCached;
}

bool SarqResIsInGlobalGtt(const SarqResInfo* info);
// Whether a lock may hand out the allocation itself.
bool SarqResIsDirectlyMappable(const SarqResInfo* info);

// Sets or clears bit 0 of the word: whether an engine of this kind reaches memory of this purpose
// through the global table, and caches it. A null word is left alone.
void SarqGetUseGlobalGtt(uint32_t kind, uint32_t purpose, uint32_t* flags);

// The argument of the runtime's escape callback.
struct SarqEscape {
    HANDLE device;
    uint32_t flags;
    void* privateData;
    uint32_t privateDataSize;
    HANDLE context;
};
static_assert(offsetof(SarqEscape, privateData) == 16 && sizeof(SarqEscape) == 40);
using SarqEscapeCallback = HRESULT (*)(HANDLE device, const SarqEscape* escape);

// Asks the kernel-mode driver how the GPU is to cache `value` and keeps the answer in the record.
bool SarqResQueryGpuCacheType(HANDLE device, HANDLE handle, uint32_t value, SarqResInfo* info,
    uint32_t options, SarqEscapeCallback callback);
