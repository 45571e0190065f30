#include "d3d9/resources/pending_resolves.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/blit/clear_processor_work.h"
#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"

namespace D3d {

using Dovr3D::CPublicClearProcessor;
using Dovr3D::EDepthOperation;

namespace {

bool Resolve(D3DSUBRESOURCE& subresource, Dovr3D::CResource& hardware) {
    const Dovr3D::SAuxiliaryRecord* auxiliary = hardware.GetAuxiliary();
    if (auxiliary && auxiliary->fastClear->isPending &&
        !subresource.GetResource().IsMultisampled()) {
        return RunClearProcessor(subresource,
            [&](CPublicClearProcessor& processor) { return processor.ResolveFastClear(hardware); });
    }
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

bool NoteMemoryWritten(D3DSUBRESOURCE& subresource) {
    subresource.InvalidateClearMemory();
    // A separate stencil comes with the first view, and by itself takes over nothing.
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
