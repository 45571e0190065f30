/*
 * Makes a device for the runtime and fills the function table that the runtime passed in. The
 * common entries go in first, then those that depend on the adapter's overlay flag and on the
 * runtime's version, and the control panel's settings are read last. Without a device the table is
 * left untouched.
 */
#include "driver/device_functions.h"

#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/adapter/control_panel_settings.h"
#include "d3d9/device/device.h"
#include "d3d9/device/entries/device_entries.h"
#include "d3d9/overlay/overlay_entries.h"
#include "d3d9/resources/resource_entries.h"
#include "media/devices/media_entries.h"
#include "platform/results.h"
#include "services/adapter_flag.h"
#include "services/event_trace.h"
#include "services/float_environment.h"

namespace D3d {
namespace {

// The test against this is strict: version 12 doesn't get the entries, version 13 does.
constexpr uint32_t kLastRuntimeWithoutHighDefinition = 12;

HRESULT DestroyDevice(HANDLE device) {
    const CTraceScope trace(ETraceEvent::DestroyDevice);
    return device ? LH_D3DDEVICE::Destroy(*LH_D3DDEVICE::FromHandle(device)) : E_INVALIDARG;
}

void FillDeviceFunctions(D3DDDI_DEVICEFUNCS& functions) {
    FillStateEntries(functions);
    FillShaderEntries(functions);
    FillDrawEntries(functions);
    FillQueryEntries(functions);
    FillTraceOnlyEntries(functions);
    FillResourceEntries(functions);
    Media::InstallDecodeEntries(functions);
    Media::InstallVideoProcessEntries(functions);
    functions.pfnDestroyDevice = DestroyDevice;
}

} // namespace

HRESULT CreateDevice(HANDLE adapter, D3DDDIARG_CREATEDEVICE* arguments) {
    const CTraceScope trace(ETraceEvent::CreateDevice);
    if (!arguments)
        return E_INVALIDARG;
    const CDefaultFloatEnvironment floats;
    LH_D3DDEVICE* device = nullptr;
    const HRESULT result =
        adapter && arguments->pCallbacks && arguments->pDeviceFuncs
            ? LH_D3DDEVICE::Create(*static_cast<LH_D3DADAPTER*>(adapter), *arguments, device)
            : E_INVALIDARG;
    // Written before the failure test, so that the runtime finds a null handle and not a stale
    // one.
    arguments->hDevice = device;
    if (!device)
        return result;
    // The table's pointer can't be null here: without it no device would have been made, and the
    // function would have returned above.
    FillDeviceFunctions(*arguments->pDeviceFuncs);
    if (device->GetAdapterInfo().IsSet(EAdapterFlag::Overlay))
        FillOverlayEntries(*arguments->pDeviceFuncs);
    // The table of an older runtime ends before these entries.
    if (device->GetAdapter().GetRuntimeVersion() > kLastRuntimeWithoutHighDefinition)
        Media::InstallHighDefinitionEntries(*arguments->pDeviceFuncs);
    ReadPnxSettings(*device);
    return S_OK;
}

} // namespace D3d
