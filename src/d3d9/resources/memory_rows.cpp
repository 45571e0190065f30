#include "d3d9/resources/memory_rows.h"

#include <cstring>

#include "services/block_copy.h"

namespace D3d {

namespace {

void CopyBlocksSwapped(uint8_t* to, const uint8_t* from, uint64_t size) {
    constexpr uint32_t kHalf = 8;
    for (uint64_t at = 0; at < size; at += 2 * kHalf) {
        std::memcpy(to + at, from + at + kHalf, kHalf);
        std::memcpy(to + at + kHalf, from + at, kHalf);
    }
}

} // namespace

SByteRectangle GetBytesOf(const SFormat& format, const RECT& texels, uint32_t plane) {
    uint32_t unitWidth = format.GetUnitWidth();
    uint32_t unitHeight = format.GetUnitHeight();
    uint32_t unitSize = format.GetUnitSize();
    if (plane != kLumaPlane) {
        const SChromaSubsampling subsampling = GetChromaSubsampling(format.format);
        unitWidth = subsampling.horizontal;
        unitHeight = subsampling.vertical;
        unitSize = format.layout == EFormatLayout::TwoPlanes ? 2 : 1;
    }
    const uint32_t left = texels.left / unitWidth;
    const uint32_t top = texels.top / unitHeight;
    const uint32_t right = (texels.right + unitWidth - 1) / unitWidth;
    const uint32_t bottom = (texels.bottom + unitHeight - 1) / unitHeight;
    return {left * unitSize, top, (right - left) * unitSize, bottom - top};
}

void CopyRows(const SFormat& format, SRows to, SRows from, uint32_t width, uint32_t height) {
    const auto copy =
        format.surfaceFormat == ESurfaceFormat::Block5
            ? CopyBlocksSwapped
            : [](uint8_t* a, const uint8_t* b, uint64_t size) { FastMemCopy(a, b, size); };
    if (to.pitch == width && from.pitch == width)
        return copy(to.address, from.address, uint64_t{width} * height);
    for (uint32_t row = 0; row < height; ++row)
        copy(to.From(0, row).address, from.From(0, row).address, width);
}

} // namespace D3d
