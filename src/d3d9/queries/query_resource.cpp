/*
 * Ties a query to a resource whose format names one, and drives it by locks. AttachQuery stores
 * the query in the resource's state, a read-only lock begins it and the matching unlock ends it,
 * and a lock without flags polls for the answer.
 */
#include "d3d9/queries/query_resource.h"

#include <utility>

#include "d3d9/device/device.h"
#include "d3d9/queries/query.h"
#include "d3d9/resources/resource.h"

namespace D3d {

bool AttachQuery(D3DRESOURCE& resource) {
    const D3DDDIFORMAT format = resource.GetFormat().format;
    if (!IsQueryFormat(format))
        return true;
    CQuery* query = CQuery::Create(*resource.GetDevice().GetContext(), format);
    // Stored before the size is checked, so after a false result DetachQuery still has a query to
    // delete.
    resource.GetQueryState() = {query};
    const D3DSUBRESOURCE& surface = resource.GetFirstSubresource();
    // Widened before multiplying, as 65536 x 65536 would wrap to 0 in 32 bits.
    return query && query->GetDataSize() == uint64_t{surface.GetWidth()} * surface.GetHeight();
}

void DetachQuery(D3DRESOURCE& resource) {
    delete std::exchange(resource.GetQueryState(), {}).query;
}

bool OnQueryLocked(D3DRESOURCE& resource, uint32_t flags, void* memory) {
    D3DRESOURCE::SQueryState& state = resource.GetQueryState();
    if (!state.query)
        return true;
    if (flags & D3DDDI_LOCKFLAGS::ReadOnly) {
        state.query->Begin();
        state.isBegun = true;
    }
    return flags || AreQueriesSkipped() || state.query->GetData(memory);
}

void OnQueryUnlocked(D3DRESOURCE& resource) {
    D3DRESOURCE::SQueryState& state = resource.GetQueryState();
    // Only a read-only lock sets this, so unlocking after a fetch does not end the query again.
    if (std::exchange(state.isBegun, false))
        state.query->End();
}

} // namespace D3d
