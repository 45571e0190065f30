/*
 * Turns the kinds of the declared writable views into the fences of a sync message.
 */
#include "dovr3d/compiler/decomposers/serial_stage_decomposer.h"

#include "dovr3d/compiler/lir/common/sync_instruction.h"

namespace Dovr3D {

void CSerialStageDecomposer::FenceViews(
    CVorn7CommonSyncInstruction& sync, bool fencesGroupMemory) const {
    // Typed resources are written through the render cache.
    bool hasTyped = false;
    bool hasUntyped = false;
    const CShaderResourceDecl& views = GetShaderData().writableResources;
    for (const uint32_t reg : views.GetDeclaredIndices())
        (IsTyped(views.GetRecord(reg).returnKind) ? hasTyped : hasUntyped) = true;
    sync.SetRenderCacheFence(hasTyped);
    sync.SetDataCacheFence(hasUntyped || fencesGroupMemory);
    // A commit is asked for only if views of both kinds are declared. Group memory adds a data
    // cache fence, but does not count here.
    sync.SetFenceCommit(hasTyped && hasUntyped);
}

} // namespace Dovr3D
