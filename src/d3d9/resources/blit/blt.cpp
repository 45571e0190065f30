#include "d3d9/resources/blit/blt.h"

#include "d3d9/device/device.h"
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/blit/cpu_transfer.h"
#include "d3d9/resources/blit/multisample_copy.h"
#include "d3d9/resources/blit/staged_transfer.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"
#include "d3d9/state/render/viewport.h"
#include "platform/results.h"
#include "services/event_trace.h"

namespace D3d {

namespace {

SCopiedPart GetSource(const SBlitRequest& request) {
    return {*request.source, request.sourceRectangle};
}

SCopiedPart GetDestination(const SBlitRequest& request) {
    return {*request.destination, request.destinationRectangle};
}

bool IsMultisampled(const D3DSUBRESOURCE* subresource) {
    return subresource->GetResource().IsMultisampled();
}

bool HasEffects(const SBlitRequest& request) {
    return request.colorKey != EBlitColorKey::None || request.mirrorsLeftRight ||
           request.mirrorsUpDown;
}

bool CopiesBytes(const SBlitRequest& request) {
    const auto isArgb = [](const D3DSUBRESOURCE* side) {
        return IsAnyOf(side->GetFormat().format, {D3DDDIFMT_A8R8G8B8, D3DDDIFMT_X8R8G8B8});
    };
    return request.IsPlainCopy() ||
           (request.takesUnusedByteAsAlpha && isArgb(request.source) &&
               isArgb(request.destination) && !HasEffects(request) && !request.IsStretched());
}

bool IsCompressedCube(const D3DSUBRESOURCE& subresource) {
    return subresource.GetResource().GetKind() == EResourceKind::Cube &&
           subresource.GetFormat().IsBlockCompressed();
}

HRESULT ConvertDepth(const SBlitRequest& request) {
    if (request.IsStretched() || IsMultisampled(request.source) ||
        IsMultisampled(request.destination))
        return E_NOTIMPL;
    return ConvertLockableDepth(GetSource(request), GetDestination(request));
}

// Lets a stand-in take the blit in the destination's place, and then hands the blit's rectangle on
// to the destination.
template <class Fill, class HandOn>
HRESULT BltThrough(D3DSUBRESOURCE* standIn, SBlitRequest request, Fill fill, HandOn handOn) {
    if (!standIn)
        return E_OUTOFMEMORY;
    D3DSUBRESOURCE* destination = std::exchange(request.destination, standIn);
    const HRESULT result = fill(request);
    const RECT& area = request.destinationRectangle;
    return result < 0 ? result : handOn(SBlitRequest{standIn, area, destination, area});
}

HRESULT CopyOrFail(const SBlitRequest& request) {
    return CopyMultisampled(request) ? S_OK : E_FAIL;
}

HRESULT BltVideoToVideo(const SBlitRequest& asked) {
    SBlitRequest request = asked;
    if (IsWholeDepthCopy(request) && CopyWholeDepth(request))
        return S_OK;

    // Samples are only copied and averaged; all other blits are done on one sample.
    if (IsMultisampled(request.source)) {
        const bool hasSameSamples =
            request.source->GetResource().GetCreateArgs().MultisampleType ==
            request.destination->GetResource().GetCreateArgs().MultisampleType;
        if (request.IsPlainCopy() && request.source != request.destination &&
            !request.source->GetFormat().IsDepth() &&
            (hasSameSamples || !IsMultisampled(request.destination)))
            return CopyOrFail(request);
        request.source = ResolveToShadow(*request.source);
        if (!request.source)
            return E_OUTOFMEMORY;
    }
    D3DSUBRESOURCE& destination = *request.destination;
    Dovr2DContext& blitContext = *destination.GetResource().GetDevice().GetBlitContext();
    if (!IsMultisampled(&destination))
        return blitContext.Blt(request);
    if (request.IsPlainCopy())
        return CopyOrFail(request);
    // Texels that a colour key leaves out must be in the shadow already.
    return BltThrough(
        request.colorKey == EBlitColorKey::None ? GetMultisampleShadow(destination)
                                                : ResolveToShadow(destination),
        request, [&](const SBlitRequest& first) { return blitContext.Blt(first); }, CopyOrFail);
}

HRESULT Upload(const SBlitRequest& request) {
    const auto upload = IsCompressedCube(*request.source) ? CopyRectCpu : UploadSurface;
    return upload(GetSource(request), GetDestination(request));
}

HRESULT Download(const SBlitRequest& request) {
    const auto download = IsCompressedCube(*request.source) ? CopyRectCpu : DownloadSurface;
    return download(GetSource(request), GetDestination(request));
}

HRESULT BltSystemToVideo(SBlitRequest request) {
    CTraceScope trace(ETraceEvent::BltSystemToVideo);
    if (IsMultisampled(request.source))
        return E_NOTIMPL;
    if (IsLockableDepthFormat(request.source->GetFormat().format))
        return ConvertDepth(request);
    if (CopiesBytes(request)) {
        const HRESULT result = IsMultisampled(request.destination)
                                   ? BltThrough(GetMultisampleShadow(*request.destination), request,
                                         Upload, CopyOrFail)
                                   : Upload(request);
        if (result >= 0)
            return result;
    }
    request.source = RefreshCompanionCopy(*request.source);
    return request.source ? BltVideoToVideo(request) : E_NOTIMPL;
}

HRESULT BltVideoToSystem(SBlitRequest request) {
    CTraceScope trace(ETraceEvent::BltVideoToSystem);
    if (IsMultisampled(request.destination))
        return E_NOTIMPL;
    if (IsLockableDepthFormat(request.destination->GetFormat().format))
        return ConvertDepth(request);
    if (IsMultisampled(request.source))
        request.source = ResolveToShadow(*request.source);
    if (!request.source)
        return E_OUTOFMEMORY;
    if (CopiesBytes(request) && Download(request) >= 0)
        return S_OK;

    // Texels that a colour key leaves out must be in the companion copy already.
    D3DSUBRESOURCE* companion = request.colorKey == EBlitColorKey::None
                                    ? GetCompanionCopy(*request.destination)
                                    : RefreshCompanionCopy(*request.destination);
    if (!companion)
        return E_NOTIMPL;
    return BltThrough(companion, request, BltVideoToVideo, [](const SBlitRequest& last) {
        return CopyRectCpu(GetSource(last), GetDestination(last));
    });
}

HRESULT BltFromBuffer(const SBlitRequest& request) {
    const D3DRESOURCE& buffer = request.source->GetResource();
    const RECT& to = request.destinationRectangle;
    if (buffer.GetKind() != EResourceKind::VertexBuffer || buffer.IsInSystemMemory() ||
        IsMultisampled(request.destination) || !request.IsPlainCopy())
        return E_INVALIDARG;
    return buffer.GetDevice().GetBlitContext()->CopyBufferTo2D(
        *request.source, request.sourceRectangle, *request.destination, {to.left, to.top});
}

} // namespace

HRESULT BltSubresources(SBlitRequest request) {
    const D3DRESOURCE& source = request.source->GetResource();
    const D3DRESOURCE& destination = request.destination->GetResource();
    if (destination.IsBuffer() || IsInsideOut(request.sourceRectangle) ||
        IsInsideOut(request.destinationRectangle))
        return E_INVALIDARG;
    // For a window that is being resized, a program may present more than there is.
    request.Clip();
    if (source.IsBuffer())
        return BltFromBuffer(request);
    if (IsEmpty(request.sourceRectangle) || IsEmpty(request.destinationRectangle))
        return S_OK;

    // Not all copies that follow go through the blit context, which waits by itself.
    CSurfaceTurns& turns = source.GetDevice().GetSurfaceTurns();
    if (!turns.WaitForResourcesOnGpuContext(kMainGpuContext, *request.source, EGpuUse::Read) ||
        !turns.WaitForResourcesOnGpuContext(kMainGpuContext, *request.destination, EGpuUse::Write))
        return E_OUTOFMEMORY;
    if (source.IsInSystemMemory())
        return destination.IsInSystemMemory() ? S_OK : BltSystemToVideo(request);
    return destination.IsInSystemMemory() ? BltVideoToSystem(request) : BltVideoToVideo(request);
}

} // namespace D3d
