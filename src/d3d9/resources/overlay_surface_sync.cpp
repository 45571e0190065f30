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

    // A surface without semaphores is still of use.
    for (D3DALLOCATION& allocation : resource.GetAllocations()) {
        D3DALLOCSYNC& sync = allocation.sync;
        if (!sync.isFree.Create(device, true) || !sync.isDrawn.Create(device, false))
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

void AcquireOverlaySurface(const D3DSUBRESOURCE& surface) {
    AcquireOverlaySurface(surface, kMainGpuContext);
}

void AcquireOverlaySurface(const D3DSUBRESOURCE& surface, uint32_t gpuContext) {
    LH_D3DDEVICE& device = surface.GetResource().GetDevice();
    D3DALLOCSYNC& sync = surface.GetAllocation().sync;
    if (!sync.isFree.Exists() || !device.GetOverlaySync().GetOverlaySyncMode())
        return;
    // What is still on the screen is drawn into at once: the signal comes with the flip to another
    // surface, which may be drawn behind this one.
    sync.isFree.Wait(device, device.GetGpuContextHandle(gpuContext));
    sync.isAcquired = true;
    sync.lastGpuContext = gpuContext;
}

} // namespace D3d
