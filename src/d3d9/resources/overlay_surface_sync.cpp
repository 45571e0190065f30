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
        sync.firstSemaphore = device.CreateSemaphore(1, 1);
        sync.secondSemaphore = sync.firstSemaphore ? device.CreateSemaphore(1, 0) : 0;
        if (!sync.secondSemaphore)
            break;
    }
    return true;
}

void DestroyOverlaySemaphores(const D3DRESOURCE& resource) {
    for (D3DALLOCATION& allocation : resource.GetAllocations()) {
        const D3DALLOCSYNC sync = std::exchange(allocation.sync, {});
        for (const D3DKMT_HANDLE semaphore : {sync.firstSemaphore, sync.secondSemaphore}) {
            if (semaphore)
                resource.GetDevice().DestroySemaphore(semaphore);
        }
    }
}

void AcquireOverlaySurface(const D3DSUBRESOURCE& surface) {
    AcquireOverlaySurface(surface, kMainGpuContext);
}

void AcquireOverlaySurface(const D3DSUBRESOURCE& surface, uint32_t gpuContext) {
    LH_D3DDEVICE& device = surface.GetResource().GetDevice();
    D3DALLOCSYNC& sync = surface.GetAllocation().sync;
    if (!sync.firstSemaphore || !device.GetOverlaySync().GetOverlaySyncMode())
        return;
    if (!std::exchange(sync.isAcquired, true))
        device.WaitForSemaphore(device.GetGpuContextHandle(gpuContext), sync.firstSemaphore);
    sync.lastGpuContext = gpuContext;
}

} // namespace D3d
