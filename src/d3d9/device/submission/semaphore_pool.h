// How GPU contexts take turns with the surfaces that they share.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "platform/d3dddi_types.h"

namespace D3d {

class LH_D3DDEVICE;
class D3DRESOURCE;
struct D3DALLOCUSAGE;

struct SResourceUseList {
    static constexpr uint32_t kCapacity = 32;

    uint32_t count = 0;
    D3DRESOURCE* resources[kCapacity];
    uint32_t subresources[kCapacity];
    bool isWritten = false;
};

// Owns the device's semaphores and hands them out in turn, the one unused for longest first, but
// none with a signal that nobody has waited for. Which of them guards a subresource, and who has
// used it, the resource remembers.
class CSemaphorePool {
public:
    explicit CSemaphorePool(LH_D3DDEVICE& device) : device_(device) {}

    // Makes as many as the runtime gives.
    void CreatePoolSyncObjects();
    void DestroyPoolSyncObjects();

    // After the GPU context was given work on these subresources.
    bool SignalResourcesOnGpuContext(uint32_t gpuContext, const SResourceUseList& list);
    // Before it uses them.
    void WaitForResourcesOnGpuContext(uint32_t gpuContext, const SResourceUseList& list);
    // Takes each signal that the allocation's users have left out of its semaphore again.
    void TakeBackSignals(D3DALLOCUSAGE& usage);

private:
    struct SSemaphore {
        D3DKMT_HANDLE handle = 0;
        uint32_t openSignals = 0;
    };

    bool AddSemaphore();
    D3DKMT_HANDLE NextPoolSyncObject();
    void TouchPoolSyncObject(D3DKMT_HANDLE semaphore);
    void CountSignals(D3DKMT_HANDLE semaphore, int32_t change);

    LH_D3DDEVICE& device_;
    Ktl::CDynamicArray<SSemaphore, CAllocator> semaphores_;
};

} // namespace D3d
