// The formats that an adapter offers, with what may be done with each.
#pragma once

#include <cassert>
#include <cstdint>
#include <span>

#include "platform/d3dddi_caps.h"

struct SAdapterFeatures;

template <class Entry, uint32_t capacity>
struct SFormatList {
    Entry entries[capacity];
    uint32_t count;

    void Append(const Entry& entry) {
        assert(count < capacity);
        entries[count++] = entry;
    }
    std::span<Entry> Get() { return {entries, count}; }
    std::span<const Entry> Get() const { return {entries, count}; }
};

struct SFormatTables {
    SFormatList<FORMATOP, 80> d3d9;
    SFormatList<FORMATOP, 42> pre9;      // for older runtimes
    SFormatList<DDSURFACEDESC, 19> d3d3; // the texture formats for the oldest runtime

    // The entry of the Direct3D 9 table; null when the adapter doesn't offer the format.
    const FORMATOP* Find(D3DDDIFORMAT format) const;
};

void BuildFormatTables(const SAdapterFeatures& features, SFormatTables& tables);
// Changes whether 24-bit depth buffers are offered as textures. Some applications go wrong when
// they are.
void AllowDepth24Textures(bool isAllowed, SFormatTables& tables);
