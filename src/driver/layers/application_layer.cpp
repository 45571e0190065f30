/*
 * Decides whether the running application gets a layer and puts it in place. When the adapter is
 * opened, the executable's name, the workstation flag and a registry switch select the
 * application, and the adapter's three functions are replaced by ones that call the saved
 * originals. Each device created through them then gets a device layer attached to its own
 * function table. The adapter holds the pointer to its layer, which is how the static functions
 * find it again, and closing the adapter deletes it.
 */
#include "driver/layers/application_layer.h"

#include <algorithm>

#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/adapter/control_panel_settings.h"
#include "d3d9/device/adapter/registry_settings.h"
#include "driver/layers/autocad_layer.h"
#include "driver/layers/fifa11_layer.h"
#include "driver/layers/forwarding_layer.h"
#include "driver/layers/microstation_layer.h"
#include "driver/layers/monday_night_combat_layer.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace D3d {

namespace {

struct SApplication {
    std::string_view name;
    EApplication application;
    // If set, the entry counts only on adapters with the Workstation flag.
    bool needsWorkstation;
};

constexpr SApplication kApplications[] = {
    {"acad", EApplication::AutoCad, true},
    {"fifa", EApplication::Fifa11, false},
    {"mnc", EApplication::MondayNightCombat, false},
    {"MstnBenchmark", EApplication::MicroStation, true},
};

// Folds only the letters A to Z, so the result doesn't depend on the locale: "ACAD" matches
// "acad", but "acad2" doesn't.
bool IsSameName(std::string_view a, std::string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

// The value is named after the process as it is spelled, such as "@acad.exe". A missing value
// counts as 0, so a layer must be switched on explicitly.
bool ReadApplicationLayerSwitch(const SAdapterInfo& adapter, std::string_view baseName) {
    CProcessFileName name;
    name += "@";
    name += baseName;
    name += ".exe";
    return ReadWord(OpenAdapterKey(adapter), name.Terminated()).value_or(0);
}

// Null means that the device gets no layer. Disabling application fixes holds back only the two
// games' layers, not the others.
DeviceLayer9* NewDeviceLayer(EApplication application) {
    switch (application) {
    case EApplication::AutoCad:
        return new AutoCadLayer9;
    case EApplication::Fifa11:
        return AreApplicationFixesDisabled() ? nullptr : new Fifa11Layer9;
    case EApplication::MondayNightCombat:
        return AreApplicationFixesDisabled() ? nullptr : new MondayNightCombatLayer9;
    case EApplication::MicroStation:
        return new MicroStationLayer9;
    case EApplication::Forwarding:
        return new DDIHookUlt9;
    default:
        return nullptr;
    }
}

AIL9Adapter* FindLayer(HANDLE adapter) {
    return adapter ? static_cast<LH_D3DADAPTER*>(adapter)->GetLayer() : nullptr;
}

} // namespace

EApplication SelectApplicationLayer(const SAdapterInfo& adapter) {
    const CProcessFileName file = GetProcessFileName();
    const std::string_view name = file.Terminated();
    // Cuts at the last dot, so "acad.exe" becomes "acad". If there is no dot, `rfind` gives npos
    // and the whole name stays.
    const std::string_view baseName = name.substr(0, name.rfind('.'));
    for (const SApplication& known : kApplications) {
        // The registry comes last, so it is read only for a known name on a suitable adapter.
        if (IsSameName(known.name, baseName) &&
            (!known.needsWorkstation || adapter.IsSet(EAdapterFlag::Workstation)) &&
            ReadApplicationLayerSwitch(adapter, baseName))
            return known.application;
    }
    return EApplication::None;
}

void InstallApplicationLayer(D3DDDIARG_OPENADAPTER& arguments) {
    const EApplication application =
        SelectApplicationLayer(static_cast<LH_D3DADAPTER*>(arguments.hAdapter)->GetInfo());
    if (application != EApplication::None)
        AIL9Adapter::Install(arguments, application);
}

void AIL9Adapter::Install(D3DDDIARG_OPENADAPTER& arguments, EApplication application) {
    // The constructor copies the function table, which must happen before the table is overwritten
    // below; the copy is the only way back to the originals.
    auto* layer = new AIL9Adapter(application, *arguments.pAdapterFuncs);
    if (!layer)
        return;
    static_cast<LH_D3DADAPTER*>(arguments.hAdapter)->SetLayer(layer);
    *arguments.pAdapterFuncs = {GetCaps, CreateDevice, CloseAdapter};
}

// The functions below answer what the device functions do by themselves if there is no adapter.

HRESULT AIL9Adapter::GetCaps(HANDLE adapter, const D3DDDIARG_GETCAPS* request) {
    const AIL9Adapter* layer = FindLayer(adapter);
    return layer ? layer->saved_.pfnGetCaps(adapter, request) : E_INVALIDARG;
}

HRESULT AIL9Adapter::CreateDevice(HANDLE adapter, D3DDDIARG_CREATEDEVICE* arguments) {
    const AIL9Adapter* layer = FindLayer(adapter);
    const HRESULT result = layer ? layer->saved_.pfnCreateDevice(adapter, arguments) : E_INVALIDARG;
    if (result < 0)
        return result;
    // Attached only after the original call has succeeded, because it needs the new device's
    // handle and its filled table.
    if (DeviceLayer9* deviceLayer = NewDeviceLayer(layer->application_))
        deviceLayer->Attach(arguments->hDevice, *arguments->pDeviceFuncs);
    return result;
}

HRESULT AIL9Adapter::CloseAdapter(HANDLE adapter) {
    // Fetched before the original call, since the pointer is kept in the adapter that this call
    // closes. The layer is deleted only afterwards because the call goes through its saved table.
    const AIL9Adapter* layer = FindLayer(adapter);
    const HRESULT result = layer ? layer->saved_.pfnCloseAdapter(adapter) : S_OK;
    delete layer;
    return result;
}

} // namespace D3d
