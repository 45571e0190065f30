/*
 * Ties the media side to a Direct3D device: it hangs one CMediaDevice on the device as its guest,
 * and shares out GPU contexts and status slots among the users. Observers of surfaces form a
 * linked list through their own members, which their constructors and destructors keep, so adding
 * or removing one allocates nothing. Work for a slot needs CreateGpuContext first, then
 * WaitForResources for each surface before it is submitted.
 */
#include "media/os/media_device.h"

#include <algorithm>

#include "d3d9/resources/stand_ins.h"
#include "d3d9/resources/subresource.h"
#include "media/os/os_resource.h"
#include "platform/results.h"

namespace Media {

// The new observer goes to the front. link_ holds the address of whichever pointer leads here, the
// device's or a neighbour's, so the destructor can unlink without a search.
CResourceObserver::CResourceObserver(CMediaDevice& device)
    : next_(std::exchange(device.observers_, this)), link_(&device.observers_) {
    if (next_)
        next_->link_ = &next_;
}

CResourceObserver::~CResourceObserver() {
    if (link_)
        *link_ = next_;
    if (next_)
        next_->link_ = link_;
}

CMediaDevice* CMediaDevice::FromHandle(HANDLE handle) {
    D3d::LH_D3DDEVICE* device = D3d::LH_D3DDEVICE::FromHandle(handle);
    return device ? Attach(*device, device->GetAdapterInfo()) : nullptr;
}

// An existing guest is answered as it is, and `adapter` is then ignored.
CMediaDevice* CMediaDevice::Attach(D3d::LH_D3DDEVICE& device, const SAdapterInfo& adapter) {
    if (!device.GetGuest())
        device.SetGuest(new CMediaDevice(device, adapter));
    return static_cast<CMediaDevice*>(device.GetGuest());
}

CMediaDevice::~CMediaDevice() {
    // Only the first observer points into the device; the others point at their neighbours. When
    // the first one goes, it passes the null on to the next, so observers may outlive the device
    // and die in any order.
    if (observers_)
        observers_->link_ = nullptr;
}

void CMediaDevice::ForgetResource(const D3d::D3DRESOURCE& resource) {
    // The next observer is read after the call, so an observer must not destroy itself in
    // ForgetResource.
    for (CResourceObserver* observer = observers_; observer; observer = observer->next_)
        observer->ForgetResource(resource);
}

CClientSurfaces* CMediaDevice::FindClientSurfaces(const VpSurfaceTable* table) const {
    CClientSurfaces* found = nullptr;
    for (CResourceObserver* observer = observers_; observer && !found; observer = observer->next_)
        found = observer->FindClientSurfaces(table);
    return found;
}

HRESULT CMediaDevice::CreateGpuContext(uint32_t slot, uint32_t engine) {
    if (slot >= D3d::kOverlaySlot)
        return E_INVALIDARG;
    if (!GetGpuContext(slot)) {
        uint32_t index = D3d::kMainGpuContext;
        // The index starts as the main context's, so a call that succeeds without setting another
        // one counts as a failure too. The user isn't counted then.
        if (device_.CreateGpuContext(engine, index) < 0 || index == D3d::kMainGpuContext)
            return E_OUTOFMEMORY;
        device_.SetGpuContextIndex(slot, index);
    }
    ++contextUsers_[slot];
    return S_OK;
}

HRESULT CMediaDevice::DestroyGpuContext(uint32_t slot) {
    if (slot >= D3d::kOverlaySlot || contextUsers_[slot] == 0)
        return E_FAIL;
    // Users of the main slot are counted as well, but its context stays.
    if (--contextUsers_[slot] == 0 && slot != D3d::kMainSlot) {
        device_.DestroyGpuContext(slot);
        // The main index marks the slot as empty: GetGpuContext answers null again, and the next
        // user gets a new context.
        device_.SetGpuContextIndex(slot, D3d::kMainGpuContext);
        lists_[slot].Clear();
    }
    return S_OK;
}

D3d::SGpuContext* CMediaDevice::GetGpuContext(uint32_t slot) const {
    const uint32_t index = device_.GetGpuContextIndex(slot);
    const bool exists = slot == D3d::kMainSlot || index != D3d::kMainGpuContext;
    return exists ? device_.GetGpuContext(index) : nullptr;
}

bool CMediaDevice::WaitForResources(
    uint32_t slot, const MediaOsResource& surface, D3d::EGpuUse use) {
    D3d::D3DSUBRESOURCE* used = surface.GetSubresource();
    const uint32_t gpuContext = device_.GetGpuContextIndex(slot);
    if (used && D3d::RefreshWholePicture(*used) < 0)
        return false;
    if (used && !device_.GetSurfaceTurns().WaitForResourcesOnGpuContext(gpuContext, *used, use))
        return false;
    // This asks for the context, not the slot: a slot without a context of its own has the main
    // index too.
    if (used && gpuContext == D3d::kMainGpuContext)
        used->MarkUsed(use);
    return true;
}

int32_t CMediaDevice::NextSlotNumber() {
    return slotNumbersGiven_ < kStatusSlotCount ? int32_t(slotNumbersGiven_++) : -1;
}

int32_t CMediaDevice::AcquireSlotNumber() {
    auto* free = std::ranges::find(isSlotNumberLent_, false);
    if (free == isSlotNumberLent_.end())
        return -1;
    *free = true;
    return free - isSlotNumberLent_.begin();
}

void CMediaDevice::ReleaseSlotNumber(int32_t number) {
    // As an unsigned number -1 is far above the range, so a failed AcquireSlotNumber may be
    // released without harm.
    if (uint32_t(number) < kStatusSlotCount)
        isSlotNumberLent_[number] = false;
}

} // namespace Media
