// Memory of the GPU as rows of plain elements, whatever its texels mean: so blocks, video formats
// and depth can be copied and filled, and nothing is rounded on the way.
#pragma once

#include <cstdint>

#include "d3d9/resources/surface_formats.h"
#include "d3d9/resources/view.h"

namespace D3d {

class D3DSUBRESOURCE;

// A rectangle of memory: bytes across, rows of texels or blocks down.
struct SByteRectangle {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
};

// The memory that holds these texels of a plane: whole blocks, whole pairs.
SByteRectangle GetBytesOf(const SFormat& format, const RECT& texels, uint32_t plane);
// In how many bytes at a time the GPU moves them; 0 when it cannot.
uint32_t GetRawElementSize(const SFormat& format, uint32_t plane);

struct SRawSurface {
    // It gives the pitch and the tiling.
    Dovr3D::CResource* resource = nullptr;
    // At the start of a tile; the area counts from there.
    uint32_t offset = 0;
    uint32_t elementSize = 0;
    SByteRectangle area;

    // A part of a slice or a plane of a subresource in video memory.
    static SRawSurface Of(
        const D3DSUBRESOURCE& subresource, SByteRectangle part, uint32_t slice, uint32_t plane);

    // The area in elements.
    RECT GetRectangle() const;
    // A view that reaches as far as the area. The format is one of the element's size.
    CView CreateView(Dovr3D::CPublicStateProcessor& processor, ESurfaceFormat format) const;
};

} // namespace D3d
