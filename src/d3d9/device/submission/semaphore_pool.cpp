#include "d3d9/device/submission/semaphore_pool.h"

#include <algorithm>
#include <span>

#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"

namespace D3d {
namespace {

// A semaphore counts the users of its subresource.
constexpr uint32_t kMostUsers = 10;

static_assert(SResourceUseList::kCapacity <= D3DDDI_MAX_OBJECT_WAITED_ON);
static_assert(SResourceUseList::kCapacity <= D3DDDI_MAX_OBJECT_SIGNALED);

D3DALLOCUSAGE* FindUsage(const SResourceUseList& list, uint32_t i) {
    const D3DRESOURCE* resource = list.resources[i];
    const D3DSUBRESOURCE* used =
        resource ? resource->GetSubresource(list.subresources[i]) : nullptr;
    return used ? &used->GetAllocation().usage : nullptr;
}

} // namespace

void CSemaphorePool::CreatePoolSyncObjects() {
    while (count_ < kCapacity && (semaphores_[count_] = device_.CreateSemaphore(kMostUsers, 0)))
        ++count_;
}

void CSemaphorePool::DestroyPoolSyncObjects() {
    while (count_)
        device_.DestroySemaphore(semaphores_[--count_]);
}

D3DKMT_HANDLE CSemaphorePool::NextPoolSyncObject() {
    const D3DKMT_HANDLE oldest = count_ ? semaphores_[0] : 0;
    TouchPoolSyncObject(oldest);
    return oldest;
}

void CSemaphorePool::TouchPoolSyncObject(D3DKMT_HANDLE semaphore) {
    D3DKMT_HANDLE* const end = semaphores_ + count_;
    if (D3DKMT_HANDLE* place = std::find(semaphores_, end, semaphore); place != end)
        std::rotate(place, place + 1, end);
}

void CSemaphorePool::TakeBackSignals(D3DALLOCUSAGE& usage) {
    while (!usage.gpuContexts.IsEmpty()) {
        // A signal outlives its context, which goes with the last media device that uses it.
        const HANDLE user = device_.GetGpuContextHandle(usage.gpuContexts.Pop());
        device_.WaitForSemaphore(
            user ? user : device_.GetGpuContextHandle(kMainGpuContext), usage.semaphore);
    }
}

bool CSemaphorePool::SignalResourcesOnGpuContext(
    uint32_t gpuContext, const SResourceUseList& list) {
    if (list.count >= SResourceUseList::kCapacity)
        return false;
    D3DALLOCUSAGE* signalled[SResourceUseList::kCapacity];
    D3DDDICB_SIGNALSYNCHRONIZATIONOBJECT signal{};
    signal.hContext = device_.GetGpuContextHandle(gpuContext);
    for (uint32_t i = 0; i < list.count; ++i) {
        D3DALLOCUSAGE* usage = FindUsage(list, i);
        if (!usage)
            continue;
        // A writer begins with a new semaphore: the old one goes back to 0.
        if (list.isWritten)
            TakeBackSignals(*usage);
        if (usage->gpuContexts.GetCount() >= kMostUsers || !usage->gpuContexts.Push(gpuContext))
            continue;
        if (!list.isWritten && usage->semaphore)
            TouchPoolSyncObject(usage->semaphore);
        else
            usage->semaphore = NextPoolSyncObject();
        signalled[signal.ObjectCount] = usage;
        signal.ObjectHandleArray[signal.ObjectCount++] = usage->semaphore;
    }
    if (signal.ObjectCount == 0 || device_.SignalSynchronizationObjectCb(signal) >= 0)
        return true;
    // Nobody may wait for a signal that was not given.
    for (D3DALLOCUSAGE* usage : std::span(signalled, signal.ObjectCount))
        usage->gpuContexts.Remove(usage->gpuContexts.Begin());
    return false;
}

void CSemaphorePool::WaitForResourcesOnGpuContext(
    uint32_t gpuContext, const SResourceUseList& list) {
    if (list.count > SResourceUseList::kCapacity)
        return;
    D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT wait{};
    wait.hContext = device_.GetGpuContextHandle(gpuContext);
    for (uint32_t i = 0; i < list.count; ++i) {
        D3DALLOCUSAGE* usage = FindUsage(list, i);
        if (!usage || usage->gpuContexts.IsEmpty() || *usage->gpuContexts.Begin() == gpuContext)
            continue;
        wait.ObjectHandleArray[wait.ObjectCount++] = usage->semaphore;
        usage->gpuContexts.Pop();
        TouchPoolSyncObject(usage->semaphore);
    }
    if (wait.ObjectCount)
        device_.WaitForSynchronizationObjectCb(wait);
}

} // namespace D3d
