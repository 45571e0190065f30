#include "d3d9/resources/pending_resolves.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/blit/clear_processor_work.h"
#include "d3d9/resources/resource.h"

namespace D3d {

using Dovr3D::CPublicClearProcessor;
using Dovr3D::EDepthOperation;

namespace {

bool ResolveColorClear(const D3DSUBRESOURCE& subresource, Dovr3D::CResource& hardware) {
    return RunClearProcessor(subresource,
        [&](CPublicClearProcessor& processor) { return processor.ResolveFastClear(hardware); });
}

bool Resolve(D3DSUBRESOURCE& subresource, Dovr3D::CResource& hardware) {
    if (IsColorClearPending(hardware))
        return ResolveColorClear(subresource, hardware);
    const auto resolve = [&](EDepthOperation operation) {
        return RunClearProcessor(subresource, [&](CPublicClearProcessor& processor) {
            return processor.ResolveDepthSubresource(
                hardware, subresource.GetMipLevel(), operation);
        });
    };
    return !hardware.GetDepthLevels() ||
           (resolve(EDepthOperation::ResolveDepth) && resolve(EDepthOperation::ExpandStencil));
}

} // namespace

bool ResolveIntoMemory(D3DSUBRESOURCE& subresource) {
    Dovr3D::CResource* hardware = subresource.GetDovr3DResource();
    if (!hardware)
        return true;
    const CBatchWatch batches(subresource.GetResource().GetDevice());
    return Resolve(subresource, *hardware) && !batches.HasLostBatch();
}

bool ResolveForSampling(D3DSUBRESOURCE& texture) {
    Dovr3D::CResource& hardware = *texture.GetDovr3DResource();
    if (IsColorClearPending(hardware))
        return ResolveColorClear(texture, hardware);
    const LH_D3DCONTEXT& context = *texture.GetResource().GetDevice().GetContext();
    Dovr3D::CSurfaceState* view = texture.GetSamplingView();
    if (!view || !context.GetHardwareContext().GetClearProcessor()->IsFastClearPending(*view))
        return true;
    return RunClearProcessor(texture, [&](CPublicClearProcessor& processor) {
        return processor.ResolveDepthView(*view, EDepthOperation::ResolveDepth);
    });
}

bool NoteMemoryWritten(D3DSUBRESOURCE& subresource) {
    subresource.InvalidateClearMemory();
    // The separate stencil is made with the surface's first view, and doesn't take over by itself
    // what the memory holds. So a surface with stencil gets its first view here, if need be.
    const Dovr3D::CResource* hardware = subresource.GetDovr3DResource();
    const bool hasStencil = subresource.GetFormat().surfaceFormat == Dovr3D::ESurfaceFormat::D24S8;
    if (!hardware || !(hardware->GetDepthLevels() || hasStencil))
        return true;
    Dovr3D::CSurfaceState* view = subresource.GetSamplingView();
    if (!view)
        return false;
    (void)RunClearProcessor(subresource, [&](CPublicClearProcessor& processor) {
        processor.MarkDepthStale(*view, EDepthOperation::ResolveHierarchy);
        return processor.ResolveDepthView(*view, EDepthOperation::ResolveHierarchy);
    });
    return RunClearProcessor(subresource, [&](CPublicClearProcessor& processor) {
        return processor.ResolveDepthView(*view, EDepthOperation::TileStencil);
    });
}

} // namespace D3d
