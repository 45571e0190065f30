#include "d3d9/resources/blit/raw_surface.h"

#include <bit>

#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/resources/surface_views.h"

namespace D3d {

using namespace Dovr3D;

// Compressed blocks are moved in pieces: generation 6 cannot draw 16 bytes at a time into their
// tiles.
uint32_t SRawSurface::GetElementSize(const SFormat& format, uint32_t plane) {
    if (format.IsBlockCompressed())
        return 4;
    if (plane != kLumaPlane && format.layout == EFormatLayout::TwoPlanes)
        return 2;
    return std::has_single_bit(format.GetUnitSize()) ? format.GetUnitSize() : 0;
}

SRawSurface SRawSurface::Of(
    const D3DSUBRESOURCE& subresource, SByteRectangle part, uint32_t slice, uint32_t plane) {
    const SGpuOrigin origin = subresource.GetGpuOrigin(slice, plane);
    part.x += origin.xBytes;
    part.y += origin.y;
    return {&subresource.GetAllocation().GetPlaneResource(plane), origin.byteOffset,
        GetElementSize(subresource.GetFormat(), plane), part};
}

SRawSurface SRawSurface::Over(const CResource& buffer, uint32_t offset, uint32_t pitch,
    uint32_t elementSize, SByteRectangle part) {
    CSurface2DResource* rows;
    CSurface2DResource::Create(
        {.allocationHandle = buffer.allocationHandle,
            .pitch = pitch,
            .size = buffer.size,
            .width = (part.x + part.width) / elementSize,
            .height = part.y + part.height,
            .usageFlags = ResourceUsage::kShaderRead | ResourceUsage::kRenderTarget},
        rows);
    return {rows, offset, elementSize, part};
}

RECT SRawSurface::GetRectangle() const {
    return {LONG(area.x / elementSize), LONG(area.y), LONG((area.x + area.width) / elementSize),
        LONG(area.y + area.height)};
}

CView SRawSurface::CreateView(CPublicStateProcessor& processor, ESurfaceFormat format) const {
    if (!resource || !elementSize)
        return {};
    const RECT rectangle = GetRectangle();
    return {processor, EResourceType::Surface2D,
        {.format = format,
            .offset = offset,
            .width = uint32_t(rectangle.right),
            .height = uint32_t(rectangle.bottom)},
        *resource};
}

} // namespace D3d
