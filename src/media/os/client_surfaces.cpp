/*
 * Keeps a table that maps a client's keys to surfaces, and fills it from requests that arrive with
 * a blt. Each entry exists twice: the client sees one copy, while lookups take only the key from
 * it and the handle from the private copy. A registration enters the blt's target first and then
 * its samples.
 */
#include "media/os/client_surfaces.h"

#include <algorithm>

#include "d3d9/resources/resource.h"
#include "platform/results.h"

namespace Media {

uint32_t CClientSurfaces::FindEntry(uint64_t key) const {
    const std::span entries = std::span(table_.storage).first(capacity_);
    return std::ranges::find(entries, key, &VpSurfaceTable::SEntry::key) - entries.begin();
}

MediaOsSurface CClientSurfaces::Find(uint64_t key) const {
    return GetAt(FindEntry(key));
}

MediaOsSurface CClientSurfaces::GetAt(uint32_t index) const {
    // The index may come from the client or be the capacity that FindEntry answers for a missing
    // key. Both end in an empty surface.
    if (index >= capacity_ || table_.storage[index].key == 0)
        return {};
    return MediaOsSurface::FromHandle(
        device_, surfaces_[index].resource, surfaces_[index].subresource);
}

bool CClientSurfaces::VpPrivateData_Update(
    VpRegistration::SRequest& request, HANDLE resource, uint32_t subresource) {
    using enum VpRegistration::EOperation;
    if (request.operation == None)
        return true;
    if (!resource || request.operation > AddAndTellIndex)
        return false;
    uint32_t index = FindEntry(request.key);
    if (request.operation == Remove) {
        // Removing a key that is not in the table counts as success.
        if (index < capacity_)
            SetEntry(index, {});
        return true;
    }
    // A known key reuses its entry, so a key is not entered twice; only a new one takes the first
    // free entry.
    if (index == capacity_)
        index = FindEntry(0);
    if (index == capacity_ || request.key == 0)
        return false;
    SetEntry(index, {request.key, resource, subresource});
    // The client reads its index back from the place where it put the key.
    if (request.operation == AddAndTellIndex)
        request.key = index;
    return true;
}

void CClientSurfaces::ForgetResource(const D3d::D3DRESOURCE& resource) {
    // The loop goes on after a match because several subresources of one resource may have
    // entries.
    for (uint32_t index = 0; index < capacity_; ++index) {
        if (D3d::D3DRESOURCE::FromHandle(surfaces_[index].resource) == &resource)
            SetEntry(index, {});
    }
}

HRESULT VpPrivateData_RegisterBlt(
    CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLT& blt, const MediaOsResource& target) {
    auto* registration = reinterpret_cast<VpRegistration*>(blt.TargetFrame);
    if (!registration || (registration->sampleCount && !registration->samples))
        return E_INVALIDARG;
    CClientSurfaces* surfaces = device.FindClientSurfaces(registration->table);
    if (!surfaces)
        return E_INVALIDARG;
    if (!surfaces->VpPrivateData_Update(registration->target, target.resource, target.subresource))
        return E_OUTOFMEMORY;
    // The smaller count bounds both arrays. Samples entered before a failure stay in the table.
    for (uint32_t i = 0; i < std::min(blt.NumSrcSurfaces, registration->sampleCount); ++i) {
        const DXVADDI_VIDEOSAMPLE& sample = blt.pSrcSurfaces[i];
        if (!surfaces->VpPrivateData_Update(
                registration->samples[i], sample.SrcResource, sample.SrcSubResourceIndex))
            return E_INVALIDARG;
    }
    return S_OK;
}

} // namespace Media
