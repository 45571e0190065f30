// One allocation of the kernel, which the subresources that lie in it share.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/queue.h"
#include "d3d9/device/submission/turn_semaphore.h"
#include "d3d9/resources/locking/discard_ring.h"
#include "platform/d3dddi_types.h"

struct SarqResInfo;

namespace Dovr3D {
class CSurfaceResource;
}

namespace D3d {

enum class EGpuUse : uint32_t { Read = 1, Write = 2, ReadOrWrite = 3 };

// The GPU contexts that have used the allocation, and the semaphore that they signal.
struct D3DALLOCUSAGE {
    D3DKMT_HANDLE semaphore = 0;
    // The newest is the list's first; Pop takes the oldest.
    Ktl::CQueue<uint32_t, CAllocator> gpuContexts;
};

// How the overlay and those who draw take turns with an overlay surface.
struct D3DALLOCSYNC {
    CTurnSemaphore isFree;  // from the overlay to those who draw; begins signalled
    CTurnSemaphore isDrawn; // from them to the overlay
    bool isAcquired = false;
    uint32_t lastGpuContext = 0; // of those who have acquired it
};

// It owns the layout record and the hardware layer's resources; the kernel's allocation is given
// back by DestroyResourceNow. In system memory it has none of the three.
struct D3DALLOCATION : Ktl::CObject<CAllocator> {
    ~D3DALLOCATION() override;

    // The one that the GPU uses; 0 in system memory.
    D3DKMT_HANDLE GetHandle() const;
    // What the processor uses: a discard hands it out before the GPU takes it over.
    SRenamedMemory GetLockedMemory() const { return {lockHandle, ring.GetCopy()}; }
    void SetHandle(D3DKMT_HANDLE handle);

    // What gives the GPU the pitch of a plane.
    Dovr3D::CSurfaceResource& GetPlaneResource(uint32_t plane) const {
        return plane && chromaHardware ? *chromaHardware : *hardware;
    }
    bool IsTiled() const;
    bool IsPrimary() const;

    // With the device's submission count, which is the number of the batch that is being written.
    void MarkUsed(EGpuUse use, uint32_t batch) {
        if (use != EGpuUse::Write)
            useFence = batch;
        if (use != EGpuUse::Read)
            writeFence = batch;
    }
    bool IsBusy(EGpuUse use, uint32_t batch) const {
        return (use != EGpuUse::Write && useFence == batch) ||
               (use != EGpuUse::Read && writeFence == batch);
    }
    // Somebody has waited for it.
    void MarkIdle(EGpuUse use) {
        writeFence = kNoBatch;
        if (use != EGpuUse::Write)
            useFence = kNoBatch;
    }
    // Whether any batch since then has used it.
    bool MayBeInUse(EGpuUse use) const {
        return writeFence != kNoBatch || (use != EGpuUse::Write && useFence != kNoBatch);
    }

    SarqResInfo* info = nullptr;
    Dovr3D::CSurfaceResource* hardware = nullptr;
    // The same memory with the pitch of the chroma planes, where that is another.
    Dovr3D::CSurfaceResource* chromaHardware = nullptr;

    // The processor's half. Of a buffer the program may be locking it while a draw reads the rest.
    D3DKMT_HANDLE lockHandle = 0;
    uint8_t* mappedAddress = nullptr;
    // The open locks, and whether all since the first have only read.
    uint32_t lockCount = 0;
    bool isLockedReadOnly = false;
    // It stays mapped when the last is closed.
    bool isPersistentlyMapped = false;
    CDiscardRing ring;

    static constexpr uint32_t kNoBatch = ~0u;
    uint32_t useFence = kNoBatch;
    uint32_t writeFence = kNoBatch;
    D3DALLOCUSAGE usage;
    D3DALLOCSYNC sync;
};

} // namespace D3d
