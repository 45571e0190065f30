// What every device function begins with.
#pragma once

#include <type_traits>

#include "d3d9/device/device.h"
#include "platform/results.h"
#include "services/event_trace.h"
#include "services/float_environment.h"

namespace D3d {

// Null without a device, and for a device without its context.
inline LH_D3DCONTEXT* FindContext(HANDLE device) {
    return device ? LH_D3DDEVICE::FromHandle(device)->GetContext() : nullptr;
}

// The answer of an entry whose work has ended with `result`.
inline HRESULT ExplainFailure(HANDLE device, HRESULT result) {
    return LH_D3DDEVICE::FromHandle(device)->ExplainFailure(result);
}

// What an entry answers when the device or an argument is missing. Runtimes and trace consumers
// know each entry's way.
struct SRefusal {
    HRESULT result;
    bool sendsEndEvent;
};
inline constexpr SRefusal kIgnored = {S_OK, true};
inline constexpr SRefusal kDeclined = {S_FALSE, false};
inline constexpr SRefusal kFailed = {E_FAIL, false};

// Traces the entry and does its work on the context, if there is a context and `hasArguments`. Work
// that returns nothing has succeeded.
template <class Work>
HRESULT RunEntry(
    ETraceEvent event, SRefusal refusal, HANDLE device, bool hasArguments, Work&& work) {
    CTraceScope trace(event);
    LH_D3DCONTEXT* context = FindContext(device);
    if (!context || !hasArguments) [[unlikely]]
        return refusal.sendsEndEvent ? refusal.result : trace.WithoutEnd(refusal.result);
    const CDefaultFloatEnvironment floats;
    if constexpr (std::is_void_v<decltype(work(*context))>) {
        work(*context);
        return S_OK;
    } else {
        const HRESULT result = ExplainFailure(device, work(*context));
        return result >= 0 || refusal.sendsEndEvent ? result : trace.WithoutEnd(result);
    }
}

} // namespace D3d
