// The GPU keeps a part of what it draws outside a surface's own memory: the colour of a fast clear,
// the hierarchical depth, the separate stencil. Whoever reads that memory (the processor, a blit,
// the display, a sampler) has it brought up to date first; whoever writes it says so afterwards.
#pragma once

#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/resource.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"

namespace D3d {

class D3DSUBRESOURCE;

// Brings the subresource's memory up to date. False when the hardware layer could not, or when a
// batch with a part of the work was lost.
[[nodiscard]] bool ResolveIntoMemory(D3DSUBRESOURCE& subresource);

// Whether a surface was cleared fast, and its memory lacks the colour.
inline bool IsColorClearPending(const Dovr3D::CResource& surface) {
    const Dovr3D::SAuxiliaryRecord* auxiliary = surface.GetAuxiliary();
    return auxiliary && auxiliary->fastClear->isPending;
}
// Whether a texture's memory may lack what the sampler needs. Every draw asks this for each of its
// textures, so it has to be cheap.
inline bool MayNeedResolveForSampling(const Dovr3D::CResource& texture) {
    const Dovr3D::SDepthLevelRecord* firstLevel = texture.GetDepthLevels();
    return IsColorClearPending(texture) || (firstLevel && firstLevel->state->isFastClearPending);
}
// Brings a texture's memory up to date for the sampler, which reads no stencil. `texture` is its
// first subresource. False when the hardware layer could not; a lost batch counts for nothing, as
// draws have nobody to tell.
[[nodiscard]] bool ResolveForSampling(D3DSUBRESOURCE& texture);

// After a write into the subresource's memory: makes anew from it what the GPU keeps outside. False
// when that fails for the stencil; the hierarchical depth can wait for the next draw.
[[nodiscard]] bool NoteMemoryWritten(D3DSUBRESOURCE& subresource);

} // namespace D3d
