#include "d3d9/device/submission/semaphore_pool.h"

#include <algorithm>
#include <span>

#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"

namespace D3d {
namespace {

// A semaphore counts the users of its subresource.
constexpr uint32_t kMostUsers = 10;
// More are made only while all of these are in use.
constexpr uint32_t kUsualCount = 45;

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
    while (semaphores_.GetSize() < kUsualCount && AddSemaphore()) {
    }
}

bool CSemaphorePool::AddSemaphore() {
    const D3DKMT_HANDLE semaphore = device_.CreateSemaphore(kMostUsers, 0);
    if (semaphore && !semaphores_.Append({semaphore, 0})) {
        device_.DestroySemaphore(semaphore);
        return false;
    }
    return semaphore;
}

void CSemaphorePool::DestroyPoolSyncObjects() {
    for (const SSemaphore& semaphore : semaphores_)
        device_.DestroySemaphore(semaphore.handle);
    semaphores_.Delete();
}

// When there is no other left, two subresources share the oldest.
D3DKMT_HANDLE CSemaphorePool::NextPoolSyncObject() {
    const auto findFree = [&] {
        return std::ranges::find(semaphores_, 0u, &SSemaphore::openSignals);
    };
    const SSemaphore* next = findFree();
    if (next == semaphores_.end() && AddSemaphore())
        next = findFree();
    const D3DKMT_HANDLE semaphore =
        next != semaphores_.end() ? next->handle : semaphores_.GetElement(0).handle;
    TouchPoolSyncObject(semaphore);
    return semaphore;
}

void CSemaphorePool::TouchPoolSyncObject(D3DKMT_HANDLE semaphore) {
    SSemaphore* place = std::ranges::find(semaphores_, semaphore, &SSemaphore::handle);
    if (place != semaphores_.end())
        std::rotate(place, place + 1, semaphores_.end());
}

void CSemaphorePool::CountSignals(D3DKMT_HANDLE semaphore, int32_t change) {
    SSemaphore* place = std::ranges::find(semaphores_, semaphore, &SSemaphore::handle);
    if (place != semaphores_.end())
        place->openSignals += change;
}

void CSemaphorePool::TakeBackSignals(D3DALLOCUSAGE& usage) {
    while (!usage.gpuContexts.IsEmpty()) {
        // A signal outlives its context, which goes with the last media device that uses it.
        const HANDLE user = device_.GetGpuContextHandle(usage.gpuContexts.Pop());
        const HRESULT result = device_.WaitForSemaphore(
            user ? user : device_.GetGpuContextHandle(kMainGpuContext), usage.semaphore);
        // One that the runtime refuses leaves a semaphore that nobody else may get.
        if (result >= 0)
            CountSignals(usage.semaphore, -1);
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
        // Once all its signals are taken, the pool may have given the old one to another surface.
        const bool hasOtherUsers = !usage->gpuContexts.IsEmpty();
        if (usage->gpuContexts.GetCount() >= kMostUsers || !usage->gpuContexts.Push(gpuContext))
            continue;
        if (hasOtherUsers)
            TouchPoolSyncObject(usage->semaphore);
        else
            usage->semaphore = NextPoolSyncObject();
        CountSignals(usage->semaphore, 1);
        signalled[signal.ObjectCount] = usage;
        signal.ObjectHandleArray[signal.ObjectCount++] = usage->semaphore;
    }
    if (signal.ObjectCount == 0 || device_.SignalSynchronizationObjectCb(signal) >= 0)
        return true;
    // Nobody may wait for a signal that was not given.
    for (D3DALLOCUSAGE* usage : std::span(signalled, signal.ObjectCount)) {
        usage->gpuContexts.Remove(usage->gpuContexts.Begin());
        CountSignals(usage->semaphore, -1);
    }
    return false;
}

void CSemaphorePool::WaitForResourcesOnGpuContext(
    uint32_t gpuContext, const SResourceUseList& list) {
    if (list.count > SResourceUseList::kCapacity)
        return;
    struct {
        D3DALLOCUSAGE* usage;
        uint32_t user;
    } awaited[SResourceUseList::kCapacity];
    D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT wait{};
    wait.hContext = device_.GetGpuContextHandle(gpuContext);
    for (uint32_t i = 0; i < list.count; ++i) {
        D3DALLOCUSAGE* usage = FindUsage(list, i);
        if (!usage || usage->gpuContexts.IsEmpty() || *usage->gpuContexts.Begin() == gpuContext)
            continue;
        awaited[wait.ObjectCount] = {usage, usage->gpuContexts.Pop()};
        wait.ObjectHandleArray[wait.ObjectCount++] = usage->semaphore;
        TouchPoolSyncObject(usage->semaphore);
    }
    if (!wait.ObjectCount)
        return;
    const bool isWaiting = device_.WaitForSynchronizationObjectCb(wait) >= 0;
    for (const auto& [usage, user] : std::span(awaited, wait.ObjectCount)) {
        // The signal of a refused wait is there for the next.
        if (isWaiting)
            CountSignals(usage->semaphore, -1);
        else
            (void)usage->gpuContexts.AddTail(user); // Takes the node that Pop has left.
    }
}

} // namespace D3d
