/*
 * Hands out the copies of a dynamic buffer one after another from a mapping that stays open
 * between locks. RingLock answers the address of copy_, which Discard moves on; when the copies
 * run out, Discard maps the allocation anew or lets Adjust move the ring into a larger one. The
 * outgrown allocation waits in retired_ until a later adjustment or Close. RingAdvanceGpu changes
 * only gpuOffset_, apart from the processor's place.
 */
#include "d3d9/resources/locking/discard_ring.h"

#include <algorithm>
#include <atomic>

#include "d3d9/device/device.h"
#include "d3d9/resources/creation/resource_description.h"
#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/resources/resource.h"
#include "platform/results.h"

namespace D3d {

namespace {

using CallbackFlags = D3DDDICB_LOCKFLAGS;

// Shared by all devices of the process. It may wrap, since rings use only unsigned differences:
// from 0xFFFFFFFE to 3 is 5 frames.
constinit std::atomic<uint32_t> presentedFrames = 0;

} // namespace

void CountPresentedFrame() {
    presentedFrames.fetch_add(1, std::memory_order_relaxed);
}

HRESULT CDiscardRing::RingLock(
    D3DRESOURCE& resource, D3DALLOCATION& allocation, D3DDDICB_LOCK& lock, bool mayGrow) {
    const bool discards = lock.Flags.Value & CallbackFlags::Discard;
    // Until the first discard after Enable, locks go straight to the runtime. Once copies_ is set,
    // all of them take the path below.
    if (!copies_ && !(copySize_ && discards))
        return resource.GetDevice().LockCb(lock);

    HRESULT result = S_OK;
    if (discards)
        result = Discard(resource, allocation, lock, mayGrow);
    else if (!base_ || !(lock.Flags.Value & CallbackFlags::IgnoreSync))
        result = Map(resource, lock);
    // Copy 2 of 256 bytes each begins at byte 512.
    if (result >= 0)
        lock.pData = base_ + copy_ * copySize_;
    return result;
}

HRESULT CDiscardRing::Discard(
    D3DRESOURCE& resource, D3DALLOCATION& allocation, D3DDDICB_LOCK& lock, bool mayGrow) {
    // With four copies, this serves the steps to copies 1, 2 and 3 without a call to Windows; the
    // discard after that goes on below.
    if (base_ && copy_ + 1 < copies_) {
        ++copy_;
        return S_OK;
    }
    // The very first discard only starts the ring, so it doesn't count as running out.
    exhaustions_ += copies_ > 0;
    if (copies_ && mayGrow && Adjust(resource, allocation)) {
        // Growing has replaced the handle, and the new allocation is already mapped, so Map isn't
        // needed.
        lock.hAllocation = allocation.GetHandle();
    } else if (const HRESULT result = Map(resource, lock); result < 0) {
        return result;
    }
    // The GPU uses none of this memory now, so the next copy is as good as any.
    copies_ = std::max(copies_, 1u);
    // Wraps to copy 0 after the last one, and also after growth, which leaves copy_ at the last.
    copy_ = (copy_ + 1) % copies_;
    return S_OK;
}

// Maps the allocation anew, so that Windows waits for the GPU or hands out fresh memory. Later
// locks get the same mapping and may write, whatever this one is for.
HRESULT CDiscardRing::Map(const D3DRESOURCE& resource, D3DDDICB_LOCK& lock) {
    Unmap(resource, lock.hAllocation);
    lock.Flags.Value &= ~(CallbackFlags::ReadOnly | CallbackFlags::WriteOnly);
    const HRESULT result = resource.GetDevice().LockCb(lock);
    if (result >= 0)
        base_ = static_cast<uint8_t*>(lock.pData);
    // On failure base_ stays null, as Unmap left it, so the next lock tries to map again.
    return result;
}

void CDiscardRing::Unmap(const D3DRESOURCE& resource, D3DKMT_HANDLE handle) {
    // A non-null base_ is the record of an open mapping; clearing it makes a second call do
    // nothing.
    if (std::exchange(base_, nullptr))
        resource.GetDevice().UnlockAllocation(handle);
}

HRESULT CDiscardRing::RingUnlock(const D3DRESOURCE& resource, D3DKMT_HANDLE handle) const {
    // An active ring stays mapped, so that later locks can reuse base_.
    return copies_ ? S_OK : resource.GetDevice().UnlockCb({1, &handle});
}

bool CDiscardRing::RingAdvanceGpu(uint32_t copy, uint32_t allocationSize) {
    // Copy 3 of 256 bytes needs an allocation of 1024. Copy 0 is accepted without a check, and a
    // refusal leaves the GPU's place as it was.
    if (copy && (uint64_t{copy} + 1) * copySize_ > allocationSize)
        return false;
    gpuOffset_ = copy * copySize_;
    return true;
}

// Called when a discard has found no copy left; now and then works out how many copies the program
// needs. True when the ring has moved into a larger allocation.
bool CDiscardRing::Adjust(D3DRESOURCE& resource, D3DALLOCATION& allocation) {
    const uint32_t now = presentedFrames.load(std::memory_order_relaxed);
    const uint32_t frames = now - adjustmentFrame_;
    // The first call passes and merely starts the measurement. For later ones, this also keeps the
    // divisor below from being zero.
    if (hasBeenAdjusted_ && frames <= kAdjustmentInterval)
        return false;
    // The average number of times per frame that the ring ran out, within limits: 100 times in 20
    // frames asks for 5 copies, and copies of 1 MiB could be at most 8.
    const uint32_t wanted =
        hasBeenAdjusted_ ? std::min({exhaustions_ / frames, kBudget / copySize_, kMaxCopies}) : 0;
    hasBeenAdjusted_ = true;
    adjustmentFrame_ = now;
    exhaustions_ = 0;
    // Must come before Reallocate, because retired_ has room for one handle only.
    FreeRetired(resource);
    return wanted > copies_ && Reallocate(resource, allocation, wanted);
}

bool CDiscardRing::Reallocate(D3DRESOURCE& resource, D3DALLOCATION& allocation, uint32_t copies) {
    LH_D3DDEVICE& device = resource.GetDevice();
    SarqResCreateParams params =
        DescribeAllocation(device.GetAdapterInfo(), resource.GetCreateArgs(), 1, 0);
    params.width = copySize_ * copies;
    SarqResInfo* layout = SarqResCreate(&params);
    if (!layout)
        return false;

    D3DDDI_ALLOCATIONINFO info = {0, nullptr, layout, sizeof *layout, 0, {}};
    D3DDDICB_ALLOCATE call = {nullptr, 0, resource.GetRuntimeHandle(), 0, 1, &info};
    const bool isAllocated = device.AllocateCb(call) >= 0;
    void* memory = isAllocated && SarqResEnsureLayout(layout)
                       ? device.LockAllocation(info.hAllocation, 0)
                       : nullptr;
    // The old allocation and its mapping are untouched so far, so after a failure the buffer
    // simply stays there.
    if (!memory) {
        if (isAllocated)
            device.DestroyAllocation(info.hAllocation);
        SarqResFree(layout);
        return false;
    }

    // Has to precede the new base_, which Unmap would otherwise clear, ending the wrong mapping.
    Unmap(resource, allocation.lockHandle);
    retired_ = allocation.GetHandle();
    // The batch now being written may still refer to the old allocation; FreeRetired flushes if
    // the count hasn't moved since.
    retiredBatch_ = device.GetSubmissionCount();
    // The allocation takes over the new layout and the old one is freed, so the hardware's pointer
    // must follow at once.
    SarqResFree(std::exchange(allocation.info, layout));
    Dovr3D::CSurfaceResource& hardware = *allocation.hardware;
    hardware.attachments.layout = layout;
    hardware.size = hardware.pitch = hardware.width = params.width;
    allocation.SetHandle(info.hAllocation);

    base_ = static_cast<uint8_t*>(memory);
    copies_ = copies;
    // The last copy, so that the step in Discard lands on copy 0: with 4 copies, (3 + 1) % 4.
    copy_ = copies - 1;
    return true;
}

void CDiscardRing::FreeRetired(const D3DRESOURCE& resource) {
    if (!retired_)
        return;
    LH_D3DDEVICE& device = resource.GetDevice();
    // Whether the batch is submitted or refused: none uses the retired allocation any more.
    if (retiredBatch_ == device.GetSubmissionCount())
        (void)device.Flush();
    device.DestroyAllocation(std::exchange(retired_, 0));
}

void CDiscardRing::Close(const D3DRESOURCE& resource, D3DKMT_HANDLE handle) {
    Unmap(resource, handle);
    FreeRetired(resource);
}

} // namespace D3d
