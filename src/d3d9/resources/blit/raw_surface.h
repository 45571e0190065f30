// Memory of the GPU as rows of plain elements, whatever its texels mean: so blocks, video formats
// and depth can be copied and filled, and nothing is rounded on the way.
#pragma once

#include <cstdint>

#include "d3d9/resources/memory_rows.h"
#include "d3d9/resources/view.h"

namespace D3d {

class D3DSUBRESOURCE;

struct SRawSurface {
    // The resource gives the pitch and the tiling.
    Dovr3D::CResource* resource = nullptr;
    // Where the area's tile starts in the resource, in bytes. The area's coordinates count from
    // there.
    uint32_t offset = 0;
    uint32_t elementSize = 0;
    SByteRectangle area;

    // How many bytes the GPU moves at a time in a plane; 0 when it cannot move them.
    static uint32_t GetElementSize(const SFormat& format, uint32_t plane);
    // Describes a part of a slice or a plane of a subresource in video memory.
    static SRawSurface Of(
        const D3DSUBRESOURCE& subresource, SByteRectangle part, uint32_t slice, uint32_t plane);

    // Describes rows of the given pitch in a linear allocation. `resource` is made for the purpose
    // and is the caller's to release; it is null when memory ran out.
    static SRawSurface Over(const Dovr3D::CResource& buffer, uint32_t offset, uint32_t pitch,
        uint32_t elementSize, SByteRectangle part);

    // The area in elements.
    RECT GetRectangle() const;
    // Makes a view that reaches as far as the area. The format must have the elements' size.
    CView CreateView(Dovr3D::CPublicStateProcessor& processor, ESurfaceFormat format) const;
};

} // namespace D3d
