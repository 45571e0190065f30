// Memory of the GPU as rows of plain elements, whatever its texels mean: so blocks, video formats
// and depth can be copied and filled, and nothing is rounded on the way.
#pragma once

#include <cstdint>

#include "d3d9/resources/memory_rows.h"
#include "d3d9/resources/view.h"

namespace D3d {

class D3DSUBRESOURCE;

struct SRawSurface {
    // It gives the pitch and the tiling.
    Dovr3D::CResource* resource = nullptr;
    // At the start of a tile; the area counts from there.
    uint32_t offset = 0;
    uint32_t elementSize = 0;
    SByteRectangle area;

    // In how many bytes at a time the GPU moves a plane; 0 when it cannot.
    static uint32_t GetElementSize(const SFormat& format, uint32_t plane);
    // A part of a slice or a plane of a subresource in video memory.
    static SRawSurface Of(
        const D3DSUBRESOURCE& subresource, SByteRectangle part, uint32_t slice, uint32_t plane);

    // Rows of that pitch in a linear allocation; the resource is made for the purpose and is the
    // caller's to release. It is null when memory ran out.
    static SRawSurface Over(const Dovr3D::CResource& buffer, uint32_t offset, uint32_t pitch,
        uint32_t elementSize, SByteRectangle part);

    // The area in elements.
    RECT GetRectangle() const;
    // A view that reaches as far as the area. The format is one of the element's size.
    CView CreateView(Dovr3D::CPublicStateProcessor& processor, ESurfaceFormat format) const;
};

} // namespace D3d
