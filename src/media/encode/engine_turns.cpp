#include "media/encode/engine_turns.h"

#include <algorithm>

#include "media/os/media_device.h"
#include "platform/results.h"

namespace Media {

CEngineTurns::~CEngineTurns() {
    for (const D3DKMT_HANDLE semaphore : {searched_.handle, packed_.handle}) {
        if (semaphore)
            device_.GetDevice().DestroySemaphore(semaphore);
    }
}

HRESULT CEngineTurns::Initialize(uint32_t kernelSlot, uint32_t packingSlot) {
    // A wait that makes room for the next signal may come to pass long after it, so the semaphores
    // have room for many signals.
    constexpr uint32_t kMostCount = 0xFFFF;
    searched_ = {device_.GetDevice().CreateSemaphore(kMostCount, 0), kernelSlot, packingSlot};
    packed_ = {device_.GetDevice().CreateSemaphore(kMostCount, 0), packingSlot, kernelSlot};
    return searched_.handle && packed_.handle ? S_OK : E_OUTOFMEMORY;
}

HANDLE CEngineTurns::GetContextHandle(uint32_t slot) const {
    const D3d::LH_D3DDEVICE& device = device_.GetDevice();
    return device.GetGpuContextHandle(device.GetGpuContextIndex(slot));
}

HRESULT CEngineTurns::Signal(SSemaphore& semaphore) {
    if (!semaphore.handle)
        return S_OK;
    HRESULT result = semaphore.count == kLimit ? Wait(semaphore, 1) : S_OK;
    if (result >= 0) {
        result = device_.GetDevice().SignalSemaphore(
            GetContextHandle(semaphore.signallingSlot), semaphore.handle);
    }
    semaphore.count += result >= 0;
    return result;
}

HRESULT CEngineTurns::Wait(SSemaphore& semaphore, uint32_t most) {
    D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT wait{};
    wait.ObjectCount = std::min(semaphore.count, most);
    if (wait.ObjectCount == 0)
        return S_OK;
    wait.hContext = GetContextHandle(semaphore.waitingSlot);
    std::fill_n(wait.ObjectHandleArray, wait.ObjectCount, semaphore.handle);
    const HRESULT result = device_.GetDevice().WaitForSynchronizationObjectCb(wait);
    if (result >= 0)
        semaphore.count -= wait.ObjectCount;
    return result;
}

} // namespace Media
