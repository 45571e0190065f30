// How processor and GPU may cache and map a resource, as the adapter's flags tell.
#pragma once

#include <cstdint>

#include "platform/d3dddi_callbacks.h"
#include "surface_layout/resource_info.h"

// The byte of cache control that the GPU's surface descriptions take.
uint8_t SarqResGetGpuCacheRecommendation(const SarqResInfo* info); // No caller reaches this.

// No caller reaches this.
inline bool SarqResGetCpuCacheType(const SarqResInfo* info) {
    return info->tex.flags.placement & SarqPlacement::kCpuCached;
}

bool SarqResIsInGlobalGtt(const SarqResInfo* info);
// Whether a lock may hand out the allocation itself.
bool SarqResIsDirectlyMappable(const SarqResInfo* info);

// Sets or clears bit 0 of the word: whether an engine of this kind reaches memory of this purpose
// through the global table, and caches it. A null word is left alone.
void SarqGetUseGlobalGtt(uint32_t kind, uint32_t purpose, uint32_t* flags);

using SarqEscapeCallback = HRESULT (*)(HANDLE device, const D3DDDICB_ESCAPE* escape);

// Asks the kernel-mode driver how the GPU is to cache `value` and keeps the answer in the record.
// No caller reaches this.
bool SarqResQueryGpuCacheType(HANDLE device, HANDLE handle, uint32_t value, SarqResInfo* info,
    uint32_t options, SarqEscapeCallback callback);
