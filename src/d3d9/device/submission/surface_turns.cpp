#include "d3d9/device/submission/surface_turns.h"

#include <algorithm>
#include <span>
#include <utility>

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/overlay_surface_sync.h"
#include "d3d9/resources/resource.h"
#include "services/adapter_flag.h"

namespace D3d {
namespace {

// The most signals that a semaphore can hold. Only one at a time is open, but a GPU that lags may
// have taken none of the last few.
constexpr uint32_t kMostSignals = 10;
// The most open signals of one context, each in a semaphore of its own: players decode no further
// ahead.
constexpr uint32_t kMostOpenSignals = 12;

static_assert(kMostOpenSignals <= D3DDDI_MAX_OBJECT_WAITED_ON);

} // namespace

void CSurfaceTurns::CreatePoolSyncObjects() {
    for (SSemaphore& semaphore : semaphores_) {
        if (!(semaphore.handle = device_.CreateSemaphore(kMostSignals, 0)))
            break;
    }
}

void CSurfaceTurns::DestroyPoolSyncObjects() {
    for (SSemaphore& semaphore : semaphores_) {
        if (semaphore.handle)
            device_.DestroySemaphore(semaphore.handle);
        semaphore = {};
    }
}

bool CSurfaceTurns::WaitForResourcesOnGpuContext(
    uint32_t gpuContext, const D3DSUBRESOURCE& surface, EGpuUse use) {
    const D3DRESOURCE& resource = surface.GetResource();
    if (resource.IsInSystemMemory() || gpuContext >= kMostGpuContexts)
        return true;
    D3DALLOCATION& allocation = surface.GetAllocation();
    const bool isOthers = gpuContext != kMainGpuContext;
    if ((isOthers && !SubmitMainContext(allocation, use)) ||
        (use != EGpuUse::Read && !AcquireOverlaySurface(surface, gpuContext)))
        return false;
    if (device_.GetAdapterInfo().IsSet(EAdapterFlag::BlitsWaitForOtherContexts)) {
        if (isOthers && use != EGpuUse::Read)
            SignalLastWrite(gpuContext, allocation);
        for (uint32_t other = 0; other < kMostGpuContexts; ++other) {
            const uint32_t batchCount = allocation.usage[other].CountBatchesBefore(use);
            if (other != gpuContext && !WaitForGpuContext(gpuContext, other, batchCount))
                return false;
        }
    }
    if (isOthers) {
        allocation.usage[gpuContext].Mark(use, device_.GetSubmissionCount(gpuContext));
        if (use != EGpuUse::Read)
            allocation.NoteWritten();
    }
    return true;
}

// Submits what Direct3D has drawn. False when a batch is lost that was to draw what others want to
// read. A lost batch reads nothing either, so whoever writes need not care.
bool CSurfaceTurns::SubmitMainContext(const D3DALLOCATION& allocation, EGpuUse use) {
    if (LH_D3DCONTEXT* context = device_.GetContext())
        context->GetGpuUsage().FlushMarks();
    const bool isAwaited =
        use != EGpuUse::Write && allocation.IsBusy(EGpuUse::Write, device_.GetSubmissionCount());
    return device_.Flush() || !isAwaited;
}

bool CSurfaceTurns::WaitForGpuContext(uint32_t waiting, uint32_t awaited, uint32_t batchCount) {
    uint32_t& batchesAwaited = contexts_[waiting].batchesAwaited[awaited];
    // Batches that have not been submitted by now never will be.
    batchCount = std::min(batchCount, device_.GetSubmissionCount(awaited));
    if (batchCount <= batchesAwaited)
        return true;
    const SSemaphore* signal = nullptr;
    for (const SSemaphore& semaphore : semaphores_) {
        if (semaphore.signaller == awaited && semaphore.batchCount >= batchCount &&
            (!signal || semaphore.batchCount < signal->batchCount))
            signal = &semaphore;
    }
    if (!signal)
        signal = SignalResourcesOnGpuContext(awaited);
    // Where the runtime gives no semaphore at all, a torn picture is better than none.
    if (!signal && std::ranges::none_of(semaphores_, &SSemaphore::handle))
        return true;
    const uint32_t reached = signal ? signal->batchCount : 0;
    if (!signal || !TakeSignals(waiting, awaited, reached))
        return false;
    batchesAwaited = reached;
    return true;
}

void CSurfaceTurns::SignalLastWrite(uint32_t gpuContext, const D3DALLOCATION& next) {
    const D3DALLOCATION* last = std::exchange(contexts_[gpuContext].lastWritten, &next);
    const uint32_t batchCount = device_.GetSubmissionCount(gpuContext);
    const bool isAwaited = std::ranges::any_of(contexts_,
        [&](const SContext& context) { return context.batchesAwaited[gpuContext] == batchCount; });
    // A signal that is refused here is given when somebody comes to wait.
    if (last && last != &next && !isAwaited)
        SignalResourcesOnGpuContext(gpuContext);
}

void CSurfaceTurns::ForgetGpuContext(uint32_t gpuContext) {
    if (gpuContext >= kMostGpuContexts)
        return;
    // Open signals that the context can't take back would let a later waiter pass too early, so
    // nobody gets their semaphores any more.
    constexpr uint32_t kLost = kNobody - 1;
    if (!TakeSignals(gpuContext, gpuContext, ~0u)) {
        for (SSemaphore& semaphore : semaphores_)
            semaphore.signaller = semaphore.signaller == gpuContext ? kLost : semaphore.signaller;
    }
    contexts_[gpuContext] = {};
    for (SContext& context : contexts_)
        context.batchesAwaited[gpuContext] = 0;
}

// A free semaphore, preferably one that exists already: a runtime that has refused others is asked
// only once.
CSurfaceTurns::SSemaphore* CSurfaceTurns::NextPoolSyncObject() {
    SSemaphore* missing = nullptr;
    for (SSemaphore& semaphore : semaphores_) {
        if (semaphore.signaller != kNobody)
            continue;
        if (semaphore.handle)
            return &semaphore;
        missing = &semaphore;
    }
    if (missing)
        missing->handle = device_.CreateSemaphore(kMostSignals, 0);
    return missing && missing->handle ? missing : nullptr;
}

void CSurfaceTurns::TouchPoolSyncObject(D3DKMT_HANDLE semaphore) {
    const auto place = std::ranges::find(semaphores_, semaphore, &SSemaphore::handle);
    std::rotate(place, place + 1, semaphores_.end());
}

// Signals a semaphore behind all that the context has been given. Null when the runtime refuses.
const CSurfaceTurns::SSemaphore* CSurfaceTurns::SignalResourcesOnGpuContext(uint32_t gpuContext) {
    // The context itself takes back signals that nobody has wanted for so long.
    if (std::ranges::count(semaphores_, gpuContext, &SSemaphore::signaller) >= kMostOpenSignals &&
        !TakeSignals(gpuContext, gpuContext, device_.GetSubmissionCount(gpuContext)))
        return nullptr;
    SSemaphore* semaphore = NextPoolSyncObject();
    if (!semaphore ||
        device_.SignalSemaphore(device_.GetGpuContextHandle(gpuContext), semaphore->handle) < 0)
        return nullptr;
    semaphore->signaller = gpuContext;
    semaphore->batchCount = device_.GetSubmissionCount(gpuContext);
    return semaphore;
}

// Has the context `waiting` wait for all open signals of the other up to that batch, as the earlier
// ones are of no use any more. When the runtime refuses the wait, the signals stay open.
bool CSurfaceTurns::TakeSignals(uint32_t waiting, uint32_t signaller, uint32_t batchCount) {
    D3DDDICB_WAITFORSYNCHRONIZATIONOBJECT wait{};
    wait.hContext = device_.GetGpuContextHandle(waiting);
    for (const SSemaphore& semaphore : semaphores_) {
        if (semaphore.signaller == signaller && semaphore.batchCount <= batchCount)
            wait.ObjectHandleArray[wait.ObjectCount++] = semaphore.handle;
    }
    if (!wait.ObjectCount)
        return true;
    if (device_.WaitForSynchronizationObjectCb(wait) < 0)
        return false;
    for (const D3DKMT_HANDLE taken : std::span(wait.ObjectHandleArray, wait.ObjectCount)) {
        std::ranges::find(semaphores_, taken, &SSemaphore::handle)->signaller = kNobody;
        TouchPoolSyncObject(taken);
    }
    return true;
}

} // namespace D3d
