#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/queries/query_resource.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/kernel_handles.h"
#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/overlay_surface_sync.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_cache.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"
#include "d3d9/resources/resource_lifetime.h"
#include "d3d9/state/textures/texture_stages.h"
#include "d3d9/state/vertex/vertex_processor.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"

namespace D3d {

namespace {

// Removes the resource from all that the application has set.
void Detach(D3DRESOURCE& resource) {
    DetachQuery(resource);
    AbandonLocks(resource);
    resource.GetDevice().ForgetResource(resource);
    if (LH_D3DCONTEXT* context = resource.GetDevice().GetContext()) {
        context->GetGpuUsage().FlushMarks();
        context->GetTextureStages().UnbindResource(resource);
        context->GetTargets().UnbindResource(resource);
        context->GetVertexProcessor().UnbindResource(resource);
    }
}

// Submits the batch if that lists the resource, because the runtime refuses a batch that lists an
// allocation which is gone. If the runtime refuses the batch now, nothing lists the resource any
// more either. State that was only prepared lists allocations too, although no draw has marked
// them.
void SubmitWorkOn(const D3DRESOURCE& resource) {
    if (resource.IsAnySubresourceBusy(EGpuUse::ReadOrWrite))
        (void)resource.GetDevice().Flush();
    const LH_D3DCONTEXT* context = resource.GetDevice().GetContext();
    if (!context)
        return;
    const Dovr3D::CContext& hardware = context->GetHardwareContext();
    if (std::ranges::any_of(resource.GetAllocations(), [&](const D3DALLOCATION& allocation) {
            return hardware.GetResourceManager()->IsListed(allocation.GetHandle());
        }))
        (void)hardware.GetCommandTransport()->Flush();
}

HRESULT Deallocate(const D3DRESOURCE& resource) {
    LH_D3DDEVICE& device = resource.GetDevice();
    for (D3DALLOCATION& allocation : resource.GetAllocations())
        allocation.ring.Close(resource, allocation.lockHandle);

    HRESULT result = S_OK;
    const CKernelHandles handles(resource);
    if (handles.IsWhole() || resource.GetRuntimeHandle()) {
        result =
            device.DeallocateCb({resource.GetRuntimeHandle(), handles.GetCount(), handles.Get()});
    } else {
        for (const D3DALLOCATION& allocation : resource.GetAllocations())
            result = std::min(result, device.DestroyAllocation(allocation.GetHandle()));
    }
    for (D3DALLOCATION& allocation : resource.GetAllocations())
        allocation.SetHandle(0);
    return result;
}

} // namespace

HRESULT DestroyResourceNow(D3DRESOURCE* resource) {
    if (!resource)
        return S_OK;
    Detach(*resource);
    const bool hasMemory = !resource->IsInSystemMemory();
    if (hasMemory)
        SubmitWorkOn(*resource);
    for (D3DSUBRESOURCE& subresource : resource->GetSubresources())
        subresource.ReleaseViews();
    HRESULT result = hasMemory ? Deallocate(*resource) : S_OK;

    DestroyOverlaySemaphores(*resource);
    const D3DRESOURCE::SStandIns standIns = std::exchange(resource->GetStandIns(), {});
    for (D3DRESOURCE* standIn : {standIns.companionCopy, standIns.rotationPartner,
             standIns.multisampleShadow, standIns.wholePicture})
        result = std::min(result, DestroyResourceNow(standIn));
    D3DRESOURCE::Release(resource);
    return result;
}

HRESULT DestroyResource(HANDLE device, HANDLE handle) {
    return RunResourceEntry(
        ETraceEvent::DestroyResource, S_OK, device, handle, [&](LH_D3DDEVICE& owner) {
            D3DRESOURCE& resource = *D3DRESOURCE::FromHandle(handle);
            CResourceCache& cache = *owner.GetResourceCache();
            if (resource.GetRuntimeHandle() || resource.IsRotated() ||
                !cache.Accepts(resource.GetCreateArgs()))
                return DestroyResourceNow(&resource);
            Detach(resource);
            return cache.Park(resource);
        });
}

} // namespace D3d
