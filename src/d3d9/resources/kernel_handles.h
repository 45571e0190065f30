// The handles of a resource's allocations, as the runtime's callbacks want them listed.
#pragma once

#include "d3d9/resources/resource.h"

namespace D3d {

class CKernelHandles {
public:
    explicit CKernelHandles(const D3DRESOURCE& resource) {
        if (!handles_.ResizeExact(resource.GetAllocations().size()))
            return;
        for (uint32_t i = 0; i < handles_.GetSize(); ++i)
            handles_.GetElement(i) = resource.GetAllocations()[i].GetHandle();
    }

    // False when memory ran out: the list is empty then.
    bool IsWhole() const { return GetCount(); }
    uint32_t GetCount() const { return handles_.GetSize(); }
    const D3DKMT_HANDLE* Get() const { return handles_.begin(); }

private:
    Ktl::CDynamicArray<D3DKMT_HANDLE, CAllocator> handles_;
};

} // namespace D3d
