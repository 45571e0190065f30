#include "d3d9/device/submission/overlay_sync.h"

#include "d3d9/device/device.h"

namespace D3d {

HANDLE COverlaySync::GetGpuContextHandle() const {
    return device_.GetGpuContextHandle(device_.GetGpuContextIndex(kOverlaySlot));
}

bool COverlaySync::CreateOverlaySyncObject() {
    if (semaphore_)
        return true;
    semaphore_ = device_.CreateSemaphore(1, 0);
    if (semaphore_ && SignalOverlaySyncObject() < 0)
        DestroyOverlaySyncObject();
    SetShownSurface(nullptr, 0);
    return semaphore_ != 0;
}

HRESULT COverlaySync::WaitOverlaySyncObject() const {
    return device_.WaitForSemaphore(GetGpuContextHandle(), semaphore_);
}

HRESULT COverlaySync::SignalOverlaySyncObject() const {
    return device_.SignalSemaphore(GetGpuContextHandle(), semaphore_);
}

void COverlaySync::DestroyOverlaySyncObject() {
    if (semaphore_)
        device_.DestroySemaphore(semaphore_);
    semaphore_ = 0;
    SetShownSurface(nullptr, 0);
}

} // namespace D3d
