#include "d3d9/queries/query_resource.h"
#include "d3d9/resources/creation/resource_builder.h"
#include "d3d9/resources/kernel_escapes.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_cache.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"
#include "d3d9/resources/resource_lifetime.h"
#include "d3d9/resources/stand_ins.h"

namespace D3d {

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;

bool IsQuarterTurn(D3DDDI_ROTATION rotation) {
    return rotation == D3DDDI_ROTATION_90 || rotation == D3DDDI_ROTATION_270;
}

// If the kernel-mode driver doesn't say how the display is turned, half a turn is left to the
// display.
D3DDDI_ROTATION FindRotation(
    const LH_D3DDEVICE& device, const D3DDDIARG_CREATERESOURCE& arguments) {
    if (!(arguments.Flags.Value & Flags::Primary) || arguments.Pool == D3DDDIPOOL_SYSTEMMEM)
        return D3DDDI_ROTATION_IDENTITY;
    return QueryRotation(device, arguments.VidPnSourceId)
        .value_or(
            IsQuarterTurn(arguments.Rotation) ? arguments.Rotation : D3DDDI_ROTATION_IDENTITY);
}

// Makes a rotated primary: the application draws into a surface of the driver's, and the runtime's
// resource becomes its partner.
HRESULT CreateRotated(LH_D3DDEVICE& device, D3DDDIARG_CREATERESOURCE arguments, uint32_t options,
    D3DDDI_ROTATION rotation, D3DRESOURCE*& resource) {
    const HANDLE runtimeHandle = std::exchange(arguments.hResource, nullptr);
    const HRESULT result = CResourceBuilder::Create(device, arguments, options, false, resource);
    if (result < 0)
        return result;
    resource->SetRotation(rotation);
    D3DRESOURCE*& partner = resource->GetStandIns().rotationPartner;
    if (CreateTurned(*resource, rotation, runtimeHandle, true, partner) >= 0)
        return S_OK;
    DestroyResourceNow(std::exchange(resource, nullptr));
    return E_OUTOFMEMORY;
}

HRESULT CreateForRuntime(
    LH_D3DDEVICE& device, D3DDDIARG_CREATERESOURCE arguments, D3DRESOURCE*& resource) {
    const uint32_t flags = arguments.Flags.Value;
    const bool isRotated =
        IsQuarterTurn(arguments.Rotation) || arguments.Rotation == D3DDDI_ROTATION_180;
    if ((isRotated && !(flags & Flags::Primary)) || !arguments.pSurfList)
        return E_INVALIDARG;

    CResourceCache& cache = *device.GetResourceCache();
    if (cache.Accepts(arguments)) {
        resource = cache.FindCachedResource(arguments);
        if (resource)
            return S_OK;
        arguments.hResource = nullptr;
    }
    // The processor copies the faces of compressed cubes, also where the application cannot lock.
    const bool isLinear = (flags & Flags::CubeMap) && (flags & Flags::NotLockable) &&
                          FindFormat(arguments.Format).IsBlockCompressed();
    return CreateResourceInternal(
        device, arguments, isLinear ? CreationOptions::kLinear : 0, resource);
}

// For a rotated primary the application gets a surface of its own, and the shared one is its
// partner.
HRESULT OpenForRuntime(
    LH_D3DDEVICE& device, const D3DDDIARG_OPENRESOURCE& arguments, D3DRESOURCE*& resource) {
    HRESULT result = CResourceBuilder::Open(device, arguments, resource);
    if (result < 0)
        return result;
    const uint32_t source = resource->GetCreateArgs().VidPnSourceId;
    const bool isFullscreen = arguments.Flags.Value & D3DDDI_OPENRESOURCEFLAGS::Fullscreen;
    const D3DDDI_ROTATION rotation =
        isFullscreen ? QueryRotation(device, source).value_or(arguments.Rotation)
                     : arguments.Rotation;
    if (IsQuarterTurn(rotation) || rotation == D3DDDI_ROTATION_180)
        AnnounceRotatedOpening(device, source, isFullscreen);
    if (!IsQuarterTurn(rotation))
        return S_OK;

    D3DRESOURCE* opened = resource;
    result = CreateTurned(*opened, rotation, nullptr, false, resource);
    if (result < 0) {
        D3DRESOURCE::Release(opened);
        return result;
    }
    resource->SetRotation(rotation);
    resource->GetStandIns().rotationPartner = opened;
    return S_OK;
}

} // namespace

HRESULT CreateResourceInternal(LH_D3DDEVICE& device, const D3DDDIARG_CREATERESOURCE& arguments,
    uint32_t options, D3DRESOURCE*& resource) {
    CTraceScope trace(ETraceEvent::CreateResourceInternal);
    resource = nullptr;
    const HRESULT result =
        ValidateCreateResource(device.GetAdapter(), device.GetInterface(), arguments);
    if (result < 0)
        return result;
    const uint32_t flags = arguments.Flags.Value;
    if ((flags & Flags::SharedResource) && (flags & (Flags::Primary | Flags::DecodeRenderTarget)) &&
        arguments.SurfCount > 1)
        return E_INVALIDARG;

    const D3DDDI_ROTATION rotation = FindRotation(device, arguments);
    if (rotation != D3DDDI_ROTATION_IDENTITY)
        return CreateRotated(device, arguments, options, rotation, resource);
    return CResourceBuilder::Create(device, arguments, options, true, resource);
}

HRESULT CreateResource(HANDLE device, D3DDDIARG_CREATERESOURCE* arguments) {
    return RunResourceEntry(
        ETraceEvent::CreateResource, E_INVALIDARG, device, arguments, [&](LH_D3DDEVICE& owner) {
            D3DRESOURCE* resource = nullptr;
            HRESULT result = CreateForRuntime(owner, *arguments, resource);
            if (result >= 0 && !AttachQuery(*resource)) {
                DestroyResourceNow(std::exchange(resource, nullptr));
                result = E_OUTOFMEMORY;
            }
            arguments->hResource = resource;
            return result;
        });
}

HRESULT OpenResource(HANDLE device, D3DDDIARG_OPENRESOURCE* arguments) {
    return RunResourceEntry(ETraceEvent::OpenResource, E_INVALIDARG, device,
        arguments && arguments->hResource, [&](LH_D3DDEVICE& owner) {
            D3DRESOURCE* resource = nullptr;
            const HRESULT result = OpenForRuntime(owner, *arguments, resource);
            arguments->hResource = resource;
            return result;
        });
}

} // namespace D3d
