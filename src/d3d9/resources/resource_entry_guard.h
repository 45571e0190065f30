// What the entries of resources begin with.
#pragma once

#include "d3d9/device/context/hardware_work.h"
#include "d3d9/device/entries/entry_guard.h"

namespace D3d {

// Does the work on the device if there is one and `hasArguments`, else answers the refusal. The
// trace's end event is always sent.
template <class Work>
HRESULT RunResourceEntry(
    ETraceEvent event, HRESULT refusal, HANDLE device, bool hasArguments, Work&& work) {
    return RunEntry(event, {refusal, true}, device, hasArguments,
        [&](LH_D3DCONTEXT&) -> HRESULT { return work(*LH_D3DDEVICE::FromHandle(device)); });
}

// Like RunResourceEntry, but for work that the GPU does: fails also if a batch is lost.
template <class Work>
HRESULT RunGpuEntry(
    ETraceEvent event, HRESULT refusal, HANDLE device, bool hasArguments, Work&& work) {
    return RunResourceEntry(event, refusal, device, hasArguments,
        [&](LH_D3DDEVICE& owner) { return FailIfBatchIsLost(owner, [&] { return work(owner); }); });
}

} // namespace D3d
