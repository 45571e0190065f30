#include "d3d9/resources/stand_ins.h"

#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/blit/blt.h"
#include "d3d9/resources/blit/cpu_transfer.h"
#include "d3d9/resources/blit/multisample_copy.h"
#include "d3d9/resources/creation/resource_builder.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "dovr3d/base/rounding.h"
#include "platform/results.h"

namespace D3d {

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;

D3DDDIARG_CREATERESOURCE DescribeStandIn(const D3DRESOURCE& resource) {
    D3DDDIARG_CREATERESOURCE arguments = resource.GetCreateArgs();
    arguments.Pool = D3DDDIPOOL_LOCALVIDMEM;
    arguments.MultisampleType = arguments.MultisampleQuality = 0;
    arguments.hResource = nullptr;
    arguments.Rotation = D3DDDI_ROTATION_IDENTITY;
    arguments.Flags.Value &= ~(Flags::SharedResource | Flags::Overlay);
    if (resource.IsInSystemMemory() && arguments.Format == D3DDDIFMT_X1R5G5B5)
        arguments.Format = D3DDDIFMT_A1R5G5B5;
    return arguments;
}

using SSurfaceList = Ktl::CDynamicArray<D3DDDI_SURFACEINFO, CAllocator>;

// Has the arguments name surfaces of other sizes. The list of these is in `changed`, which must
// outlive the arguments.
template <class Change>
bool ChangeSurfaces(D3DDDIARG_CREATERESOURCE& arguments, SSurfaceList& changed, Change change) {
    if (!changed.ResizeExact(arguments.SurfCount))
        return false;
    std::copy_n(arguments.pSurfList, arguments.SurfCount, changed.begin());
    std::ranges::for_each(changed, change);
    arguments.pSurfList = changed.begin();
    return true;
}

D3DSUBRESOURCE* GetTwin(const D3DRESOURCE* standIn, const D3DSUBRESOURCE& subresource) {
    return standIn ? standIn->GetSubresource(subresource.GetResource().GetIndexOf(subresource))
                   : nullptr;
}

// Submits the copy at once: no call that comes later could tell that it was lost.
HRESULT CopyPicture(D3DSUBRESOURCE& from, D3DSUBRESOURCE& to, const RECT& area) {
    return SubmitForGood(from.GetResource().GetDevice(), [&] {
        return BltSubresources({&from, area, &to, area});
    });
}

HRESULT BlitSubresource(D3DSUBRESOURCE& from, D3DSUBRESOURCE& to, D3DDDI_ROTATION rotation) {
    Dovr2DContext* blitContext = from.GetResource().GetDevice().GetBlitContext();
    if (!blitContext)
        return E_OUTOFMEMORY;
    return blitContext->Blt({.source = &from,
        .sourceRectangle = from.GetRectangle(),
        .destination = &to,
        .destinationRectangle = to.GetRectangle(),
        .rotation = rotation});
}

} // namespace

D3DSUBRESOURCE* GetCompanionCopy(const D3DSUBRESOURCE& subresource) {
    D3DRESOURCE& resource = subresource.GetResource();
    D3DRESOURCE*& companion = resource.GetStandIns().companionCopy;
    if (!companion && resource.GetFormat().surfaceFormat != ESurfaceFormat::Unknown) {
        D3DDDIARG_CREATERESOURCE arguments = DescribeStandIn(resource);
        arguments.Flags.Value &= ~Flags::NotLockable;
        // A texture in system memory lacks the generated levels, so its copy has none either.
        if (resource.IsInSystemMemory() && resource.GeneratesMipmaps()) {
            arguments.Flags.Value &= ~Flags::AutogenMipmap;
            arguments.MipLevels = 1;
        }
        CResourceBuilder::Create(
            resource.GetDevice(), arguments, CreationOptions::kLinear, false, companion);
    }
    return GetTwin(companion, subresource);
}

D3DSUBRESOURCE* RefreshCompanionCopy(D3DSUBRESOURCE& subresource) {
    D3DSUBRESOURCE* copy = GetCompanionCopy(subresource);
    if (!copy)
        return nullptr;
    const RECT whole = subresource.GetRectangle();
    const CBatchWatch batches(subresource.GetResource().GetDevice());
    const HRESULT result = subresource.GetResource().IsInSystemMemory()
                               ? CopyRectCpu({subresource, whole}, {*copy, whole})
                               : BlitSubresource(subresource, *copy, D3DDDI_ROTATION_IDENTITY);
    if (result >= 0 && !batches.HasLostBatch())
        return copy;
    DestroyCompanionCopy(subresource.GetResource());
    return nullptr;
}

void DestroyCompanionCopy(D3DRESOURCE& resource) {
    D3DRESOURCE*& companion = resource.GetStandIns().companionCopy;
    if (companion && std::ranges::none_of(companion->GetAllocations(), &D3DALLOCATION::lockCount))
        DestroyResourceNow(std::exchange(companion, nullptr));
}

