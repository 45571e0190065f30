/*
 * Checks the runtime's overlay calls and hands them to D3DOVERLAY, whose address serves as the
 * overlay handle. Creating, updating and flipping go through WithSource, which turns a resource
 * handle and an index into a surface before the work runs. Colour controls belong to the resource:
 * setting them stores them there and then copies them to the overlay, while a query without an
 * overlay is answered from the registry. FillOverlayEntries puts the functions into the runtime's
 * table.
 */
#include "d3d9/overlay/overlay_entries.h"

#include <algorithm>

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/adapter/registry_settings.h"
#include "d3d9/device/entries/entry_guard.h"
#include "d3d9/overlay/overlay.h"
#include "d3d9/resources/resource.h"

namespace D3d {

namespace {

// None of the overlay entries is traced.

D3DOVERLAY* FindOverlay(HANDLE handle) {
    // A null handle gives a null pointer, so the entries refuse one before they dereference the
    // result.
    return static_cast<D3DOVERLAY*>(handle);
}

// Does the work on a surface that an overlay can show.
template <class Work>
HRESULT WithSource(HANDLE device, HANDLE handle, uint32_t index, Work work) {
    const D3DRESOURCE* resource = D3DRESOURCE::FromHandle(handle);
    if (!FindContext(device) || !resource || resource->IsInSystemMemory() || resource->IsBuffer())
        return E_INVALIDARG;
    D3DSUBRESOURCE* source = resource->GetSubresource(index);
    // Named, so that it lives until the work has returned; a temporary would end with this line.
    const CDefaultFloatEnvironment floats;
    // ExplainFailure sees what the work returns; arguments refused here are answered directly.
    return source ? ExplainFailure(device, work(*source)) : E_INVALIDARG;
}

HRESULT CreateOverlay(HANDLE device, D3DDDIARG_CREATEOVERLAY* arguments) {
    if (!arguments)
        return E_INVALIDARG;
    const D3DDDI_OVERLAYINFO& info = arguments->OverlayInfo;
    D3DOVERLAY* overlay = nullptr;
    const HRESULT result = WithSource(device, info.hResource, info.SubResourceIndex,
        [&](D3DSUBRESOURCE& source) { return D3DOVERLAY::Create(source, *arguments, overlay); });
    // Written on failure too, so the runtime gets null, not an old value, when WithSource refuses
    // the surface before Create runs.
    arguments->hOverlay = overlay;
    return result;
}

HRESULT UpdateOverlay(HANDLE device, const D3DDDIARG_UPDATEOVERLAY* arguments) {
    if (!arguments || !arguments->hOverlay)
        return E_INVALIDARG;
    const D3DDDI_OVERLAYINFO& info = arguments->OverlayInfo;
    return WithSource(device, info.hResource, info.SubResourceIndex, [&](D3DSUBRESOURCE& source) {
        return FindOverlay(arguments->hOverlay)->Update(source, info);
    });
}

HRESULT FlipOverlay(HANDLE device, const D3DDDIARG_FLIPOVERLAY* arguments) {
    if (!arguments || !arguments->hOverlay)
        return E_INVALIDARG;
    return WithSource(
        device, arguments->hSource, arguments->SourceIndex, [&](D3DSUBRESOURCE& source) {
            return FindOverlay(arguments->hOverlay)->Flip(source, arguments->Flags.Value);
        });
}

// The colour controls that the user has chosen in the control panel.
D3DDDI_OVERLAYCOLORCONTROLS ReadColorControls(const SAdapterInfo& adapter) {
    using Flags = D3DDDI_OVERLAYCOLORCONTROLSFLAGS;
    // The path's beginning is left out, however it is spelled.
    constexpr std::string_view kMachine = R"(\REGISTRY\MACHINE\)";
    std::string_view subkey = FieldText(adapter.registryPath);
    // Cuts by length, 18 characters, so "\Registry\Machine\System\X" leaves "System\X", which is
    // then opened below HKEY_LOCAL_MACHINE. The minimum keeps a shorter path from being cut past
    // its end, which is undefined for a string_view.
    subkey.remove_prefix(std::min(kMachine.size(), subkey.size()));
    CBoundedText<char, sizeof adapter.registryPath + 1> path;
    path += subkey;
    const CRegistryKey key(HKEY_LOCAL_MACHINE, path.Terminated(), KEY_READ);

    D3DDDI_OVERLAYCOLORCONTROLS controls = {};
    controls.Hue = ReadWord(key, "PNXOverlayHue").value_or(0);
    controls.Saturation = ReadWord(key, "PNXOverlaySaturation").value_or(0);
    controls.Brightness = ReadWord(key, "PNXOverlayBrightness").value_or(0);
    controls.Contrast = ReadWord(key, "PNXOverlayContrast").value_or(0);
    controls.Gamma = ReadWord(key, "PNXOverlayGamma").value_or(0);
    // All five are flagged as given, even those that the registry lacks and that were set to 0
    // above.
    controls.Flags.Value =
        Flags::Brightness | Flags::Contrast | Flags::Hue | Flags::Saturation | Flags::Gamma;
    return controls;
}

HRESULT GetOverlayColorControls(HANDLE device, D3DDDIARG_GETOVERLAYCOLORCONTROLS* arguments) {
    // A resource is needed only along with an overlay, since the controls are then read from the
    // resource.
    if (!device || !arguments || (arguments->hOverlay && !arguments->hResource))
        return E_INVALIDARG;
    arguments->ColorControls =
        arguments->hOverlay
            ? D3DRESOURCE::FromHandle(arguments->hResource)->GetOverlayColorControls()
            : ReadColorControls(LH_D3DDEVICE::FromHandle(device)->GetAdapterInfo());
    return S_OK;
}

HRESULT SetOverlayColorControls(HANDLE, const D3DDDIARG_SETOVERLAYCOLORCONTROLS* arguments) {
    if (!arguments || !arguments->hResource)
        return E_INVALIDARG;
    D3DRESOURCE& resource = *D3DRESOURCE::FromHandle(arguments->hResource);
    const D3DDDI_OVERLAYCOLORCONTROLS& given = arguments->ColorControls;
    // Five zeros leave the resource's controls as they are. The overlay below is given what the
    // resource holds, so such a call still passes on the earlier values.
    if (given.Brightness || given.Contrast || given.Hue || given.Saturation || given.Gamma)
        resource.SetOverlayColorControls(given);
    if (arguments->hOverlay)
        FindOverlay(arguments->hOverlay)->SetColorControls(resource.GetOverlayColorControls());
    return S_OK;
}

HRESULT DestroyOverlay(HANDLE, const D3DDDIARG_DESTROYOVERLAY* arguments) {
    if (!arguments || !arguments->hOverlay)
        return E_INVALIDARG;
    return D3DOVERLAY::Destroy(*FindOverlay(arguments->hOverlay));
}

} // namespace

// Sets the overlay entries and leaves the rest of the table as it was.
void FillOverlayEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateOverlay = CreateOverlay;
    functions.pfnUpdateOverlay = UpdateOverlay;
    functions.pfnFlipOverlay = FlipOverlay;
    functions.pfnGetOverlayColorControls = GetOverlayColorControls;
    functions.pfnSetOverlayColorControls = SetOverlayColorControls;
    functions.pfnDestroyOverlay = DestroyOverlay;
}

} // namespace D3d
