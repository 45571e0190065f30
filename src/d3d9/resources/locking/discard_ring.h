// Several copies of a dynamic buffer in one allocation. A discard moves on to the next copy, and
// asks Windows for memory only when it has been through all. The number of copies grows with the
// number of discards in a frame.
//
// The processor and the GPU each have a place in the ring. The runtime discards on one thread while
// another still draws from an earlier copy, so each thread keeps to its own half; what the GPU must
// know travels with the discard (SRenamedMemory).
#pragma once

#include <cstdint>

#include "platform/d3dddi_callbacks.h"

namespace D3d {

class D3DRESOURCE;
struct D3DALLOCATION;

// To be called for each frame that a device of this process presents: rings measure time in frames.
void CountPresentedFrame();

// Where a discard has put a buffer.
struct SRenamedMemory {
    D3DKMT_HANDLE allocation = 0;
    uint32_t copy = 0; // its number in the ring
};

// Every lock of an allocation goes through its ring. Until Enable is called, the ring only hands
// locks on to Windows; after that, it keeps the allocation mapped from the first discard on.
class CDiscardRing {
public:
    static constexpr uint32_t kMaxCopies = 32;
    static constexpr uint32_t kBudget = 8 << 20;        // bytes of all copies together
    static constexpr uint32_t kAdjustmentInterval = 16; // frames

    void Enable(uint32_t bufferSize) { copySize_ = (bufferSize + 63) & ~63u; }

    // Answers in `lock` the address of the current copy. `mayGrow` must be false beside calls on
    // another thread: a ring that grows moves the buffer into another allocation.
    HRESULT RingLock(
        D3DRESOURCE& resource, D3DALLOCATION& allocation, D3DDDICB_LOCK& lock, bool mayGrow);
    HRESULT RingUnlock(const D3DRESOURCE& resource, D3DKMT_HANDLE handle) const;
    // The copy that the processor writes.
    uint32_t GetCopy() const { return copy_; }

    // Has the GPU read this copy from now on. False when an allocation of that size, in bytes,
    // doesn't hold it.
    bool RingAdvanceGpu(uint32_t copy, uint32_t allocationSize);
    // Where in the allocation the copy begins that the GPU reads, in bytes.
    uint32_t GetGpuOffset() const { return gpuOffset_; }

    // Unmaps the ring and gives back the allocation that it has outgrown.
    void Close(const D3DRESOURCE& resource, D3DKMT_HANDLE handle);

private:
    HRESULT Discard(
        D3DRESOURCE& resource, D3DALLOCATION& allocation, D3DDDICB_LOCK& lock, bool mayGrow);
    HRESULT Map(const D3DRESOURCE& resource, D3DDDICB_LOCK& lock);
    void Unmap(const D3DRESOURCE& resource, D3DKMT_HANDLE handle);
    bool Adjust(D3DRESOURCE& resource, D3DALLOCATION& allocation);
    bool Reallocate(D3DRESOURCE& resource, D3DALLOCATION& allocation, uint32_t copies);
    void FreeRetired(const D3DRESOURCE& resource);

    uint32_t copySize_ = 0;
    uint32_t gpuOffset_ = 0;

    uint32_t copies_ = 0;
    uint32_t copy_ = 0;
    uint8_t* base_ = nullptr;
    // The allocation that the ring has outgrown, and the last batch that may use that.
    D3DKMT_HANDLE retired_ = 0;
    uint32_t retiredBatch_ = 0;
    bool hasBeenAdjusted_ = false;
    uint32_t adjustmentFrame_ = 0;
    uint32_t exhaustions_ = 0;
};

} // namespace D3d
