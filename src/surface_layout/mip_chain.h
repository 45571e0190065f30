// What the 2D layouts of all generations share: the arrangement of the levels of one slice, and
// that of the slices.
#pragma once

#include <cstdint>

#include "surface_layout/mip_level.h"
#include "surface_layout/resource_info.h"
#include "surface_layout/restrictions.h"
#include "surface_layout/texture_layout.h"

namespace Sarq {

// Where the levels of one slice lie: level 1 below level 0, level 2 to the right of level 1, each
// further one below the one before it. All sizes are in elements (see SMipLevel).
struct SMipChain {
    uint64_t columns;
    uint64_t rows;
    uint64_t rightColumn; // where levels 2 and higher begin
    uint64_t firstRows[kSarqLevels];
    SMipLevel base;
};

// `samples` is the number of a pixel's samples that lie beside each other.
SMipChain MeasureMipChain(const SarqTexInfo& tex, uint32_t samples);

// The slices of a surface, which lie below each other at equal distances: for each array element
// its faces, for each face those samples that don't lie beside each other.
struct SSlices {
    uint64_t elementsAndFaces;
    uint64_t samplesApart;
    uint64_t rowsApart;
};

uint64_t CountElementsAndFaces(const SarqTexInfo& tex);

// The distance between two slices that leaves room for a whole chain, as the GPU computes it: the
// two largest levels and `smallLevels` of the least height.
uint64_t GetChainDistance(const SarqTexInfo& tex, uint32_t samples, uint32_t smallLevels);

// Chooses the tiling, computes pitch and size and writes the offset table.
SarqStatus Place2D(SarqTexInfo& tex, const SMipChain& chain, uint64_t columns,
    const SSlices& slices, const SarqRestrictions& restrictions);

} // namespace Sarq
