/*
 * Guards the overlay slot's GPU context with one semaphore, and clears the shown surface when that
 * semaphore is made or destroyed.
 */
#include "d3d9/device/submission/overlay_sync.h"

#include "d3d9/device/device.h"

namespace D3d {

HANDLE COverlaySync::GetGpuContextHandle() const {
    return device_.GetGpuContextHandle(device_.GetGpuContextIndex(kOverlaySlot));
}

bool COverlaySync::CreateOverlaySyncObject() {
    if (semaphore_.Exists())
        return true;
    // Users wait before they signal, so a new semaphore gets one signal up front; if that fails,
    // it is destroyed again.
    if (semaphore_.Create(device_, false) && !SignalOverlaySyncObject())
        DestroyOverlaySyncObject();
    SetShownSurface(nullptr, 0);
    return semaphore_.Exists();
}

void COverlaySync::WaitOverlaySyncObject() {
    semaphore_.Wait(device_, GetGpuContextHandle());
}

bool COverlaySync::SignalOverlaySyncObject() {
    return semaphore_.Signal(device_, GetGpuContextHandle());
}

void COverlaySync::DestroyOverlaySyncObject() {
    semaphore_.Destroy(device_);
    SetShownSurface(nullptr, 0);
}

} // namespace D3d
