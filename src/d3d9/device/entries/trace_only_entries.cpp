/*
 * Fills table slots with functions that leave a trace event and answer S_OK, without looking up
 * the device or reading an argument, so they work even for a null device.
 */
#include "d3d9/device/entries/device_entries.h"
#include "platform/results.h"
#include "services/event_trace.h"

namespace D3d {
namespace {

// One template serves signatures of different lengths: after the handle, `Arguments` is deduced
// from the table member it is assigned to. The scope object lives until the return, so the trace
// gets its end event as well.
template <ETraceEvent kEvent, class... Arguments>
HRESULT TraceOnly(HANDLE, Arguments...) {
    const CTraceScope trace(kEvent);
    return S_OK;
}

} // namespace

void FillTraceOnlyEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnDrawRectPatch = TraceOnly<ETraceEvent::DrawRectPatch>;
    functions.pfnDrawTriPatch = TraceOnly<ETraceEvent::DrawTriPatch>;
    functions.pfnUpdatePalette = TraceOnly<ETraceEvent::UpdatePalette>;
    functions.pfnSetPalette = TraceOnly<ETraceEvent::SetPalette>;
    functions.pfnMultiplyTransform = TraceOnly<ETraceEvent::MultiplyTransform>;
    functions.pfnSetTransform = TraceOnly<ETraceEvent::SetTransform>;
    functions.pfnSetMaterial = TraceOnly<ETraceEvent::SetMaterial>;
    functions.pfnSetLight = TraceOnly<ETraceEvent::SetLight>;
    functions.pfnCreateLight = TraceOnly<ETraceEvent::CreateLight>;
    functions.pfnDestroyLight = TraceOnly<ETraceEvent::DestroyLight>;
    functions.pfnSetConvolutionKernelMono = TraceOnly<ETraceEvent::SetConvolutionKernelMono>;
    functions.pfnComposeRects = TraceOnly<ETraceEvent::ComposeRects>;
}

} // namespace D3d
