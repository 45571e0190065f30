// A piece of memory. The subresources that lie in it share this object.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/device/submission/gpu_context.h"
#include "d3d9/device/submission/gpu_use.h"
#include "d3d9/device/submission/turn_semaphore.h"
#include "d3d9/resources/locking/discard_ring.h"
#include "platform/d3dddi_types.h"

struct SarqResInfo;

namespace Dovr3D {
class CSurfaceResource;
}

namespace D3d {

// How the overlay and those who draw take turns with an overlay surface.
struct D3DALLOCSYNC {
    CTurnSemaphore isFree;  // from the overlay to those who draw; begins signalled
    CTurnSemaphore isDrawn; // from those who draw to the overlay
    bool isAcquired = false;
    uint32_t lastGpuContext = 0; // of those who have acquired the surface
};

// Owns the layout record and the hardware layer's resources; Windows gets the memory itself back in
// DestroyResourceNow. An allocation in system memory has none of the three.
struct D3DALLOCATION : Ktl::CObject<CAllocator> {
    ~D3DALLOCATION() override;

    // The handle that the GPU uses; 0 in system memory.
    D3DKMT_HANDLE GetHandle() const;
    // The memory that the processor uses: a discard hands it out before the GPU takes it over.
    SRenamedMemory GetLockedMemory() const { return {lockHandle, ring.GetCopy()}; }
    void SetHandle(D3DKMT_HANDLE handle);

    // The resource that gives the GPU the pitch of a plane.
    Dovr3D::CSurfaceResource& GetPlaneResource(uint32_t plane) const {
        return plane && chromaHardware ? *chromaHardware : *hardware;
    }
    bool IsTiled() const;
    bool IsPrimary() const;

    // Marks a use by the main GPU context, whose submission count is the number of the batch that
    // is being written.
    void MarkUsed(EGpuUse use, uint32_t batch) {
        usage[kMainGpuContext].Mark(use, batch);
        if (use != EGpuUse::Read)
            NoteWritten();
    }
    // Notes a write, by the program or on any GPU context.
    void NoteWritten() {
        isNewerThanStandIn = true;
        ++writeCount;
    }
    bool IsBusy(EGpuUse use, uint32_t batch) const {
        return usage[kMainGpuContext].IsBusy(use, batch);
    }
    // Notes that somebody has waited for the end of that use.
    void MarkIdle(EGpuUse use) { usage[kMainGpuContext].MarkIdle(use); }
    // Whether any batch of the main GPU context has used the allocation since it was last marked
    // idle.
    bool MayBeInUse(EGpuUse use) const { return usage[kMainGpuContext].MayBeInUse(use); }

    SarqResInfo* info = nullptr;
    Dovr3D::CSurfaceResource* hardware = nullptr;
    // The same memory with the pitch of the chroma planes, where that is another.
    Dovr3D::CSurfaceResource* chromaHardware = nullptr;

    // The processor's half of the record. The program may be locking a buffer while a draw reads
    // the other half.
    D3DKMT_HANDLE lockHandle = 0;
    uint8_t* mappedAddress = nullptr;
    // The number of open locks, and whether all since the first have only read.
    uint32_t lockCount = 0;
    bool isLockedReadOnly = false;
    // False where the kernel-mode driver's description leaves open what a lock would hand out.
    bool isMappable = true;
    // Whether the allocation stays mapped when the last lock is closed.
    bool isPersistentlyMapped = false;
    CDiscardRing ring;

    std::array<D3DALLOCUSAGE, kMostGpuContexts> usage; // by each GPU context
    // Grows whenever the allocation is given new contents, so that whoever has made something of
    // the old ones knows.
    uint32_t writeCount = 0;
    // Whether the allocation was written after its stand-in of whole macroblocks, which the video
    // engine uses.
    bool isNewerThanStandIn = false;
    D3DALLOCSYNC sync;
};

} // namespace D3d
