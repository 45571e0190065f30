#include "media/os/client_surfaces.h"

#include <algorithm>

#include "d3d9/resources/resource.h"
#include "platform/results.h"

namespace Media {

using SEntry = VpSurfaceTable::SEntry;

MediaOsSurface CClientSurfaces::Find(uint64_t key) const {
    const auto entry = std::ranges::find(entries_, key, &SEntry::key);
    return GetAt(entry - entries_.begin());
}

MediaOsSurface CClientSurfaces::GetAt(uint32_t index) const {
    if (index >= capacity_ || entries_[index].key == 0)
        return {};
    return MediaOsSurface::FromHandle(
        device_, entries_[index].resource, entries_[index].subresource);
}

bool CClientSurfaces::VpPrivateData_Update(
    VpRegistration::SRequest& request, HANDLE resource, uint32_t subresource) {
    using enum VpRegistration::EOperation;
    if (request.operation == None)
        return true;
    if (!resource || request.operation > AddAndTellIndex)
        return false;
    const std::span entries = std::span(entries_).first(capacity_);
    auto entry = std::ranges::find(entries, request.key, &SEntry::key);
    if (request.operation == Remove) {
        if (entry != entries.end())
            SetEntry(entry - entries.begin(), {});
        return true;
    }
    if (entry == entries.end())
        entry = std::ranges::find(entries, 0u, &SEntry::key);
    if (entry == entries.end() || request.key == 0)
        return false;
    const uint32_t index = entry - entries.begin();
    SetEntry(index, {request.key, resource, subresource});
    if (request.operation == AddAndTellIndex)
        request.key = index;
    return true;
}

void CClientSurfaces::ForgetResource(const D3d::D3DRESOURCE& resource) {
    for (uint32_t index = 0; index < capacity_; ++index) {
        if (D3d::D3DRESOURCE::FromHandle(entries_[index].resource) == &resource)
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
    for (uint32_t i = 0; i < std::min(blt.NumSrcSurfaces, registration->sampleCount); ++i) {
        const DXVADDI_VIDEOSAMPLE& sample = blt.pSrcSurfaces[i];
        if (!surfaces->VpPrivateData_Update(
                registration->samples[i], sample.SrcResource, sample.SrcSubResourceIndex))
            return E_INVALIDARG;
    }
    return S_OK;
}

} // namespace Media
