#include "d3d9/resources/blit/blit_request.h"

#include <cmath>

#include "d3d9/resources/blit/raw_surface.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/render/viewport.h"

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

// One axis of a rectangle.
struct SRange {
    LONG& begin;
    LONG& end;
};

void ClipAxis(SRange source, LONG sourceSize, SRange destination, LONG destinationSize,
    bool isMirrored, float& beginInset, float& endInset) {
    double from = source.begin, fromEnd = source.end;
    const double to = destination.begin, toEnd = destination.end;
    const double step = (fromEnd - from) / (toEnd - to);
    // A texel is dropped if its middle has nothing to read.
    const auto count = [&](double missing, double outside) {
        return std::max({0.0, std::ceil(missing / step - 0.5), outside});
    };
    const double before = -from, behind = fromEnd - sourceSize;
    const double skipped = count(isMirrored ? behind : before, -to);
    const double dropped = count(isMirrored ? before : behind, toEnd - destinationSize);
    if (skipped + dropped >= toEnd - to) {
        source.end = source.begin = destination.end = destination.begin = 0;
        return;
    }
    destination.begin = LONG(to + skipped);
    destination.end = LONG(toEnd - dropped);

    from += (isMirrored ? dropped : skipped) * step;
    fromEnd -= (isMirrored ? skipped : dropped) * step;
    source.begin = LONG(std::max(std::floor(from), 0.0));
    source.end = LONG(std::min(std::ceil(fromEnd), double(sourceSize)));
    beginInset = float(from - source.begin);
    endInset = float(source.end - fromEnd);
}

} // namespace

bool SBlitRequest::IsStretched() const {
    return !HaveSameSize(sourceRectangle, destinationRectangle) || sourceInset != SBlitInset{};
}

void SBlitRequest::Clip() {
    RECT& from = sourceRectangle;
    RECT& to = destinationRectangle;
    if (IsEmpty(from) || IsEmpty(to)) {
        from = to = {};
        return;
    }
    // A buffer holds rows of the destination's size.
    const RECT room =
        (source->GetResource().IsBuffer() ? destination : source)->GetBlockRectangle();
    const RECT place = destination->GetBlockRectangle();
    ClipAxis({from.left, from.right}, room.right, {to.left, to.right}, place.right,
        mirrorsLeftRight, sourceInset.left, sourceInset.right);
    ClipAxis({from.top, from.bottom}, room.bottom, {to.top, to.bottom}, place.bottom, mirrorsUpDown,
        sourceInset.top, sourceInset.bottom);
}

SCopiedBytes::SCopiedBytes(
    const SCopiedPart& source, const SCopiedPart& destination, uint32_t plane)
    : SCopiedBytes(source.subresource.GetFormat(), source.rectangle, destination.rectangle, plane) {
    from.width = to.width = std::min(
        ClipToRow(source.subresource, plane, from), ClipToRow(destination.subresource, plane, to));
}

} // namespace D3d
