// Who still uses a surface, and who must wait for that.
//
// Whoever is about to have a GPU context read or write a surface says so here, and that is all: the
// GPU waits until other contexts have done with the surface, and the program goes on.
//
// An allocation remembers the last batch of each context that reads or writes it. A reader waits
// for those who write, a writer for all. Each context knows how far it waits for each other one
// already, so that one wait serves for every surface up to there.
//
// Most kernel-mode drivers order batches by the allocations that they list; there it is enough that
// what Direct3D is still writing goes out first. On an adapter with BlitsWaitForOtherContexts the
// kernel-mode driver leaves the order to semaphores. Semaphores have rules of their own: a signal
// stands behind all that its context has been given, and lets a single waiter pass; a wait without
// a signal stops the GPU for good. So each signal is meant for one waiter and given when that one
// comes, and only what was given is waited for. A decoder may be ahead of those who show its
// pictures: before a context goes on to write another surface it gives one signal beforehand, so
// that nobody has to wait for the next picture.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/device/submission/gpu_context.h"
#include "d3d9/device/submission/gpu_use.h"

namespace D3d {

class D3DSUBRESOURCE;
struct D3DALLOCATION;
class LH_D3DDEVICE;

// Owns the device's semaphores. The order between the contexts of one picture is their own
// business, and so is the overlay's turn with its surfaces, which this class only asks for.
class CSurfaceTurns {
public:
    explicit CSurfaceTurns(LH_D3DDEVICE& device) : device_(device) {}

    // Makes as many semaphores as the runtime gives. The others are made when they are needed.
    void CreatePoolSyncObjects();
    void DestroyPoolSyncObjects();

    // Call it before the context is given the work, all of which is submitted before anybody calls
    // again. False when the runtime refuses: the context must not get the work. Direct3D marks by
    // itself what its batches use; for other work on the main context the caller does.
    [[nodiscard]] bool WaitForResourcesOnGpuContext(
        uint32_t gpuContext, const D3DSUBRESOURCE& surface, EGpuUse use);
    // Called before the GPU context is destroyed, which ends its work.
    void ForgetGpuContext(uint32_t gpuContext);

private:
    static constexpr uint32_t kSemaphoreCount = 45;
    static constexpr uint32_t kNobody = ~0u;

    struct SSemaphore {
        D3DKMT_HANDLE handle = 0;
        // Which context has signalled the semaphore, and behind how many batches, until somebody
        // waits for the signal.
        uint32_t signaller = kNobody;
        uint32_t batchCount = 0;
    };

    bool SubmitMainContext(const D3DALLOCATION& allocation, EGpuUse use);
    bool WaitForGpuContext(uint32_t waiting, uint32_t awaited, uint32_t batchCount);
    void SignalLastWrite(uint32_t gpuContext, const D3DALLOCATION& next);

    SSemaphore* NextPoolSyncObject();
    void TouchPoolSyncObject(D3DKMT_HANDLE semaphore);
    const SSemaphore* SignalResourcesOnGpuContext(uint32_t gpuContext);
    bool TakeSignals(uint32_t waiting, uint32_t signaller, uint32_t batchCount);

    LH_D3DDEVICE& device_;
    // The semaphore that was unused for longest comes first.
    std::array<SSemaphore, kSemaphoreCount> semaphores_;
    struct SContext {
        // For each other context, how many of its batches come before whatever this context is
        // given next.
        std::array<uint32_t, kMostGpuContexts> batchesAwaited{};
        const D3DALLOCATION* lastWritten = nullptr; // only to compare
    };
    std::array<SContext, kMostGpuContexts> contexts_;
};

} // namespace D3d
