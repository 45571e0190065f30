/*
 * Answers the runtime's calls for blits, buffer copies and fills. Each entry hands its work to
 * RunGpuEntry together with a failure code of its own, and the helpers above turn handles and
 * indices into subresources and check the arguments. Blits go on to BltSubresources, buffer copies
 * lock the source and upload its bytes, and both kinds of fill share one template that ends in the
 * blit context.
 */
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/blit/blt.h"
#include "d3d9/resources/blit/staged_transfer.h"
#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/present/present.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"
#include "d3d9/state/render/viewport.h"

namespace D3d {

namespace {

// Null for a null handle as well as for an index that doesn't exist, so callers need only one
// check.
D3DSUBRESOURCE* FindSubresource(HANDLE resource, uint32_t index) {
    return resource ? D3DRESOURCE::FromHandle(resource)->FindSubresource(index) : nullptr;
}

HRESULT BltAsAsked(const D3DDDIARG_BLT& arguments) {
    using Flags = D3DDDI_BLTFLAGS;
    const uint32_t flags = arguments.Flags.Value;
    // Without the Point flag the filter is linear. The unused byte is taken as alpha if no flag is
    // set at all or if Rotate is among them; with Point alone it isn't.
    SBlitRequest request = {
        .source = FindSubresource(arguments.hSrcResource, arguments.SrcSubResourceIndex),
        .sourceRectangle = arguments.SrcRect,
        .destination = FindSubresource(arguments.hDstResource, arguments.DstSubResourceIndex),
        .destinationRectangle = arguments.DstRect,
        .filter = flags & Flags::Point ? EBlitFilter::Point : EBlitFilter::Linear,
        .mirrorsLeftRight = (flags & Flags::MirrorLeftRight) != 0,
        .mirrorsUpDown = (flags & Flags::MirrorUpDown) != 0,
        .takesUnusedByteAsAlpha = !flags || (flags & Flags::Rotate)};
    if (!request.source || !request.destination)
        return E_INVALIDARG;
    if (flags & (Flags::SrcColorKey | Flags::DstColorKey)) {
        // If both flags are set, the source key wins. The key is read in the format of the surface
        // that it is compared with.
        const bool isOfSource = flags & Flags::SrcColorKey;
        request.colorKey = isOfSource ? EBlitColorKey::Source : EBlitColorKey::Destination;
        request.keyTexel = {arguments.ColorKey,
            (isOfSource ? request.source : request.destination)->GetFormat().surfaceFormat};
    }
    const HRESULT result = BltSubresources(request);
    // The frame ends even if the blit failed; the result is passed on afterwards.
    if (flags & Flags::EndPresentToDwm)
        MarkEndOfFrame();
    return result;
}

HRESULT CopyBuffer(const D3DDDIARG_BUFFERBLT& arguments) {
    D3DSUBRESOURCE* source = FindSubresource(arguments.hSrcResource, 0);
    D3DSUBRESOURCE* destination = FindSubresource(arguments.hDstResource, 0);
    // The source may be in system memory, since it is read through a lock; the destination may
    // not.
    if (!source || !destination || !source->GetResource().IsBuffer() ||
        !destination->GetResource().IsBuffer() || destination->GetResource().IsInSystemMemory())
        return E_FAIL;
    // Held in 64 bits so that the sums below can't wrap: an offset of 0xFFFFFFF0 and a size of
    // 0x20 give 0x100000010, which is refused, and not 0x10.
    const uint64_t size = arguments.SrcRange.Size;
    if (arguments.SrcRange.Offset + size > source->GetWidth() ||
        arguments.DstOffset + size > destination->GetWidth())
        return E_INVALIDARG;
    if (!size)
        return S_OK;
    // The lock must last until UploadBytes has read from the address, and is let go when the
    // function returns.
    const CScopedLock lock(*source, D3DDDICB_LOCKFLAGS::ReadOnly);
    if (!lock)
        return E_FAIL;
    return UploadBytes(source->GetAddress() + arguments.SrcRange.Offset, *destination,
        arguments.DstOffset, arguments.SrcRange.Size);
}

// The arguments for colour and depth name their target and rectangle alike; only the value
// differs, so the entries pass it separately.
template <class Arguments>
HRESULT Fill(LH_D3DDEVICE& device, const Arguments& arguments, uint32_t value) {
    D3DSUBRESOURCE* target = FindSubresource(arguments.hResource, arguments.SubResourceIndex);
    if (!target)
        return E_INVALIDARG;
    if (target->GetResource().IsInSystemMemory())
        return E_NOTIMPL;
    // Has to come before the intersection, which could turn such a rectangle into an empty one and
    // so into a success.
    if (IsInsideOut(arguments.DstRect))
        return E_INVALIDARG;
    // The blit context refuses rectangles that reach outside the surface, so they are clipped
    // here; one that lies wholly outside has nothing to fill and succeeds.
    const RECT area = Intersect(arguments.DstRect, target->GetBlockRectangle());
    if (IsEmpty(area))
        return S_OK;
    return device.GetBlitContext()->ColorFill(*target, area, value);
}

} // namespace

HRESULT Blt(HANDLE device, const D3DDDIARG_BLT* arguments) {
    return RunGpuEntry(ETraceEvent::Blt, E_OUTOFMEMORY, device, arguments,
        [&](LH_D3DDEVICE&) { return BltAsAsked(*arguments); });
}

HRESULT BufBlt(HANDLE device, const D3DDDIARG_BUFFERBLT* arguments) {
    return RunGpuEntry(ETraceEvent::BufBlt, E_FAIL, device, arguments,
        [&](LH_D3DDEVICE&) { return CopyBuffer(*arguments); });
}

HRESULT ColorFill(HANDLE device, const D3DDDIARG_COLORFILL* arguments) {
    return RunGpuEntry(ETraceEvent::ColorFill, E_OUTOFMEMORY, device, arguments,
        [&](LH_D3DDEVICE& owner) { return Fill(owner, *arguments, arguments->Color); });
}

// Takes the same path as ColorFill. For a depth format the blit context writes the value
// unconverted.
HRESULT DepthFill(HANDLE device, const D3DDDIARG_DEPTHFILL* arguments) {
    return RunGpuEntry(ETraceEvent::DepthFill, E_INVALIDARG, device, arguments,
        [&](LH_D3DDEVICE& owner) { return Fill(owner, *arguments, arguments->Depth); });
}

} // namespace D3d
