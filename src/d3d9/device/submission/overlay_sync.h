// What keeps the overlay's GPU context in step with the others.
#pragma once

#include <cstdint>

#include "d3d9/device/submission/turn_semaphore.h"

namespace D3d {

class LH_D3DDEVICE;
class D3DRESOURCE;

// Owns the semaphore that lets overlay commands run one at a time: wait before writing one, signal
// after submitting it.
class COverlaySync {
public:
    explicit COverlaySync(LH_D3DDEVICE& device) : device_(device) {}

    // Whether surfaces with the overlay flag are synchronised between GPU contexts.
    bool GetOverlaySyncMode() const { return isActive_; }
    void SetOverlaySyncMode(bool isActive) { isActive_ = isActive; }

    // Does nothing once the semaphore exists.
    bool CreateOverlaySyncObject();
    void WaitOverlaySyncObject();
    bool SignalOverlaySyncObject();
    void DestroyOverlaySyncObject();

    // The overlays share one GPU context. RemoveOverlay answers whether that was the last overlay.
    void AddOverlay() { ++overlayCount_; }
    bool RemoveOverlay() { return --overlayCount_ == 0; }

    // The surface that the overlay shows.
    D3DRESOURCE* GetShownResource() const { return shownResource_; }
    uint32_t GetShownSubresource() const { return shownSubresource_; }
    void SetShownSurface(D3DRESOURCE* resource, uint32_t subresource) {
        shownResource_ = resource;
        shownSubresource_ = subresource;
    }

private:
    HANDLE GetGpuContextHandle() const;

    LH_D3DDEVICE& device_;
    CTurnSemaphore semaphore_;
    bool isActive_ = false;
    uint32_t overlayCount_ = 0;
    D3DRESOURCE* shownResource_ = nullptr;
    uint32_t shownSubresource_ = 0;
};

} // namespace D3d
