/*
 * Keeps the table that turns a client's own surface numbers into the driver's resources. A
 * registration blt adds or removes entries, with the handles that the runtime has translated for
 * that blt. Later requests look their surfaces up through CClientSurfaces, which owns a table and
 * clears the entries of a destroyed resource.
 */
#include "media/vp/sub_device/surface_table.h"

#include <algorithm>
#include <span>

#include "d3d9/resources/resource.h"
#include "platform/results.h"

namespace Media {

namespace {

using SEntry = VpSurfaceTable::SEntry;

// The client can write to count and pointer; neither leads outside the table.
template <class Table>
auto GetEntries(Table& table) {
    return std::span(table.storage, std::min(table.count, table.kCapacity));
}

// Carries out one request. An Add with a handle that is already entered overwrites that entry, so
// a repeated Add takes no second place.
bool VpPrivateData_Update(VpSurfaceTable& table, VpRegistration::SRequest& request, HANDLE resource,
    uint32_t subresource) {
    using enum VpRegistration::EOperation;
    // Tested before the resource, so a request for nothing succeeds even where the blt has no such
    // surface.
    if (request.operation == None)
        return true;
    if (!resource || request.operation > AddAndTellIndex)
        return false;
    const std::span entries = GetEntries(table);
    auto entry = std::ranges::find(entries, request.handle, &SEntry::handle);
    if (request.operation == Remove) {
        // Removing a handle that isn't entered succeeds and changes nothing.
        if (entry != entries.end())
            *entry = {};
        return true;
    }
    // A new handle takes the first free entry, that with handle 0. A full table fails the request.
    if (entry == entries.end() &&
        (entry = std::ranges::find(entries, 0u, &SEntry::handle)) == entries.end())
        return false;
    *entry = {request.handle, resource, subresource};
    // The answer replaces the handle in the client's own record, after the entry has stored it:
    // handle 0x5000 put in the third entry answers 2.
    if (request.operation == AddAndTellIndex)
        request.handle = entry - entries.begin();
    return true;
}

} // namespace

HRESULT VpPrivateData_RegisterBlt(
    const D3DDDIARG_VIDEOPROCESSBLT& blt, const MediaOsResource& target) {
    auto* registration = reinterpret_cast<VpRegistration*>(blt.TargetFrame);
    if (!registration || !registration->table ||
        (registration->sampleCount && !registration->samples))
        return E_INVALIDARG;
    VpSurfaceTable& table = *registration->table;
    if (!VpPrivateData_Update(table, registration->target, target.resource, target.subresource))
        return E_OUTOFMEMORY;
    // The smaller count keeps the index inside both arrays. A failure leaves earlier entries in
    // place.
    for (uint32_t i = 0; i < std::min(blt.NumSrcSurfaces, registration->sampleCount); ++i) {
        const DXVADDI_VIDEOSAMPLE& sample = blt.pSrcSurfaces[i];
        if (!VpPrivateData_Update(
                table, registration->samples[i], sample.SrcResource, sample.SrcSubResourceIndex))
            return E_INVALIDARG;
    }
    return S_OK;
}

MediaOsSurface CClientSurfaces::Find(uint64_t handle) const {
    const std::span entries = GetEntries(table_);
    const auto entry = std::ranges::find(entries, handle, &SEntry::handle);
    return entry == entries.end()
               ? MediaOsSurface()
               : MediaOsSurface::FromHandle(device_, entry->resource, entry->subresource);
}

// Walks the whole storage and not GetEntries, since a client that lowers count would otherwise
// keep entries of a destroyed resource.
void CClientSurfaces::ForgetResource(const D3d::D3DRESOURCE& resource) {
    for (SEntry& entry : table_.storage) {
        if (D3d::D3DRESOURCE::FromHandle(entry.resource) == &resource)
            entry = {};
    }
}

} // namespace Media
