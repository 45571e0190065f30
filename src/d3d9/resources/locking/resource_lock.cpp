#include "d3d9/resources/locking/resource_lock.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/pending_resolves.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"
#include "d3d9/state/textures/texture_stages.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "platform/results.h"

namespace D3d {

namespace {

using Flags = D3DDDICB_LOCKFLAGS;

constexpr uint32_t kThroughAperture =
    Flags::DonotEvict | Flags::AcquireAperture | Flags::UseAlternateVA;

HRESULT Unmap(const D3DRESOURCE& resource, D3DALLOCATION& allocation) {
    allocation.isPersistentlyMapped = false;
    allocation.lockCount = 0;
    if (!std::exchange(allocation.mappedAddress, nullptr))
        return S_OK;
    return allocation.ring.RingUnlock(resource, allocation.lockHandle);
}

D3DDDICB_LOCK DescribeLock(const D3DALLOCATION& allocation, uint32_t flags) {
    D3DDDICB_LOCK lock = {};
    lock.hAllocation = allocation.lockHandle;
    lock.Flags.Value = flags | Flags::LockEntire;
    if (!allocation.IsTiled())
        return lock;
    // A lock through an aperture always waits for the GPU, whatever the program promises.
    if (flags & Flags::IgnoreSync)
        lock.Flags.Value &= ~(Flags::IgnoreSync | Flags::DonotWait);
    lock.Flags.Value |= kThroughAperture;
    return lock;
}

// Has a further lock of an allocation wait for the GPU. Windows can't do that here: the allocation
// is mapped already, and Windows lets no aperture be taken twice. The open locks waited for all but
// the batches since. Every batch ends with a write into the completion record, so once that can be
// locked, they are done. The runtime expects a lock beside an open one to succeed, unless the
// program doesn't want to wait.
HRESULT WaitForLaterUses(
    const D3DRESOURCE& resource, const D3DALLOCATION& allocation, uint32_t flags) {
    const LH_D3DCONTEXT* context = resource.GetDevice().GetContext();
    const EGpuUse awaited = flags & Flags::ReadOnly ? EGpuUse::Write : EGpuUse::ReadOrWrite;
    if (!context || !allocation.MayBeInUse(awaited))
        return S_OK;
    auto& work = *context->GetHardwareContext().GetResourceManager();
    D3DDDICB_LOCK lock = {};
    lock.hAllocation = work.GetCompletionRecordHandle();
    lock.Flags.Value = (flags & Flags::DonotWait) | Flags::ReadOnly | Flags::LockEntire;
    const HRESULT result = resource.GetDevice().LockCb(lock);
    if (result >= 0)
        (void)resource.GetDevice().UnlockCb({1, &lock.hAllocation}); // the record stays mapped
    else if (result == D3DERR_DEVICEREMOVED || (flags & Flags::DonotWait))
        return result;
    else
        (void)work.WaitForSequence(work.GetSubmittedSequence()); // fails only if the GPU is lost
    return S_OK;
}

// Copies only this subresource, there and back: the GPU may be writing the others meanwhile.
HRESULT LockThroughCompanion(D3DSUBRESOURCE& subresource, uint32_t flags) {
    uint32_t& lockCount = subresource.GetCompanionLockCount();
    D3DSUBRESOURCE* copy =
        lockCount ? GetCompanionCopy(subresource) : RefreshCompanionCopy(subresource);
    if (!copy)
        return E_OUTOFMEMORY;
    const HRESULT result = LockSubresource(*copy, flags & (Flags::ReadOnly | Flags::WriteOnly));
    if (result < 0)
        DestroyCompanionCopy(subresource.GetResource());
    else
        ++lockCount;
    return result;
}

HRESULT UnlockThroughCompanion(D3DSUBRESOURCE& subresource, D3DSUBRESOURCE& companion) {
    uint32_t& lockCount = subresource.GetCompanionLockCount();
    if (!lockCount)
        return S_OK;
    --lockCount;
    D3DRESOURCE& resource = subresource.GetResource();
    const bool wasWritten = !companion.GetAllocation().isLockedReadOnly;
    HRESULT result = UnlockSubresource(companion);
    if (result >= 0 && wasWritten) {
        const RECT whole = subresource.GetRectangle();
        LH_D3DDEVICE& device = resource.GetDevice();
        result = SubmitForGood(device, [&] {
            return device.GetBlitContext()->Blt({&companion, whole, &subresource, whole});
        });
    }
    DestroyCompanionCopy(resource);
    return result;
}

// Submits the batch if a lock has to wait for it: Windows knows only what has been submitted. False
// when the runtime refuses the batch, so that the memory lacks what was drawn.
bool SubmitWorkOn(const D3DSUBRESOURCE& subresource, uint32_t flags) {
    LH_D3DDEVICE& device = subresource.GetResource().GetDevice();
    if (flags & (Flags::IgnoreSync | Flags::Discard))
        return true;
    if (LH_D3DCONTEXT* context = device.GetContext())
        context->GetGpuUsage().FlushMarks();
    const bool isDrawn = subresource.IsBusy(EGpuUse::Write);
    const bool isAwaited =
        isDrawn || (!(flags & Flags::ReadOnly) && subresource.IsBusy(EGpuUse::Read));
    // When the batch only reads the subresource, its loss does no harm here.
    return !isAwaited || device.Flush() || !isDrawn;
}

HRESULT LockDirectly(D3DSUBRESOURCE& subresource, uint32_t flags) {
    D3DRESOURCE& resource = subresource.GetResource();
    D3DALLOCATION& allocation = subresource.GetAllocation();
    HRESULT result = MapAllocation(resource, allocation, flags, true);
    if (!(flags & Flags::Discard))
        return result;
    if (result < 0) {
        // Whether the batch is submitted or refused, it no longer holds old memory that could serve
        // again.
        (void)resource.GetDevice().Flush();
        result = MapAllocation(resource, allocation, flags | Flags::NoExistingReference, true);
    }
    if (result < 0)
        return result;
    (void)RenameAllocation(subresource, allocation.GetLockedMemory()); // new memory: cannot fail
    // The GPU has done nothing with the fresh memory yet, so locks of other levels need not wait.
    // But while the batch that is being written uses the old memory, that use must stay on record.
    if (!subresource.IsBusy(EGpuUse::ReadOrWrite))
        allocation.MarkIdle(EGpuUse::ReadOrWrite);
    return result;
}

} // namespace

HRESULT MapAllocation(
    D3DRESOURCE& resource, D3DALLOCATION& allocation, uint32_t flags, bool mayWait) {
    // Programs fill buffers bit by bit, with a lock for each. Only the first of these asks the
    // runtime.
    const bool isPersistent = (flags & Flags::IgnoreSync) && resource.IsBuffer();
    if (!allocation.lockCount && (!isPersistent || (flags & Flags::Discard)))
        Unmap(resource, allocation);

    if (!allocation.mappedAddress) {
        D3DDDICB_LOCK lock = DescribeLock(allocation, flags);
        const HRESULT result = allocation.ring.RingLock(resource, allocation, lock, mayWait);
        if (result < 0)
            return result;
        allocation.lockHandle = lock.hAllocation;
        allocation.mappedAddress = static_cast<uint8_t*>(lock.pData);
        allocation.isPersistentlyMapped = isPersistent;
    } else if (!(flags & Flags::IgnoreSync)) {
        if (const HRESULT result = WaitForLaterUses(resource, allocation, flags); result < 0)
            return result;
    }
    if (!(flags & (Flags::IgnoreSync | Flags::Discard)))
        allocation.MarkIdle(flags & Flags::ReadOnly ? EGpuUse::Write : EGpuUse::ReadOrWrite);
    const bool haveOthersOnlyRead = !allocation.lockCount || allocation.isLockedReadOnly;
    allocation.isLockedReadOnly = haveOthersOnlyRead && (flags & Flags::ReadOnly);
    ++allocation.lockCount;
    return S_OK;
}

bool RenameAllocation(D3DSUBRESOURCE& subresource, const SRenamedMemory& memory) {
    const D3DRESOURCE& resource = subresource.GetResource();
    D3DALLOCATION& allocation = subresource.GetAllocation();
    if (!memory.allocation || !allocation.hardware ||
        !allocation.ring.RingAdvanceGpu(memory.copy, allocation.hardware->width))
        return false;
    allocation.SetHandle(memory.allocation);
    if (resource.IsBuffer()) {
        // Draws look up the memory of buffers every time, so nothing is bound anew. A shader that
        // reads past the buffer's end must not find the ring's next copy there.
        Dovr3D::CResource& buffer = *allocation.hardware;
        buffer.size = subresource.GetRingOffset() + subresource.GetWidth();
        buffer.dirtyMask |= buffer.rebindMask;
        return true;
    }
    LH_D3DCONTEXT* context = resource.GetDevice().GetContext();
    if (!context)
        return true;
    for (D3DSUBRESOURCE& sibling : resource.GetSubresources())
        sibling.InvalidateClearMemory();
    context->GetTextureStages().RebindResource(resource);
    context->GetTargets().RebindResource(resource);
    return true;
}

HRESULT LockSubresource(D3DSUBRESOURCE& subresource, uint32_t flags) {
    D3DRESOURCE& resource = subresource.GetResource();
    const D3DALLOCATION& allocation = subresource.GetAllocation();
    if (resource.IsInSystemMemory())
        return E_INVALIDARG;
    if (subresource.GetMappedCompanion())
        return LockThroughCompanion(subresource, flags);
    if (!ResolveIntoMemory(subresource))
        return E_OUTOFMEMORY;

    // The runtime gives no aperture for a surface that other processes may use.
    const bool hasNoAperture = allocation.IsTiled() && resource.IsShared() &&
                               !resource.IsOpened() && !allocation.IsPrimary();
    if (hasNoAperture || !allocation.isMappable)
        return LockThroughCompanion(subresource, flags);

    if (!SubmitWorkOn(subresource, flags))
        return E_OUTOFMEMORY;
    const HRESULT result = LockDirectly(subresource, flags);
    if (result >= 0 || !allocation.IsTiled() || (result == E_INVALIDARG && resource.IsShared()) ||
        (result == D3DERR_WASSTILLDRAWING && (flags & Flags::DonotWait)))
        return result;
    // All apertures are taken.
    if (result == D3DERR_NOTAVAILABLE)
        return D3DERR_WASSTILLDRAWING;
    // While other locks are open a copy cannot serve: the program writes through the addresses that
    // it has got already.
    return allocation.lockCount ? result : LockThroughCompanion(subresource, flags);
}

HRESULT UnlockSubresource(D3DSUBRESOURCE& subresource) {
    if (D3DSUBRESOURCE* companion = subresource.GetMappedCompanion())
        return UnlockThroughCompanion(subresource, *companion);

    D3DALLOCATION& allocation = subresource.GetAllocation();
    if (!allocation.lockCount)
        return S_OK;
    HRESULT result = S_OK;
    if (!--allocation.lockCount && !allocation.isPersistentlyMapped)
        result = Unmap(subresource.GetResource(), allocation);
    if (allocation.isLockedReadOnly)
        return result;
    if (!subresource.GetResource().IsBuffer())
        allocation.NoteWritten();
    // The commands that take over a new stencil are submitted at once: if their batch was lost
    // later, nothing would tell that they have to be repeated.
    const auto note = [&] { return NoteMemoryWritten(subresource) ? S_OK : E_OUTOFMEMORY; };
    const HRESULT noted = subresource.GetFormat().surfaceFormat == ESurfaceFormat::D24S8
                              ? SubmitForGood(subresource.GetResource().GetDevice(), note)
                              : note();
    return std::min(result, noted);
}

void AbandonLocks(D3DRESOURCE& resource) {
    for (D3DSUBRESOURCE& subresource : resource.GetSubresources()) {
        subresource.GetCpuCopy().Abandon();
        subresource.GetCompanionLockCount() = 0;
    }
    for (D3DALLOCATION& allocation : resource.GetAllocations())
        Unmap(resource, allocation);
    if (D3DRESOURCE* companion = resource.GetStandIns().companionCopy)
        AbandonLocks(*companion);
}

CScopedLock::CScopedLock(D3DSUBRESOURCE& subresource, uint32_t callbackFlags) {
    if (!subresource.GetResource().IsInSystemMemory() &&
        LockSubresource(subresource, callbackFlags) >= 0)
        locked_ = &subresource;
    isMapped_ =
        locked_ || (subresource.GetResource().IsInSystemMemory() && subresource.GetAddress());
}

bool CScopedLock::Unlock() {
    return !locked_ || UnlockSubresource(*std::exchange(locked_, nullptr)) >= 0;
}

} // namespace D3d
