/*
 * Turns the kinds of work noted in pending_ into marks on the surfaces and textures that the work
 * uses. Each flush clears its own bits and leaves the others for later. Marks go to whatever is
 * bound at that moment, so a flush must come before the bindings change.
 */
#include "d3d9/resources/binding/gpu_usage.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/textures/texture_stages.h"
#include "d3d9/state/vertex/vertex_processor.h"

namespace D3d {

void CGpuUsage::MarkBuffers() const {
    context_.GetVertexProcessor().MarkBuffersRead();
}

void CGpuUsage::FlushTargetMarks() {
    const uint32_t work = pending_ & (GpuWork::kWritesTargets | GpuWork::kWritesDepth);
    if (!work)
        return;
    pending_ &= ~work;
    const CTargetBindings& targets = context_.GetTargets();
    for (uint32_t slot = 0; slot < CTargetBindings::kMaxTargetCount; ++slot) {
        const D3DSUBRESOURCE* target = targets.GetRenderTarget(slot);
        // Work that writes only depth reaches this loop too, and must not mark the targets as
        // written.
        if (target && (work & GpuWork::kWritesTargets))
            target->MarkUsed(EGpuUse::ReadOrWrite);
    }
    // A draw that writes no depth may still test it.
    if (const D3DSUBRESOURCE* depth = targets.GetDepthStencil())
        depth->MarkUsed(work & GpuWork::kWritesDepth ? EGpuUse::ReadOrWrite : EGpuUse::Read);
}

void CGpuUsage::FlushTextureMarks() {
    if (!(pending_ & GpuWork::kReadsTextures))
        return;
    pending_ &= ~GpuWork::kReadsTextures;
    // Marks whole resources, not single surfaces; empty stages are null and are passed over.
    for (const D3DRESOURCE* texture : context_.GetTextureStages().GetValidatedTextures()) {
        if (texture)
            texture->MarkUsed(EGpuUse::Read);
    }
}

} // namespace D3d
