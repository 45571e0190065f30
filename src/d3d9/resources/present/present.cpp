#include "d3d9/resources/present/present.h"

#include "d3d9/device/context/device_context.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/pending_resolves.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"
#include "d3d9/resources/stand_ins.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_recording.h"

namespace D3d {

namespace {

// Finds the surface to present and brings it up to date. Without a resource `shown` stays null.
HRESULT PrepareSource(HANDLE handle, uint32_t index, D3DSUBRESOURCE*& shown) {
    if (!handle)
        return S_OK;
    D3DSUBRESOURCE* source = D3DRESOURCE::FromHandle(handle)->GetSubresource(index);
    if (!source)
        return E_OUTOFMEMORY;
    const HRESULT result = UpdateScannedOut(*source);
    if (result < 0)
        return result;
    shown = GetScannedOut(*source);
    return ResolveIntoMemory(*shown) ? S_OK : E_OUTOFMEMORY;
}

HRESULT PrepareDestination(HANDLE handle, uint32_t index, D3DSUBRESOURCE*& destination) {
    if (!handle)
        return S_OK;
    const D3DRESOURCE& resource = *D3DRESOURCE::FromHandle(handle);
    if (resource.IsRotated())
        return E_INVALIDARG;
    destination = resource.GetSubresource(index);
    if (!destination || resource.IsInSystemMemory() || !ResolveIntoMemory(*destination))
        return E_OUTOFMEMORY;
    destination->InvalidateClearMemory();
    return S_OK;
}

// Brings the presented surface and its destination up to date, and submits the commands that draw
// what the display is to read.
HRESULT PrepareFrame(
    LH_D3DDEVICE& device, const D3DDDIARG_PRESENT& arguments, D3DDDICB_PRESENT& call) {
    D3DSUBRESOURCE* source = nullptr;
    D3DSUBRESOURCE* destination = nullptr;
    HRESULT result = PrepareSource(arguments.hSrcResource, arguments.SrcSubResourceIndex, source);
    if (result >= 0)
        result =
            PrepareDestination(arguments.hDstResource, arguments.DstSubResourceIndex, destination);
    if (result < 0)
        return result;

    call.hSrcAllocation = source ? source->GetAllocationHandle() : 0;
    call.hDstAllocation = destination ? destination->GetAllocationHandle() : 0;
    call.hContext = device.GetGpuContextHandle(kMainGpuContext);
    device.GetContext()->GetGpuUsage().FlushMarks();
    const bool isBusy =
        (source && source->GetResource().IsAnySubresourceBusy(EGpuUse::Write)) ||
        (destination && destination->GetResource().IsAnySubresourceBusy(EGpuUse::ReadOrWrite));
    return !isBusy || device.Flush() ? S_OK : E_OUTOFMEMORY;
}

HRESULT PresentFrame(LH_D3DDEVICE& device, const D3DDDIARG_PRESENT& arguments) {
    CountPresentedFrame();
    D3DDDICB_PRESENT call = {};
    HRESULT result =
        FailIfBatchIsLost(device, [&] { return PrepareFrame(device, arguments, call); });
    if (result >= 0)
        result = device.PresentCb(call);
    if (result < 0)
        return result;
    MarkEndOfFrame();
    return S_OK;
}

} // namespace

void MarkEndOfFrame() {
    if (!IsHookActive())
        return;
    MetricsEndOfFrame();
    TraceApiEvent(ETraceEvent::EndOfFrame, ETracePhase::Marker);
}

HRESULT Flush(HANDLE device) {
    return RunResourceEntry(ETraceEvent::Flush, E_FAIL, device, true,
        [](LH_D3DDEVICE& owner) { return owner.Flush() ? S_OK : E_FAIL; });
}

HRESULT Present(HANDLE device, const D3DDDIARG_PRESENT* arguments) {
    return RunResourceEntry(ETraceEvent::Present, E_INVALIDARG, device, arguments,
        [&](LH_D3DDEVICE& owner) { return PresentFrame(owner, *arguments); });
}

HRESULT SetDisplayMode(HANDLE device, const D3DDDIARG_SETDISPLAYMODE* arguments) {
    return RunResourceEntry(ETraceEvent::SetDisplayMode, E_INVALIDARG, device,
        arguments && arguments->hResource, [&](LH_D3DDEVICE& owner) {
            D3DSUBRESOURCE* primary = D3DRESOURCE::FromHandle(arguments->hResource)
                                          ->GetSubresource(arguments->SubResourceIndex);
            const D3DSUBRESOURCE* shown = primary ? GetScannedOut(*primary) : nullptr;
            if (!shown || !shown->GetAllocation().IsPrimary())
                return E_INVALIDARG;
            D3DDDICB_SETDISPLAYMODE call = {shown->GetAllocationHandle(), 0};
            return owner.SetDisplayModeCb(call);
        });
}

} // namespace D3d
