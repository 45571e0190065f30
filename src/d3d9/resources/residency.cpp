#include <algorithm>

#include "d3d9/resources/kernel_handles.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"

namespace D3d {

namespace {

constexpr uint32_t kMaxQueriedResources = 0xFFFFF;

// Runs a callback that names a resource by the runtime's handle where it has one, else by its
// allocations, and that has a value for each of these.
template <class Call, class Value, class Callback>
HRESULT CallForAllocations(const D3DRESOURCE& resource, Value value,
    Ktl::CDynamicArray<Value, CAllocator>& values, Callback callback) {
    const CKernelHandles handles(resource);
    if (!handles.IsWhole() || !values.ResizeExact(handles.GetCount()))
        return E_OUTOFMEMORY;
    std::ranges::fill(values, value);
    const HANDLE runtimeHandle = resource.GetRuntimeHandle();
    const Call call = {runtimeHandle, runtimeHandle ? 0 : handles.GetCount(),
        runtimeHandle ? nullptr : handles.Get(), values.begin()};
    return (resource.GetDevice().*callback)(call);
}

HRESULT QueryResidency(const D3DRESOURCE& resource) {
    if (resource.IsInSystemMemory())
        return S_OK;
    Ktl::CDynamicArray<D3DDDI_RESIDENCYSTATUS, CAllocator> statuses;
    HRESULT result = CallForAllocations<D3DDDICB_QUERYRESIDENCY>(resource,
        D3DDDI_RESIDENCYSTATUS_RESIDENTINGPUMEMORY, statuses, &LH_D3DDEVICE::QueryResidencyCb);
    if (result < 0)
        return result;
    result = S_OK;
    for (const D3DDDI_RESIDENCYSTATUS status : statuses) {
        if (status == D3DDDI_RESIDENCYSTATUS_RESIDENTINSHAREDMEMORY)
            result = S_RESIDENT_IN_SHARED_MEMORY;
        else if (status != D3DDDI_RESIDENCYSTATUS_RESIDENTINGPUMEMORY)
            return status == D3DDDI_RESIDENCYSTATUS_NOTRESIDENT ? S_NOT_RESIDENT : E_OUTOFMEMORY;
    }
    return result;
}

} // namespace

HRESULT SetPriority(HANDLE device, const D3DDDIARG_SETPRIORITY* arguments) {
    CTraceScope trace(ETraceEvent::SetPriority);
    if (!device || !arguments || !arguments->hResource)
        return trace.WithoutEnd(E_INVALIDARG);
    const D3DRESOURCE& resource = *D3DRESOURCE::FromHandle(arguments->hResource);
    if (resource.IsInSystemMemory())
        return S_OK;
    Ktl::CDynamicArray<UINT, CAllocator> priorities;
    return CallForAllocations<D3DDDICB_SETPRIORITY>(
        resource, arguments->Priority, priorities, &LH_D3DDEVICE::SetPriorityCb);
}

HRESULT QueryResourceResidency(HANDLE device, const D3DDDIARG_QUERYRESOURCERESIDENCY* arguments) {
    const bool hasList = arguments && arguments->pHandleList && arguments->NumResources &&
                         arguments->NumResources <= kMaxQueriedResources;
    return RunResourceEntry(
        ETraceEvent::QueryResourceResidency, E_INVALIDARG, device, hasList, [&](LH_D3DDEVICE&) {
            HRESULT worst = S_OK;
            for (const HANDLE handle : std::span(arguments->pHandleList, arguments->NumResources)) {
                const HRESULT result =
                    handle ? QueryResidency(*D3DRESOURCE::FromHandle(handle)) : E_INVALIDARG;
                if (result == S_RESIDENT_IN_SHARED_MEMORY)
                    worst = result;
                else if (result != S_OK)
                    return result;
            }
            return worst;
        });
}

} // namespace D3d
