#include <bit>

#include "d3d9/device/context/hardware_work.h"
#include "d3d9/queries/query_resource.h"
#include "d3d9/resources/kernel_escapes.h"
#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"
#include "d3d9/resources/stand_ins.h"
#include "surface_layout/cache_policy.h"

namespace D3d {

namespace {

using Flags = D3DDDI_LOCKFLAGS;
using AsyncFlags = D3DDDI_LOCKASYNCFLAGS;
using CallbackFlags = D3DDDICB_LOCKFLAGS;

template <class Arguments>
D3DSUBRESOURCE* FindSubresource(const Arguments& arguments) {
    const D3DRESOURCE* resource = D3DRESOURCE::FromHandle(arguments.hResource);
    return resource ? resource->FindSubresource(arguments.SubResourceIndex) : nullptr;
}

bool AreConsistent(uint32_t flags) {
    return !((flags & Flags::ReadOnly) && (flags & (Flags::WriteOnly | Flags::Discard))) &&
           std::popcount(flags & (Flags::RangeValid | Flags::AreaValid | Flags::BoxValid)) <= 1;
}

uint32_t GetCallbackFlags(uint32_t flags) {
    // Fresh memory makes NoOverwrite's promise needless. And where the memory can't be discarded
    // after all, the lock has to wait for the GPU, which NoOverwrite would prevent.
    if (flags & Flags::Discard)
        flags &= ~Flags::NoOverwrite;
    constexpr struct {
        uint32_t runtime;
        uint32_t callback;
    } kFlags[] = {
        {Flags::ReadOnly, CallbackFlags::ReadOnly},
        {Flags::WriteOnly, CallbackFlags::WriteOnly},
        {Flags::NoOverwrite, CallbackFlags::DonotWait | CallbackFlags::IgnoreSync},
        {Flags::DoNotWait, CallbackFlags::DonotWait},
        {Flags::Discard, CallbackFlags::Discard},
    };
    uint32_t callbackFlags = 0;
    for (const auto& [runtime, callback] : kFlags)
        callbackFlags |= flags & runtime ? callback : 0;
    return callbackFlags;
}

// What a lock asks for: a box of texels, or everything from a byte offset on.
struct SLockedPart {
    D3DDDIBOX box;
    uint32_t offset = 0;
    bool isInside = true;
};

template <class Arguments>
SLockedPart GetLockedPart(const D3DSUBRESOURCE& subresource, const Arguments& arguments) {
    using ItsFlags = decltype(arguments.Flags);
    SLockedPart part = {
        {0, 0, subresource.GetWidth(), subresource.GetHeight(), 0, subresource.GetDepth()}};
    if (arguments.Flags.Value & ItsFlags::RangeValid) {
        const uint32_t size = subresource.GetResource().IsBuffer()
                                  ? subresource.GetWidth()
                                  : subresource.GetAllocation().info->tex.lockSize;
        part.offset = arguments.Range.Offset;
        part.isInside = uint64_t{part.offset} + arguments.Range.Size <= size;
        return part;
    }
    if (arguments.Flags.Value & ItsFlags::BoxValid) {
        part.box = arguments.Box;
    } else if (arguments.Flags.Value & ItsFlags::AreaValid) {
        const RECT& area = arguments.Area;
        part.box = {
            UINT(area.left), UINT(area.top), UINT(area.right), UINT(area.bottom), 0, part.box.Back};
    }
    part.isInside = subresource.Contains(part.box);
    return part;
}

template <class Arguments>
void AnswerAddress(
    const D3DSUBRESOURCE& subresource, const SLockedPart& part, Arguments& arguments) {
    const SFormat& format = subresource.GetFormat();
    const bool hasBytes = format.IsPlanar() || subresource.GetResource().IsBuffer();
    const uint32_t x = hasBytes ? part.box.Left : part.box.Left * format.bitsPerPixel / 8;
    const SRows rows = subresource.GetRows();
    arguments.pSurfData = rows.From(x + part.offset, part.box.Top).address;
    arguments.Pitch = rows.pitch;
    arguments.SlicePitch = 0;
}

// Whether a lock of the box may get new memory in place of the old, which the GPU may still read.
// That can't be while another lock has handed out the old memory, nor where other processes would
// go on with it. And it is always the whole allocation that is replaced. A program gives up all
// levels and faces with the first one; when it discards one of the others, it may have filled some
// already.
bool CanBeDiscarded(const D3DSUBRESOURCE& subresource, const D3DDDIBOX& box) {
    const D3DRESOURCE& resource = subresource.GetResource();
    const D3DALLOCATION& allocation = subresource.GetAllocation();
    if (allocation.lockCount || resource.IsShared() || !SarqResIsDirectlyMappable(allocation.info))
        return false;
    if (resource.IsBuffer())
        return true;
    const bool isFirst = !subresource.GetMipLevel() && !subresource.GetCubeFace();
    const bool isWhole =
        !box.Left && !box.Top && !box.Front && box.Right >= subresource.GetWidth() &&
        box.Bottom >= subresource.GetHeight() && box.Back >= subresource.GetDepth();
    return isFirst && isWhole && !resource.IsRotated();
}

bool IsLockedInCopy(const D3DRESOURCE& resource) {
    return resource.GetKind() == EResourceKind::Volume || resource.GetFormat().IsBlockCompressed();
}

HRESULT LockForApplication(D3DDDIARG_LOCK& arguments) {
    const uint32_t flags = arguments.Flags.Value;
    D3DSUBRESOURCE* subresource = FindSubresource(arguments);
    if (!AreConsistent(flags) || !subresource)
        return E_INVALIDARG;
    const D3DRESOURCE& resource = subresource->GetResource();
    if (resource.IsInSystemMemory() ||
        (subresource->GetAllocation().info->tex.flags.placement & SarqPlacement::kNotLockable))
        return E_INVALIDARG;
    const SLockedPart part = GetLockedPart(*subresource, arguments);
    if (!part.isInside)
        return E_INVALIDARG;
    if (resource.IsOverlay() &&
        !MayWriteOverlaySurface(resource, resource.GetIndexOf(*subresource)))
        return D3DERR_WASSTILLDRAWING;

    if (!(flags & Flags::ReadOnly))
        subresource->InvalidateClearMemory();
    uint32_t callbackFlags = GetCallbackFlags(flags);
    // The copy that the application gets is filled from the allocation, which must be readable for
    // that even if the application only writes.
    const bool isInCopy = IsLockedInCopy(resource);
    if (isInCopy)
        callbackFlags &= ~CallbackFlags::WriteOnly;
    if (!CanBeDiscarded(*subresource, part.box))
        callbackFlags &= ~CallbackFlags::Discard;
    const HRESULT result = LockSubresource(*subresource, callbackFlags);
    if (result < 0)
        return result;
    if (!isInCopy) {
        AnswerAddress(*subresource, part, arguments);
        if (OnQueryLocked(subresource->GetResource(), flags, arguments.pSurfData))
            return S_OK;
        (void)UnlockSubresource(*subresource); // the lock fails anyway
        arguments.pSurfData = nullptr;
        return D3DERR_WASSTILLDRAWING;
    }

    const CCpuCopy::SMapping copy = subresource->GetCpuCopy().Open(
        *subresource, part.box, !(flags & Flags::Discard), !(flags & Flags::ReadOnly));
    arguments.pSurfData = copy.address;
    arguments.Pitch = copy.pitch;
    arguments.SlicePitch = resource.GetKind() == EResourceKind::Volume ? copy.slicePitch : 0;
    if (copy.address)
        return S_OK;
    (void)UnlockSubresource(*subresource);
    return E_OUTOFMEMORY;
}

HRESULT UnlockForApplication(D3DSUBRESOURCE& subresource) {
    if (!subresource.IsMapped())
        return S_OK;
    const bool wasWritten = !subresource.GetAllocation().isLockedReadOnly;
    subresource.GetCpuCopy().Close(subresource);
    const HRESULT result = UnlockSubresource(subresource);
    if (result >= 0)
        OnQueryUnlocked(subresource.GetResource());
    if (result < 0 || !wasWritten || !subresource.GetResource().IsRotated())
        return result;
    // A rotated primary has a stand-in that is scanned out, and no present would bring it up to
    // date.
    return SubmitForGood(
        subresource.GetResource().GetDevice(), [&] { return UpdateScannedOut(subresource); });
}

// Runs while another thread may be inside any other entry of the device. So it touches nothing that
// such an entry changes, and doesn't even ask whether the batch that is being written uses the
// buffer.
HRESULT LockWithoutWaiting(D3DDDIARG_LOCKASYNC& arguments) {
    const uint32_t flags = arguments.Flags.Value;
    const D3DRESOURCE* resource = D3DRESOURCE::FromHandle(arguments.hResource);
    if (!(flags & (AsyncFlags::NoOverwrite | AsyncFlags::Discard)) || !resource ||
        !resource->IsBuffer() || resource->IsInSystemMemory())
        return E_NOTIMPL;
    D3DSUBRESOURCE* buffer = FindSubresource(arguments);
    const SLockedPart part = buffer ? GetLockedPart(*buffer, arguments) : SLockedPart{{}, 0, false};
    if (!part.isInside)
        return E_INVALIDARG;

    D3DALLOCATION& allocation = buffer->GetAllocation();
    const bool discards = flags & AsyncFlags::Discard;
    // Refuses the discard: the runtime then calls the ordinary Lock, which may wait.
    if (discards && !CanBeDiscarded(*buffer, part.box))
        return D3DERR_WASSTILLDRAWING;
    const uint32_t callbackFlags = GetCallbackFlags(discards ? Flags::Discard : Flags::NoOverwrite);
    if (MapAllocation(buffer->GetResource(), allocation, callbackFlags, false) < 0)
        return discards ? D3DERR_WASSTILLDRAWING : E_OUTOFMEMORY;

    if (discards)
        arguments.hCookie = std::bit_cast<HANDLE>(allocation.GetLockedMemory());
    AnswerAddress(*buffer, part, arguments);
    return S_OK;
}

} // namespace

HRESULT Lock(HANDLE device, D3DDDIARG_LOCK* arguments) {
    return RunResourceEntry(ETraceEvent::Lock, E_INVALIDARG, device, arguments, [&](LH_D3DDEVICE&) {
        return arguments->Flags.Value & Flags::NotifyOnly ? S_OK : LockForApplication(*arguments);
    });
}

HRESULT Unlock(HANDLE device, const D3DDDIARG_UNLOCK* arguments) {
    return RunResourceEntry(
        ETraceEvent::Unlock, E_INVALIDARG, device, arguments, [&](LH_D3DDEVICE&) {
            if ((arguments->Flags.Value & D3DDDI_UNLOCKFLAGS::NotifyOnly) || !arguments->hResource)
                return S_OK;
            D3DSUBRESOURCE* subresource = FindSubresource(*arguments);
            return subresource ? UnlockForApplication(*subresource) : E_INVALIDARG;
        });
}

HRESULT LockAsync(HANDLE device, D3DDDIARG_LOCKASYNC* arguments) {
    return RunResourceEntry(
        ETraceEvent::LockAsync, E_NOTIMPL, device, arguments, [&](LH_D3DDEVICE&) {
            return arguments->Flags.Value & AsyncFlags::NotifyOnly ? S_OK
                                                                   : LockWithoutWaiting(*arguments);
        });
}

HRESULT UnlockAsync(HANDLE device, const D3DDDIARG_UNLOCKASYNC* arguments) {
    return RunResourceEntry(
        ETraceEvent::UnlockAsync, E_OUTOFMEMORY, device, arguments, [&](LH_D3DDEVICE&) {
            if ((arguments->Flags.Value & D3DDDI_UNLOCKASYNCFLAGS::NotifyOnly) ||
                !arguments->hResource)
                return S_OK;
            D3DSUBRESOURCE* buffer = FindSubresource(*arguments);
            if (!buffer)
                return E_INVALIDARG;
            return UnlockSubresource(*buffer) < 0 ? E_OUTOFMEMORY : S_OK;
        });
}

HRESULT Rename(HANDLE device, const D3DDDIARG_RENAME* arguments) {
    return RunResourceEntry(ETraceEvent::Rename, E_OUTOFMEMORY, device,
        arguments && arguments->hResource, [&](LH_D3DDEVICE&) {
            D3DSUBRESOURCE* subresource = FindSubresource(*arguments);
            const auto memory = std::bit_cast<SRenamedMemory>(arguments->hCookie);
            return subresource && subresource->GetResource().IsBuffer() &&
                           RenameAllocation(*subresource, memory)
                       ? S_OK
                       : E_INVALIDARG;
        });
}

} // namespace D3d
