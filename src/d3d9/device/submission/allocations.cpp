// Allocations that the driver makes, locks and gives back one by one.
#include "d3d9/device/device.h"
#include "d3d9/resources/resource_cache.h"
#include "platform/results.h"
#include "surface_layout/resource_info.h"

namespace D3d {
namespace {

using Flags = D3DDDICB_LOCKFLAGS;

// The two flags are set and cleared as a pair: ToCallbackFlags adds them, and LockAllocation
// removes both for its second try.
constexpr UINT kWithoutWaiting = Flags::DonotWait | Flags::IgnoreSync;

UINT ToCallbackFlags(uint32_t flags) {
    // Each lock covers the whole allocation. Read-only access through the aperture, for example,
    // becomes LockEntire, ReadOnly and the three aperture flags.
    UINT value = Flags::LockEntire;
    if (flags & kLockReadOnly)
        value |= Flags::ReadOnly;
    if (flags & kLockWriteOnly)
        value |= Flags::WriteOnly;
    if (flags & kLockDoNotWait)
        value |= kWithoutWaiting;
    if (flags & kLockThroughAperture)
        value |= Flags::DonotEvict | Flags::AcquireAperture | Flags::UseAlternateVA;
    return value;
}

D3DDDICB_LOCK MakeLock(D3DKMT_HANDLE allocation, UINT flags) {
    D3DDDICB_LOCK lock{};
    lock.hAllocation = allocation;
    lock.Flags.Value = flags;
    return lock;
}

} // namespace

D3DKMT_HANDLE LH_D3DDEVICE::CreateAllocation(SarqResInfo& info, const void* systemMemory) {
    D3DDDI_ALLOCATIONINFO allocation{};
    allocation.pSystemMem = systemMemory;
    allocation.pPrivateDriverData = &info;
    allocation.PrivateDriverDataSize = SarqResGetInfoSize();
    D3DDDICB_ALLOCATE request{};
    request.NumAllocations = 1;
    request.pAllocationInfo = &allocation;

    // A failure may mean that memory is short, so the cache of destroyed resources is emptied
    // before the one retry. A device without its cache yet simply asks again.
    if (AllocateCb(request) < 0) {
        if (resourceCache_)
            resourceCache_->Empty();
        if (AllocateCb(request) < 0)
            return 0;
    }
    // If no layout can be had, the fresh allocation is given back, because the caller gets 0 and
    // would have no handle to free it with.
    if (SarqResEnsureLayout(&info))
        return allocation.hAllocation;
    DestroyAllocation(allocation.hAllocation);
    return 0;
}

HRESULT LH_D3DDEVICE::DestroyAllocation(D3DKMT_HANDLE allocation) {
    // The null resource makes the runtime go by the handle list.
    return DeallocateCb({.hResource = nullptr, .NumAllocations = 1, .HandleList = &allocation});
}

void* LH_D3DDEVICE::LockAllocation(D3DKMT_HANDLE allocation, uint32_t flags) {
    D3DDDICB_LOCK lock = MakeLock(allocation, ToCallbackFlags(flags));
    HRESULT result = LockCb(lock);
    // Only a busy allocation leads to a second, waiting lock, so a caller that passed
    // kLockDoNotWait may still block here. Other failures give null at once.
    if (result == D3DERR_WASSTILLDRAWING && flags & kLockDoNotWait) {
        lock.Flags.Value &= ~kWithoutWaiting;
        result = LockCb(lock);
    }
    return result >= 0 ? lock.pData : nullptr;
}

void* LH_D3DDEVICE::LockAllocationDiscard(D3DKMT_HANDLE& allocation) {
    constexpr UINT kDiscard = Flags::WriteOnly | Flags::LockEntire | Flags::Discard;
    D3DDDICB_LOCK lock = MakeLock(allocation, kDiscard);
    if (LockCb(lock) < 0) {
        // The runtime has no other copy of the memory left. Once the batch is gone, taken or
        // refused, the runtime may wait for a copy.
        (void)Flush();
        // NoExistingReference promises that no unsent commands use the allocation, which holds
        // only after the flush above.
        lock = MakeLock(allocation, kDiscard | Flags::NoExistingReference);
        if (LockCb(lock) < 0)
            return nullptr;
    }
    // From here on the caller must use this handle, for unlocking too. After a failure the old one
    // is still in place.
    allocation = lock.hAllocation;
    return lock.pData;
}

bool LH_D3DDEVICE::UnlockAllocation(D3DKMT_HANDLE allocation) {
    return UnlockCb({.NumAllocations = 1, .phAllocations = &allocation}) >= 0;
}

} // namespace D3d
