#include "driver/open_adapter.h"

#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/caps/get_caps.h"
#include "driver/device_functions.h"
#include "driver/layers/application_layer.h"
#include "media/devices/media_entries.h"
#include "platform/results.h"
#include "services/debug_log.h"
#include "services/event_trace.h"

namespace {

using D3d::LH_D3DADAPTER;

constexpr UINT kDriverVersion = 0x2003;

HRESULT GetCaps(HANDLE adapter, const D3DDDIARG_GETCAPS* request) {
    const CTraceScope trace(ETraceEvent::GetCaps);
    if (!adapter || !request)
        return E_INVALIDARG;
    LH_D3DADAPTER& opened = *static_cast<LH_D3DADAPTER*>(adapter);
    for (const auto answer :
        {Media::GetDecodeCaps, Media::GetVideoProcessCaps, Media::GetHighDefinitionCaps}) {
        if (const auto result = answer(opened.GetInfo(), *request))
            return *result;
    }
    return D3d::GetCaps(opened, *request);
}

HRESULT CloseAdapter(HANDLE adapter) {
    {
        const CTraceScope trace(ETraceEvent::CloseAdapter);
        delete static_cast<LH_D3DADAPTER*>(adapter);
    }
    // Only an open adapter holds a registration.
    if (adapter)
        EventTraceUnregister();
    return S_OK;
}

bool Open(D3DDDIARG_OPENADAPTER* arguments) {
    const CTraceScope trace(ETraceEvent::OpenAdapter);
    if (!arguments)
        return false;
    const bool hasTables = arguments->pAdapterCallbacks && arguments->pAdapterFuncs;
    if (!hasTables)
        DebugPrintUmd(kDebugUrgent, "OpenAdapter: the runtime gives no tables of functions\n");
    arguments->hAdapter = hasTables ? LH_D3DADAPTER::Open(*arguments) : nullptr;
    if (!arguments->hAdapter)
        return false;
    *arguments->pAdapterFuncs = {GetCaps, D3d::CreateDevice, CloseAdapter};
    arguments->DriverVersion = kDriverVersion;
    D3d::InstallApplicationLayer(*arguments);
    return true;
}

} // namespace

HRESULT OpenAdapter(D3DDDIARG_OPENADAPTER* arguments) {
    ResetDebugSettings();
    EventTraceRegister();
    if (Open(arguments))
        return S_OK;
    EventTraceUnregister();
    return E_OUTOFMEMORY;
}
