// The device's only way to the runtime and, through it, to the kernel-mode driver.
#pragma once

#include <atomic>

#include "platform/d3dddi_callbacks.h"
#include "platform/results.h"

namespace D3d {

// Puts the runtime's handle in front of each callback; results pass unchanged. The object remembers
// only that the GPU is gone.
class CRuntimeCallbacks {
public:
    CRuntimeCallbacks(HANDLE adapter, HANDLE device, const D3DDDI_DEVICECALLBACKS& callbacks)
        : adapter_(adapter), device_(device), callbacks_(callbacks) {}

    // Turns a result into an entry's answer. The runtime wants to hear again that the GPU is gone,
    // and nothing else matters then: a program that is told of missing memory would give up.
    HRESULT ExplainFailure(HRESULT result) const {
        return result < 0 && isRemoved_ ? D3DERR_DEVICEREMOVED : result;
    }

    [[nodiscard]] HRESULT AllocateCb(D3DDDICB_ALLOCATE& call) const {
        return Hear(callbacks_.pfnAllocateCb(device_, &call));
    }
    HRESULT DeallocateCb(const D3DDDICB_DEALLOCATE& call) const {
        return Hear(callbacks_.pfnDeallocateCb(device_, &call));
    }
    HRESULT SetPriorityCb(const D3DDDICB_SETPRIORITY& call) const {
        return Hear(callbacks_.pfnSetPriorityCb(device_, &call));
    }
    HRESULT QueryResidencyCb(const D3DDDICB_QUERYRESIDENCY& call) const {
        return Hear(callbacks_.pfnQueryResidencyCb(device_, &call));
    }
    [[nodiscard]] HRESULT SetDisplayModeCb(D3DDDICB_SETDISPLAYMODE& call) const {
        return Hear(callbacks_.pfnSetDisplayModeCb(device_, &call));
    }
    [[nodiscard]] HRESULT PresentCb(const D3DDDICB_PRESENT& call) const {
        return Hear(callbacks_.pfnPresentCb(device_, &call));
    }
    [[nodiscard]] HRESULT LockCb(D3DDDICB_LOCK& call) const {
        return Hear(callbacks_.pfnLockCb(device_, &call));
    }
    HRESULT UnlockCb(const D3DDDICB_UNLOCK& call) const {
        return Hear(callbacks_.pfnUnlockCb(device_, &call));
    }
    // Fills in the device; the escape itself goes to the adapter.
    [[nodiscard]] HRESULT EscapeCb(D3DDDICB_ESCAPE& call) const {
        call.hDevice = device_;
        return Hear(callbacks_.pfnEscapeCb(adapter_, &call));
    }

    [[nodiscard]] HRESULT CreateOverlayCb(D3DDDICB_CREATEOVERLAY& call) const {
        return Hear(callbacks_.pfnCreateOverlayCb(device_, &call));
    }
    [[nodiscard]] HRESULT UpdateOverlayCb(const D3DDDICB_UPDATEOVERLAY& call) const {
        return Hear(callbacks_.pfnUpdateOverlayCb(device_, &call));
    }
    [[nodiscard]] HRESULT FlipOverlayCb(const D3DDDICB_FLIPOVERLAY& call) const {
        return Hear(callbacks_.pfnFlipOverlayCb(device_, &call));
    }
    HRESULT DestroyOverlayCb(const D3DDDICB_DESTROYOVERLAY& call) const {
        return Hear(callbacks_.pfnDestroyOverlayCb(device_, &call));
    }

    HRESULT CreateSynchronizationObjectCb(D3DDDICB_CREATESYNCHRONIZATIONOBJECT& call) const {
        return Hear(callbacks_.pfnCreateSynchronizationObjectCb(device_, &call));
    }
    HRESULT DestroySynchronizationObjectCb(
        const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT& call) const {
        return Hear(callbacks_.pfnDestroySynchronizationObjectCb(device_, &call));
    }
    HRESULT WaitForSynchronizationObjectCb(
        const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT& call) const {
        return Hear(callbacks_.pfnWaitForSynchronizationObjectCb(device_, &call));
    }
    HRESULT SignalSynchronizationObjectCb(const D3DDDICB_SIGNALSYNCHRONIZATIONOBJECT& call) const {
        return Hear(callbacks_.pfnSignalSynchronizationObjectCb(device_, &call));
    }

    // The same calls for a single semaphore. Creation answers 0 when it fails.
    D3DKMT_HANDLE CreateSemaphore(uint32_t maxCount, uint32_t initialCount) const;
    HRESULT DestroySemaphore(D3DKMT_HANDLE semaphore) const;
    HRESULT WaitForSemaphore(HANDLE gpuContext, D3DKMT_HANDLE semaphore) const;
    HRESULT SignalSemaphore(HANDLE gpuContext, D3DKMT_HANDLE semaphore) const;

protected:
    [[nodiscard]] HRESULT CreateContextCb(D3DDDICB_CREATECONTEXT& call) const {
        return Hear(callbacks_.pfnCreateContextCb(device_, &call));
    }
    HRESULT DestroyContextCb(const D3DDDICB_DESTROYCONTEXT& call) const {
        return Hear(callbacks_.pfnDestroyContextCb(device_, &call));
    }
    [[nodiscard]] HRESULT RenderCb(D3DDDICB_RENDER& call) const {
        return Hear(callbacks_.pfnRenderCb(device_, &call));
    }

private:
    HRESULT Hear(HRESULT answer) const {
        if (answer == D3DERR_DEVICEREMOVED) [[unlikely]]
            isRemoved_ = true;
        return answer;
    }

    mutable std::atomic<bool> isRemoved_ = false;
    const HANDLE adapter_;
    const HANDLE device_;
    const D3DDDI_DEVICECALLBACKS callbacks_;
};

} // namespace D3d
