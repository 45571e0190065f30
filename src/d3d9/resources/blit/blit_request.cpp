#include "d3d9/resources/blit/blit_request.h"

#include "d3d9/resources/blit/raw_surface.h"
#include "d3d9/resources/resource.h"

namespace D3d {

namespace {

uint32_t ClipToRow(const D3DSUBRESOURCE& subresource, uint32_t plane, const SByteRectangle& bytes) {
    if (plane == kLumaPlane || !subresource.GetResource().IsInSystemMemory())
        return bytes.width;
    const uint32_t pitch = subresource.GetRows(0, plane).pitch;
    const uint32_t end =
        pitch - pitch % SRawSurface::GetElementSize(subresource.GetFormat(), plane);
    return std::min(bytes.width, end - std::min(bytes.x, end));
}

} // namespace

SCopiedBytes::SCopiedBytes(
    const SCopiedPart& source, const SCopiedPart& destination, uint32_t plane)
    : SCopiedBytes(source.subresource.GetFormat(), source.rectangle, destination.rectangle, plane) {
    from.width = to.width = std::min(
        ClipToRow(source.subresource, plane, from), ClipToRow(destination.subresource, plane, to));
}

} // namespace D3d
