/*
 * Lets go of an allocation's layout and hardware resources, and answers questions about its handle
 * and layout. Both resources describe the same memory, so they change handles together.
 */
#include "d3d9/resources/allocation.h"

#include "dovr3d/runtime/resources/resource.h"
#include "platform/d3dddi_resources.h"
#include "surface_layout/resource_info_accessors.h"

namespace D3d {

D3DALLOCATION::~D3DALLOCATION() {
    // The hardware layer may hold on to its resources, which then have no layout.
    for (Dovr3D::CSurfaceResource* resource : {hardware, chromaHardware}) {
        // Cleared before the layout is freed below, or a resource that lives on would point to
        // freed memory.
        if (resource)
            resource->attachments.layout = nullptr;
        Dovr3D::SafeRelease(resource);
    }
    SarqResFree(info);
}

D3DKMT_HANDLE D3DALLOCATION::GetHandle() const {
    return hardware ? hardware->allocationHandle : 0;
}

void D3DALLOCATION::SetHandle(D3DKMT_HANDLE handle) {
    for (Dovr3D::CSurfaceResource* resource : {hardware, chromaHardware}) {
        if (resource)
            resource->ReplaceAllocation(handle);
    }
}

bool D3DALLOCATION::IsTiled() const {
    return info && SarqResGetTileType(info) != SarqTileType::Linear;
}

// Either sign is enough: the runtime's flag or the type in the layout record. Without a record the
// answer is false.
bool D3DALLOCATION::IsPrimary() const {
    return info && ((info->runtimeFlags & D3DDDI_RESOURCEFLAGS::Primary) ||
                       SarqResGetResourceType(info) == SarqType::Primary);
}

} // namespace D3d
