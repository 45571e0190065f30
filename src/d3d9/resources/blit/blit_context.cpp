/*
 * Carries out blits, buffer uploads and fills on the GPU. The public calls check rectangles and
 * formats first, answer S_OK for empty areas, prepare the surfaces, draw with one of the blitters
 * and then mark what was used; CopySurfaces only draws. Blt sends plain copies plane by plane to
 * the copier and everything else to the transferer. A destination key is split into two further
 * calls of Blt, and a blit within one surface may read from a companion copy instead.
 */
#include "d3d9/resources/blit/blit_context.h"

#include "containers/release.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/pending_resolves.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"
#include "d3d9/state/render/viewport.h"
#include "dovr3d/runtime/resources/resource.h"
#include "platform/results.h"

namespace D3d {

namespace {

bool IsDrawable(const D3DSUBRESOURCE& subresource, const RECT& rectangle) {
    const D3DRESOURCE& resource = subresource.GetResource();
    return !resource.IsInSystemMemory() && !resource.IsBuffer() && subresource.Contains(rectangle);
}

bool HaveSameFormat(const D3DSUBRESOURCE& a, const D3DSUBRESOURCE& b) {
    const SFormat& first = a.GetFormat();
    const SFormat& second = b.GetFormat();
    // The surface format can't tell planar and unknown formats apart, so these are compared by the
    // format of the interface. Others are the same if the hardware sees them alike, whatever they
    // are called.
    if (first.IsPlanar() || first.surfaceFormat == ESurfaceFormat::Unknown)
        return first.format == second.format;
    return first.surfaceFormat == second.surfaceFormat;
}

// Whether the GPU can do a blit that is no plain copy.
bool CanBeSampledAndDrawn(const SBlitRequest& request) {
    const SFormat& from = request.source->GetFormat();
    const SFormat& to = request.destination->GetFormat();
    if (from.surfaceFormat == ESurfaceFormat::Unknown)
        return false;
    if (to.IsPlanar())
        return from.layout == to.layout;
    // A destination outside the copyable formats must have the source's format and no compressed
    // blocks, and only depth may be stretched then.
    return IsCopyableFormat(to.surfaceFormat) ||
           (HaveSameFormat(*request.source, *request.destination) && !to.IsBlockCompressed() &&
               (to.IsDepth() || !request.IsStretched()));
}

// Rectangles that touch count as overlapping, for a filter reaches over the edge.
bool ReadsWhatItWrites(const SBlitRequest& request) {
    const RECT& from = request.sourceRectangle;
    const RECT& to = request.destinationRectangle;
    // With `>=` and `<=`, a source from 0 to 64 and a destination from 64 to 128 in the same rows
    // overlap at 64.
    return request.source == request.destination && from.right >= to.left &&
           from.left <= to.right && from.top <= to.bottom && from.bottom >= to.top;
}

// Waits for other GPU contexts. Called before the GPU reads or writes a surface.
bool Prepare(D3DSUBRESOURCE& surface, EGpuUse use) {
    // The resolve comes after the wait, since it works on the same surface. If either fails, the
    // callers draw nothing and answer E_OUTOFMEMORY.
    return surface.GetResource().GetDevice().GetSurfaceTurns().WaitForResourcesOnGpuContext(
               kMainGpuContext, surface, use) &&
           ResolveIntoMemory(surface);
}

// Notes a step that has drawn into the destination, and answers its result.
HRESULT NoteDrawn(D3DSUBRESOURCE& destination, HRESULT result) {
    // Marked even when the step failed, for some planes may have been drawn by then. An earlier
    // failure keeps its own code; E_OUTOFMEMORY replaces only a success whose writing could not be
    // noted.
    destination.MarkUsed(EGpuUse::Write);
    return NoteMemoryWritten(destination) || result < 0 ? result : E_OUTOFMEMORY;
}

} // namespace

// The filter isn't asked for, since without stretching there is nothing to filter.
bool SBlitRequest::IsPlainCopy() const {
    return !IsStretched() && colorKey == EBlitColorKey::None && !mirrorsLeftRight &&
           !mirrorsUpDown && rotation == D3DDDI_ROTATION_IDENTITY &&
           HaveSameFormat(*source, *destination);
}

Dovr2DContext* Dovr2DContext::Create(LH_D3DCONTEXT& context) {
    auto* blitContext = new Dovr2DContext(context);
    // Destroy takes the pointer by reference, so a failed Initialize ends in a null result, just
    // as a failed allocation does.
    if (blitContext && !blitContext->pipeline_.Initialize())
        Destroy(blitContext);
    return blitContext;
}

void Dovr2DContext::Destroy(Dovr2DContext*& blitContext) {
    Ktl::SafeDelete(blitContext);
}

HRESULT Dovr2DContext::Blt(const SBlitRequest& asked) {
    SBlitRequest request = asked;
    D3DSUBRESOURCE& destination = *request.destination;
    // A plain copy moves bytes and needs no format that can be sampled, so formats are checked
    // only for the rest. Requests with empty rectangles go through these checks too.
    if (!IsDrawable(*request.source, request.sourceRectangle) ||
        !IsDrawable(destination, request.destinationRectangle) ||
        (!request.IsPlainCopy() && !CanBeSampledAndDrawn(request)))
        return E_INVALIDARG;
    if (IsEmpty(request.sourceRectangle) || IsEmpty(request.destinationRectangle))
        return S_OK;
    // The recursion ends after one level: BltWhereKeyed calls back with no key first and with a
    // source key second.
    if (request.colorKey == EBlitColorKey::Destination)
        return BltWhereKeyed(request);

    if (ReadsWhatItWrites(request)) {
        if (destination.GetResource().GetKind() != EResourceKind::Surface ||
            destination.GetFormat().IsVideoFourCc())
            return E_INVALIDARG;
        // From here on the copy is the source, for the wait, the blit and the marks alike. Null
        // falls into the check below.
        request.source = RefreshCompanionCopy(destination);
    }
    if (!request.source || !Prepare(*request.source, EGpuUse::Read) ||
        !Prepare(destination, EGpuUse::Write))
        return E_OUTOFMEMORY;

    const HRESULT result = request.IsPlainCopy() ? Copy2D(request) : transferer_.Transfer(request);
    request.source->MarkUsed(EGpuUse::Read);
    // The tag comes from the source that was asked for, because request.source may be the
    // companion copy by now.
    destination.GetResource().SetContentTag(asked.source->GetResource().GetContentTag());
    return NoteDrawn(destination, result);
}

// Copies everything, and then brings back the old texels except those that have the key's colour.
HRESULT Dovr2DContext::BltWhereKeyed(const SBlitRequest& asked) {
    // Checked before anything is drawn, so that a refused request leaves the destination as it
    // was.
    if (const HRESULT result = CFormatTransferer::Validate(asked); result < 0)
        return result;
    // Must be taken before the first Blt, which overwrites these texels.
    D3DSUBRESOURCE* before = RefreshCompanionCopy(*asked.destination);
    if (!before)
        return E_OUTOFMEMORY;
    SBlitRequest copy = asked;
    copy.colorKey = EBlitColorKey::None;
    const HRESULT result = Blt(copy);
    const RECT& area = asked.destinationRectangle;
    // The second blit skips old texels that match the key, so the new ones stay there; everywhere
    // else the old ones return. Both rectangles are the destination's, since the copy has the same
    // layout.
    return result < 0 ? result
                      : Blt({.source = before,
                            .sourceRectangle = area,
                            .destination = asked.destination,
                            .destinationRectangle = area,
                            .colorKey = EBlitColorKey::Source,
                            .keyTexel = asked.keyTexel});
}

HRESULT Dovr2DContext::Copy2D(const SBlitRequest& request) {
    const SFormat& format = request.source->GetFormat();
    HRESULT result = S_OK;
    // Each plane has its own byte rectangles, and the first failure ends the loop.
    for (uint32_t plane = 0; result >= 0 && plane < format.GetPlaneCount(); ++plane) {
        const SCopiedBytes bytes(
            format, request.sourceRectangle, request.destinationRectangle, plane);
        result = CopySurfaces(SRawSurface::Of(*request.source, bytes.from, 0, plane),
            SRawSurface::Of(*request.destination, bytes.to, 0, plane));
    }
    return result;
}

// Neither waits nor marks; Copy2D and CopyBufferTo2D rely on their callers or themselves for both.
HRESULT Dovr2DContext::CopySurfaces(const SRawSurface& source, const SRawSurface& destination) {
    return copier_.Copy(source, destination) ? S_OK : E_OUTOFMEMORY;
}

HRESULT Dovr2DContext::CopyBufferTo2D(
    D3DSUBRESOURCE& buffer, const RECT& from, D3DSUBRESOURCE& destination, const POINT& to) {
    const SFormat& format = destination.GetFormat();
    // The width of a buffer is its size in bytes, so 1048576 bytes for 256 rows give a pitch of
    // 4096. A pitch shorter than a row of the destination is refused below.
    const uint32_t pitch = buffer.GetWidth() / destination.GetHeight();
    if (!IsDrawable(destination, from) || !IsCopyableFormat(format.surfaceFormat) ||
        pitch < GetBytesOf(format, destination.GetRectangle()).width)
        return E_INVALIDARG;
    if (IsEmpty(from))
        return S_OK;
    if (!Prepare(destination, EGpuUse::Write))
        return E_OUTOFMEMORY;

    // Only the offset between the corners matters: from (10, 20) to (0, 0) moves the rectangle by
    // (-10, -20) and keeps its size.
    const SCopiedBytes bytes(
        format, from, Move(from, {to.x - from.left, to.y - from.top}), kLumaPlane);
    SRawSurface rows = SRawSurface::Over(*buffer.GetDovr3DResource(), buffer.GetRingOffset(), pitch,
        format.GetUnitSize(), bytes.from);
    const HRESULT result =
        CopySurfaces(rows, SRawSurface::Of(destination, bytes.to, 0, kLumaPlane));
    // The surface laid over the buffer comes with a reference of its own, which must be held until
    // the copy is recorded.
    Dovr3D::SafeRelease(rows.resource);
    buffer.MarkUsed(EGpuUse::Read);
    return NoteDrawn(destination, result);
}

HRESULT Dovr2DContext::ColorFill(D3DSUBRESOURCE& target, const RECT& rectangle, uint32_t color) {
    if (!IsDrawable(target, rectangle))
        return E_INVALIDARG;
    if (IsEmpty(rectangle))
        return S_OK;
    // If the runtime refuses this batch, the fill can go on all the same. The entry that asked for
    // the fill reports the loss (CBatchWatch).
    if (target.IsBusy(EGpuUse::Read))
        (void)target.GetResource().GetDevice().Flush();
    // A fill has no source whose tag it could take over. The old tag goes before Prepare, so it is
    // gone even if the fill then fails.
    target.GetResource().SetContentTag(0);
    if (!Prepare(target, EGpuUse::Write))
        return E_OUTOFMEMORY;
    return NoteDrawn(target, Fill(target, rectangle, color) ? S_OK : E_OUTOFMEMORY);
}

bool Dovr2DContext::Fill(D3DSUBRESOURCE& target, const RECT& rectangle, uint32_t color) {
    const SFormat& format = target.GetFormat();
    if (format.IsPlanar()) {
        const uint32_t luma = color >> 16 & 0xFF, blue = color >> 8 & 0xFF, red = color & 0xFF;
        // For the colour 0xFF1080F0 luma is 0x10, blue 0x80 and red 0xF0. The second plane gets
        // 0xF080: two-byte elements store both values, one-byte elements only the lowest, and red
        // then comes from the third plane.
        const uint32_t bytes[kMaxPlaneCount] = {luma, blue | red << 8, red};
        bool isFilled = true;
        for (uint32_t plane = 0; plane < format.GetPlaneCount(); ++plane)
            isFilled = isFilled && FillRaw(target, rectangle, plane, bytes[plane]);
        return isFilled;
    }
    if (format.IsDepth())
        return FillRaw(target, rectangle, kLumaPlane, color);
    if (format.IsVideoFourCc() || IsAnyOf(format.format, {D3DDDIFMT_A8, D3DDDIFMT_P8}))
        return FillRaw(
            target, rectangle, kLumaPlane, ConvertFillColor(color, format.surfaceFormat));
    // The origin is needed because a cube face may begin inside its tile.
    return IsCopyableFormat(format.surfaceFormat) &&
           filler_.Fill(target.GetSamplingView(), rectangle, color,
               GetDrawingOrigin(pipeline_.GetContext(), target));
}

// Fills elements with one value, which is the lowest of `bytes`, as many as an element has.
bool Dovr2DContext::FillRaw(
    const D3DSUBRESOURCE& target, const RECT& rectangle, uint32_t plane, uint32_t bytes) {
    const SRawSurface raw =
        SRawSurface::Of(target, GetBytesOf(target.GetFormat(), rectangle, plane), 0, plane);
    // The view has one texel per element, so that its channels are the element's bytes.
    const ESurfaceFormat format = raw.elementSize == 1   ? ESurfaceFormat::R8Unorm
                                  : raw.elementSize == 2 ? ESurfaceFormat::R8G8Unorm
                                                         : ESurfaceFormat::R8G8B8A8Unorm;
    const CView view = raw.CreateView(pipeline_.GetProcessor(), format);
    // The filler takes red from bits 16 to 23, but the lowest byte has to land in the first
    // channel, so the first and third bytes change places: 0x0000F080 becomes 0x0080F000, which
    // stores 0x80 and then 0xF0.
    const uint32_t firstAsRed = (bytes & 0xFF00FF00) | (bytes & 0xFF) << 16 | (bytes >> 16 & 0xFF);
    return view && filler_.Fill(view.Get(), raw.GetRectangle(), firstAsRed);
}

} // namespace D3d