D3DSUBRESOURCE* GetMultisampleShadow(const D3DSUBRESOURCE& subresource) {
    D3DRESOURCE& resource = subresource.GetResource();
    D3DRESOURCE*& shadow = resource.GetStandIns().multisampleShadow;
    if (!shadow) {
        CResourceBuilder::Create(
            resource.GetDevice(), DescribeStandIn(resource), 0, !resource.IsRotated(), shadow);
    }
    return GetTwin(shadow, subresource);
}

D3DSUBRESOURCE* GetWholePicture(D3DSUBRESOURCE& subresource, bool isInterlaced) {
    constexpr uint32_t kMacroblockHeight = 16;
    // An interlaced frame has whole macroblocks in each field.
    constexpr uint32_t kPairHeight = 2 * kMacroblockHeight;
    if (subresource.GetHeight() % (isInterlaced ? kPairHeight : kMacroblockHeight) == 0)
        return &subresource;
    D3DRESOURCE& resource = subresource.GetResource();
    D3DRESOURCE*& whole = resource.GetStandIns().wholePicture;
    if (!whole) {
        D3DDDIARG_CREATERESOURCE arguments = DescribeStandIn(resource);
        SSurfaceList surfaces;
        const auto complete = [](D3DDDI_SURFACEINFO& surface) {
            surface.Height = Dovr3D::AlignUp(surface.Height, kPairHeight);
        };
        if (ChangeSurfaces(arguments, surfaces, complete))
            CResourceBuilder::Create(resource.GetDevice(), arguments, 0, false, whole);
        if (whole)
            whole->GetStandIns().shownPicture = &resource;
    }
    return GetTwin(whole, subresource);
}

HRESULT RefreshWholePicture(D3DSUBRESOURCE& whole) {
    D3DSUBRESOURCE* shown = GetTwin(whole.GetResource().GetStandIns().shownPicture, whole);
    if (!shown)
        return S_OK;
    if (LH_D3DCONTEXT* context = shown->GetResource().GetDevice().GetContext())
        context->GetGpuUsage().FlushMarks();
    bool& isNewer = shown->GetAllocation().isNewerThanStandIn;
    if (!isNewer)
        return S_OK;
    const HRESULT result = CopyPicture(*shown, whole, shown->GetRectangle());
    isNewer = result < 0;
    return result;
}

HRESULT ShowWholePicture(D3DSUBRESOURCE& whole) {
    D3DSUBRESOURCE* shown = GetTwin(whole.GetResource().GetStandIns().shownPicture, whole);
    // Nothing is copied if others have written the shown surface since: then the decoder has not
    // written this picture.
    if (!shown || shown->GetAllocation().isNewerThanStandIn)
        return S_OK;
    const HRESULT result = CopyPicture(whole, *shown, shown->GetRectangle());
    shown->GetAllocation().isNewerThanStandIn = false;
    return result;
}

D3DSUBRESOURCE* ResolveToShadow(D3DSUBRESOURCE& subresource) {
    D3DSUBRESOURCE* shadow = GetMultisampleShadow(subresource);
    return shadow && ResolveSubresource(subresource, *shadow) ? shadow : nullptr;
}

D3DSUBRESOURCE* GetScannedOut(D3DSUBRESOURCE& subresource) {
    D3DRESOURCE& resource = subresource.GetResource();
    if (resource.IsRotated())
        return GetTwin(resource.GetStandIns().rotationPartner, subresource);
    if (resource.IsInSystemMemory())
        return GetCompanionCopy(subresource);
    return resource.IsMultisampled() ? GetMultisampleShadow(subresource) : &subresource;
}

HRESULT UpdateScannedOut(D3DSUBRESOURCE& subresource) {
    const D3DRESOURCE& resource = subresource.GetResource();
    D3DSUBRESOURCE* picture = resource.IsInSystemMemory() ? RefreshCompanionCopy(subresource)
                              : resource.IsMultisampled() ? ResolveToShadow(subresource)
                                                          : &subresource;
    D3DSUBRESOURCE* shown = picture ? GetScannedOut(subresource) : nullptr;
    if (!shown)
        return E_OUTOFMEMORY;
    return shown == picture ? S_OK : BlitSubresource(*picture, *shown, resource.GetRotation());
}

HRESULT CreateTurned(const D3DRESOURCE& original, D3DDDI_ROTATION rotation, HANDLE runtimeHandle,
    bool isScannedOut, D3DRESOURCE*& out) {
    out = nullptr;
    D3DDDIARG_CREATERESOURCE arguments = original.GetCreateArgs();
    SSurfaceList surfaces;
    const auto turn = [&](D3DDDI_SURFACEINFO& surface) {
        if (rotation != D3DDDI_ROTATION_180)
            std::swap(surface.Width, surface.Height);
    };
    if (!ChangeSurfaces(arguments, surfaces, turn))
        return E_OUTOFMEMORY;
    arguments.MultisampleType = arguments.MultisampleQuality = 0;
    arguments.hResource = runtimeHandle;
    arguments.Rotation = isScannedOut ? D3DDDI_ROTATION_IDENTITY : rotation;
    return CResourceBuilder::Create(original.GetDevice(), arguments, 0, isScannedOut, out);
}

} // namespace D3d
