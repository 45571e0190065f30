#include "d3d9/resources/blit/multisample_copy.h"

#include "d3d9/resources/blit/clear_processor_work.h"
#include "d3d9/resources/pending_resolves.h"
#include "dovr3d/runtime/resources/resource.h"

namespace D3d {

using namespace Dovr3D;

namespace {

SCopySurface AsCopySurface(const D3DSUBRESOURCE& subresource) {
    return {*subresource.GetDovr3DResource(), subresource.GetFormat().surfaceFormat,
        subresource.GetMipLevel(), subresource.GetCubeFace()};
}

SCopyRectangle AsCopyRectangle(const RECT& area) {
    return {uint32_t(area.left), uint32_t(area.top), uint32_t(area.right), uint32_t(area.bottom)};
}

uint32_t GetSampleCount(const D3DSUBRESOURCE& subresource) {
    return static_cast<const CSurface2DResource*>(subresource.GetDovr3DResource())->sampleCount;
}

template <class Work>
bool Copy(D3DSUBRESOURCE& source, D3DSUBRESOURCE& destination, Work&& work) {
    // The auxiliary surfaces of samples are made with the first view.
    if (!source.GetSamplingView() || !destination.GetSamplingView())
        return false;
    const bool isCopied = RunClearProcessor(destination, work);
    source.MarkUsed(EGpuUse::Read);
    destination.InvalidateClearMemory();
    return isCopied;
}

} // namespace

bool ResolveSubresource(D3DSUBRESOURCE& source, D3DSUBRESOURCE& destination) {
    return ResolveIntoMemory(source) && ResolveIntoMemory(destination) &&
           Copy(source, destination, [&](CPublicClearProcessor& processor) {
               if (source.GetFormat().IsDepth()) {
                   return processor.CopyTextureToDepth(*destination.GetDovr3DResource(),
                       destination.GetFormat().surfaceFormat, *source.GetDovr3DResource(),
                       source.GetFormat().surfaceFormat);
               }
               return processor.CopyMipLevel(AsCopySurface(destination), AsCopySurface(source));
           });
}

bool CopyMultisampled(const SBlitRequest& request) {
    D3DSUBRESOURCE& source = *request.source;
    D3DSUBRESOURCE& destination = *request.destination;
    const auto copy = GetSampleCount(source) == 1 ? &CPublicClearProcessor::StretchCopyRectangle
                      : GetSampleCount(destination) == 1
                          ? &CPublicClearProcessor::ResolveRectangle
                          : &CPublicClearProcessor::CopyMultisampledRectangle;
    return ResolveIntoMemory(source) && ResolveIntoMemory(destination) &&
           Copy(source, destination, [&](CPublicClearProcessor& processor) {
               return (processor.*copy)(AsCopySurface(destination),
                   AsCopyRectangle(request.destinationRectangle), AsCopySurface(source),
                   AsCopyRectangle(request.sourceRectangle));
           });
}

bool IsWholeDepthCopy(const SBlitRequest& request) {
    const auto isWholeSurface = [](const D3DSUBRESOURCE& side, const RECT& rectangle) {
        return side.GetResource().GetKind() == EResourceKind::Surface &&
               rectangle == side.GetRectangle();
    };
    const D3DSUBRESOURCE& source = *request.source;
    const D3DSUBRESOURCE& destination = *request.destination;
    return source.GetFormat().IsDepth() && request.IsPlainCopy() && &source != &destination &&
           isWholeSurface(source, request.sourceRectangle) &&
           isWholeSurface(destination, request.destinationRectangle) &&
           source.GetMipLevel() == destination.GetMipLevel();
}

bool CopyWholeDepth(const SBlitRequest& request) {
    D3DSUBRESOURCE& source = *request.source;
    return Copy(source, *request.destination, [&](CPublicClearProcessor& processor) {
        return processor.CopyDepthStencilSubresource(*request.destination->GetDovr3DResource(),
            source.GetMipLevel(), source.GetFormat().bitsPerPixel, *source.GetDovr3DResource());
    });
}

} // namespace D3d
