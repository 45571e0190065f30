/*
 * Fills in the runtime's synchronization records for one semaphore and one GPU context at a time.
 */
#include "d3d9/device/submission/runtime_callbacks.h"

namespace D3d {

D3DKMT_HANDLE CRuntimeCallbacks::CreateSemaphore(uint32_t maxCount, uint32_t initialCount) const {
    D3DDDICB_CREATESYNCHRONIZATIONOBJECT call{};
    call.Info.Type = D3DDDI_SEMAPHORE;
    call.Info.Reserved = {};
    call.Info.Semaphore = {maxCount, initialCount};
    // Any non-negative result counts as success, and the handle is read from the record after the
    // call.
    return CreateSynchronizationObjectCb(call) >= 0 ? call.hSyncObject : 0;
}

HRESULT CRuntimeCallbacks::DestroySemaphore(D3DKMT_HANDLE semaphore) const {
    return DestroySynchronizationObjectCb({semaphore});
}

HRESULT CRuntimeCallbacks::WaitForSemaphore(HANDLE gpuContext, D3DKMT_HANDLE semaphore) const {
    // The 1 is the number of handles in the array that follows.
    return WaitForSynchronizationObjectCb({gpuContext, 1, {semaphore}});
}

HRESULT CRuntimeCallbacks::SignalSemaphore(HANDLE gpuContext, D3DKMT_HANDLE semaphore) const {
    return SignalSynchronizationObjectCb({gpuContext, 1, {semaphore}, {}});
}

} // namespace D3d
