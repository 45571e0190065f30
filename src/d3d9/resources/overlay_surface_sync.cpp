#include "d3d9/resources/overlay_surface_sync.h"

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "services/adapter_flag.h"

namespace D3d {

bool CreateOverlaySemaphores(const D3DRESOURCE& resource) {
    LH_D3DDEVICE& device = resource.GetDevice();
    const bool synchronises =
        device.GetAdapterInfo().IsSet(EAdapterFlag::OverlaySync) && device.GetInterface() >= 9;
    device.GetOverlaySync().SetOverlaySyncMode(synchronises);
    if (!synchronises)
        return true;
    if (!device.GetOverlaySync().CreateOverlaySyncObject())
        return false;

    // A surface is of use even without its two semaphores. isFree is made last, so that a surface
    // which has it has the other one, too.
    for (D3DALLOCATION& allocation : resource.GetAllocations()) {
        D3DALLOCSYNC& sync = allocation.sync;
        if (!sync.isDrawn.Create(device, false) || !sync.isFree.Create(device, true))
            break;
    }
    return true;
}

void DestroyOverlaySemaphores(const D3DRESOURCE& resource) {
    for (D3DALLOCATION& allocation : resource.GetAllocations()) {
        allocation.sync.isFree.Destroy(resource.GetDevice());
        allocation.sync.isDrawn.Destroy(resource.GetDevice());
        allocation.sync = {};
    }
}

bool AcquireOverlaySurface(const D3DSUBRESOURCE& surface, uint32_t gpuContext) {
    LH_D3DDEVICE& device = surface.GetResource().GetDevice();
    D3DALLOCSYNC& sync = surface.GetAllocation().sync;
    if (!sync.isFree.Exists() || !device.GetOverlaySync().GetOverlaySyncMode())
        return true;
    // A surface that is still on the screen is drawn into without a wait. Its signal comes only
    // with the flip to another surface, which may be drawn after this one.
    if (!sync.isFree.Wait(device, device.GetGpuContextHandle(gpuContext)))
        return false;
    sync.isAcquired = true;
    sync.lastGpuContext = gpuContext;
    return true;
}

} // namespace D3d
