// The room that a level takes, and how the layouts turn rows of elements into a surface.
#pragma once

#include <cstdint>

#include "surface_layout/resource_info.h"
#include "surface_layout/texture_layout.h"

namespace Sarq {

// The size of a level in elements: pixels, or blocks for block-compressed formats. Separate stencil
// lies in tiles of its own kind, which the GPU is told to be Y tiles of twice the width and half
// the height.
struct SMipLevel {
    uint64_t columns;
    uint64_t rows;
};

// `samples` is the number of a pixel's samples that lie beside each other.
SMipLevel MeasureLevel(const SarqTexInfo& tex, uint32_t level, uint32_t samples);

uint64_t GetRowBytes(const SarqTexInfo& tex, uint64_t columns);
// The pitch before tiling.
uint64_t GetPitch(const SarqTexInfo& tex, uint64_t columns, const SarqRestrictions& restrictions);

// SarqTexFillPitchAndSize with the spare rows that some formats need behind the last one.
SarqStatus FillPitchAndSize(
    SarqTexInfo& tex, uint64_t pitch, uint64_t rows, const SarqRestrictions& restrictions);

} // namespace Sarq
