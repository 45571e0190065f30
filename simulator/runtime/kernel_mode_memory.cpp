#include <algorithm>
#include <cstring>
#include <ranges>
#include <set>
#include <utility>

#include "simulator/eu/refusal.h"
#include "simulator/runtime/kernel_mode.h"

namespace sim {
namespace {

using eu::Refuse;

// So many addresses between allocations stay unmapped, so that no stray address hits a neighbour.
constexpr uint32_t kGuardBytes = 0x10000;
constexpr uint64_t kEndOfAddresses = 0xF0000000;
constexpr uint32_t kMostRenames = 64;
constexpr uint32_t kSharedPlacement = 0x100;
// Replaced memory is free again after a certain batch. This number stands for that batch as long as
// queued calls may still name the memory.
constexpr uint64_t kNoBatchYet = ~uint64_t{0};

template <class Request>
void CheckNames(const Request& request) {
    if (request.hResource && (request.NumAllocations || request.HandleList))
        Refuse("a resource is named together with allocations");
}

// Refuses what Windows answers with an error, though the memory could be shown.
void CheckLock(const CAllocation& allocation, UINT flags) {
    using F = D3DDDICB_LOCKFLAGS;
    const auto has = [flags](UINT both) { return (flags & both) == both; };
    if (has(F::ReadOnly | F::WriteOnly))
        Refuse("a lock only to read and only to write");
    if (has(F::IgnoreSync | F::AcquireAperture))
        Refuse("a lock through the aperture that does not synchronise");
    if (has(F::UseAlternateVA) && !has(F::AcquireAperture))
        Refuse("another address without an aperture");
    if (!has(F::LockEntire))
        Refuse("a lock of no pages");
    if (has(F::NoExistingReference) && !has(F::Discard))
        Refuse("a promise about the old memory without a discard");
    if (has(F::Discard) && (allocation.Record().placement & kSharedPlacement))
        Refuse("a discard of memory that other processes share");
    if (allocation.Record().Tiling() != ETiling::Linear && !has(F::AcquireAperture))
        Refuse("a lock of tiled memory without an aperture, which moves it");
    if (allocation.replacedBefore)
        Refuse("a lock of memory that a discard has replaced");
    if (allocation.IsLockedThroughAperture())
        Refuse("a second lock of what is locked through the aperture");
    if (allocation.IsLocked() && has(F::AcquireAperture))
        Refuse("a lock through the aperture of what is locked without");
}

} // namespace

CAllocation* CKernelMode::FindAllocation(D3DKMT_HANDLE handle) const {
    const auto found = allocations_.find(handle);
    return found == allocations_.end() ? nullptr : found->second.get();
}

CAllocation& CKernelMode::Allocation(D3DKMT_HANDLE handle) const {
    CAllocation* allocation = FindAllocation(handle);
    if (!allocation)
        Refuse("allocation ", std::hex, handle, " does not exist, or no longer");
    return *allocation;
}

std::vector<D3DKMT_HANDLE> CKernelMode::AllocationsOf(HANDLE resource) const {
    std::vector<D3DKMT_HANDLE> handles;
    for (const auto& [handle, allocation] : allocations_) {
        if (allocation->resource == resource && !allocation->replacedBefore)
            handles.push_back(handle);
    }
    return handles;
}

size_t CKernelMode::CountAllocations() const {
    return std::ranges::count_if(
        allocations_, [](const auto& entry) { return entry.first == entry.second->firstHandle; });
}

size_t CKernelMode::CountAllocatedBytes() const {
    size_t bytes = 0;
    for (const auto& [handle, allocation] : allocations_)
        bytes += allocation->Bytes().size();
    return bytes;
}

template <class Request>
std::vector<D3DKMT_HANDLE> CKernelMode::HandlesOf(const Request& request) const {
    if (request.hResource)
        return AllocationsOf(request.hResource);
    return {request.HandleList, request.HandleList + request.NumAllocations};
}

// Finds a free address. Addresses come round again as late as possible. Answers 0 when none is
// left.
uint32_t CKernelMode::FindAddress(uint32_t size) {
    const uint64_t span = RoundUp(size, kTileBytes) + kGuardBytes;
    uint64_t address = nextAddress_;
    for (bool hasWrapped = false;;) {
        if (address + span > kEndOfAddresses) {
            if (std::exchange(hasWrapped, true))
                return 0;
            Finish();
            address = kFirstAllocationAddress;
        }
        const uint64_t tried = address;
        for (const auto& [handle, other] : allocations_) {
            const uint64_t end = other->Address() + RoundUp(other->Bytes().size(), kTileBytes);
            if (other->Address() < address + span && address < end + kGuardBytes)
                address = end + kGuardBytes;
        }
        if (address == tried)
            break;
    }
    nextAddress_ = address + span;
    return address;
}

D3DKMT_HANDLE CKernelMode::AddAllocation(const SAllocationRecord& record, void* systemMemory) {
    const uint32_t address = FindAddress(record.size[2]);
    if (!address)
        return 0;
    const D3DKMT_HANDLE handle = nextHandle_++;
    allocations_[handle] = std::make_shared<CAllocation>(record, address, systemMemory);
    allocations_[handle]->firstHandle = handle;
    return handle;
}

HRESULT CKernelMode::Allocate(D3DDDICB_ALLOCATE* request) {
    const std::span infos(request->pAllocationInfo, request->NumAllocations);
    if (infos.empty())
        Refuse("no allocations");
    std::vector<SAllocationRecord> records(infos.size());
    for (size_t i = 0; i < infos.size(); ++i) {
        if (infos[i].PrivateDriverDataSize != sizeof(SAllocationRecord))
            Refuse("an allocation with ", infos[i].PrivateDriverDataSize, " bytes of private data");
        std::memcpy(&records[i], infos[i].pPrivateDriverData, sizeof(SAllocationRecord));
        if (records[i].buildNumber != 2795)
            Refuse("an allocation described by build ", records[i].buildNumber);
        const bool isPrimary = infos[i].Flags.Value & D3DDDI_ALLOCATIONINFOFLAGS::Primary;
        if (infos[i].VidPnSourceId != (isPrimary ? records[i].display : 0))
            Refuse(
                "display ", infos[i].VidPnSourceId, " for an allocation that is not its primary");
        if (!records[i].size[2] && !layOut(records[i], adapterBlock))
            return E_INVALIDARG;
    }
    for (size_t i = 0; i < infos.size(); ++i) {
        infos[i].hAllocation = AddAllocation(records[i], const_cast<void*>(infos[i].pSystemMem));
        if (!infos[i].hAllocation) {
            for (const D3DDDI_ALLOCATIONINFO& made : infos.first(i))
                allocations_.erase(made.hAllocation);
            return D3DERR_OUTOFVIDEOMEMORY;
        }
        Allocation(infos[i].hAllocation).resource = request->hResource;
        Allocation(infos[i].hAllocation).isPrimary =
            infos[i].Flags.Value & D3DDDI_ALLOCATIONINFOFLAGS::Primary;
        std::memcpy(infos[i].pPrivateDriverData, &records[i], sizeof(SAllocationRecord));
    }
    // A resource that other processes may open is made in one call.
    if (request->hResource && resources_.contains(request->hResource) &&
        (records[0].placement & kSharedPlacement))
        Refuse("a shared resource that grows");
    if (request->hResource)
        request->hKMResource =
            resources_.try_emplace(request->hResource, nextHandle_++).first->second;
    return S_OK;
}

// Frees allocations. Queued batches keep their memory until they have run. A resource ends with the
// call that names it.
HRESULT CKernelMode::Deallocate(const D3DDDICB_DEALLOCATE* request) {
    const std::vector<D3DKMT_HANDLE> handles = HandlesOf(*request);
    for (const D3DKMT_HANDLE handle : handles) {
        if (Allocation(handle).resource != Allocation(handles[0]).resource)
            Refuse("allocations of several resources are freed at once");
    }
    for (const D3DKMT_HANDLE handle : handles) {
        const D3DKMT_HANDLE first = Allocation(handle).firstHandle;
        std::erase_if(allocations_, [&](const auto& entry) {
            if (entry.second->firstHandle != first)
                return false;
            if (entry.second->IsLocked())
                Refuse("memory is freed that is still locked");
            return true;
        });
    }
    resources_.erase(request->hResource);
    return S_OK;
}

HRESULT CKernelMode::SetPriority(const D3DDDICB_SETPRIORITY* request) {
    CheckNames(*request);
    const std::vector<D3DKMT_HANDLE> handles = HandlesOf(*request);
    for (size_t i = 0; i < handles.size(); ++i)
        Allocation(handles[i]).priority = request->pPriorities[request->hResource ? 0 : i];
    return S_OK;
}

HRESULT CKernelMode::QueryResidency(const D3DDDICB_QUERYRESIDENCY* request) {
    CheckNames(*request);
    for (const D3DKMT_HANDLE handle : HandlesOf(*request))
        Allocation(handle);
    std::fill_n(
        request->pResidencyStatus, request->hResource ? 1 : request->NumAllocations, residency);
    return S_OK;
}

void CKernelMode::NoteQueuedCall() {
    const std::lock_guard lock(mutex_);
    ++queuedCalls_;
}

void CKernelMode::NoteMadeCall() {
    const std::lock_guard lock(mutex_);
    ++madeCalls_;
    for (const auto& [handle, allocation] : allocations_) {
        if (allocation->replacedBefore == kNoBatchYet && allocation->replacedAtCall <= madeCalls_)
            allocation->replacedBefore = queues.SubmittedCount() + 1;
    }
}

// Gives a discarded allocation fresh memory, and answers 0 when there is none to be had. The buffer
// that the driver is filling may name the old memory, unless the driver says otherwise. So the old
// memory is free again only when each context that has used the allocation has run its next batch;
// before the first use that may be any context.
D3DKMT_HANDLE CKernelMode::Rename(D3DKMT_HANDLE handle, bool isUnreferenced) {
    CAllocation& old = Allocation(handle);
    if (isUnreferenced && HasRun(old.lastUses))
        return handle;
    std::set<const void*> users;
    for (const auto& [otherHandle, other] : allocations_) {
        if (other->firstHandle == old.firstHandle)
            std::ranges::copy(
                other->lastUses | std::views::keys, std::inserter(users, users.end()));
    }
    if (users.empty())
        std::ranges::copy(contexts_ | std::views::keys, std::inserter(users, users.end()));
    const auto isFree = [&](const CAllocation& replaced) {
        return replaced.replacedBefore && std::ranges::all_of(users, [&](const void* context) {
            return HasRunNext(context, replaced.replacedBefore);
        });
    };
    D3DKMT_HANDLE fresh = 0;
    uint32_t count = 0;
    for (const auto& [otherHandle, other] : allocations_) {
        if (other->firstHandle != old.firstHandle)
            continue;
        ++count;
        if (otherHandle != handle && isFree(*other))
            fresh = otherHandle;
    }
    if (!fresh && count < kMostRenames)
        fresh = AddAllocation(old.Record(), nullptr);
    if (!fresh) {
        if (!isUnreferenced)
            return 0;
        WaitFor(old.lastUses);
        return handle;
    }
    CAllocation& taken = Allocation(fresh);
    taken.firstHandle = old.firstHandle;
    taken.resource = old.resource;
    taken.replacedBefore = 0;
    old.replacedAtCall = queuedCalls_;
    old.replacedBefore = queuedCalls_ > madeCalls_ ? kNoBatchYet : queues.SubmittedCount() + 1;
    return fresh;
}

HRESULT CKernelMode::Lock(D3DDDICB_LOCK* request) {
    using F = D3DDDICB_LOCKFLAGS;
    const UINT flags = request->Flags.Value;
    CheckLock(Allocation(request->hAllocation), flags);
    // The processor can't see this memory. The driver may try to lock it, and then takes a copy.
    if (Allocation(request->hAllocation).Record().placement & SAllocationRecord::kNotLockable)
        return E_INVALIDARG;
    if (flags & F::Discard) {
        const D3DKMT_HANDLE fresh = Rename(request->hAllocation, flags & F::NoExistingReference);
        if (!fresh)
            return D3DERR_WASSTILLDRAWING;
        request->hAllocation = fresh;
    }
    CAllocation& allocation = Allocation(request->hAllocation);
    const LastBatches& awaited = flags & F::ReadOnly ? allocation.lastWrites : allocation.lastUses;
    if (!(flags & F::IgnoreSync) && !HasRun(awaited)) {
        if (flags & F::DonotWait)
            return D3DERR_WASSTILLDRAWING;
        WaitFor(awaited);
    }
    request->pData = allocation.Lock(flags & F::AcquireAperture);
    return S_OK;
}

HRESULT CKernelMode::Unlock(const D3DDDICB_UNLOCK* request) {
    if (!request->NumAllocations)
        Refuse("nothing is unlocked");
    for (const D3DKMT_HANDLE handle : std::span(request->phAllocations, request->NumAllocations)) {
        if (!Allocation(handle).Unlock())
            Refuse("allocation ", std::hex, handle, " is unlocked, but was not locked");
    }
    return S_OK;
}

} // namespace sim
