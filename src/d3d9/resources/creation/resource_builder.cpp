#include "d3d9/resources/creation/resource_builder.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/creation/resource_description.h"
#include "d3d9/resources/memory_rows.h"
#include "d3d9/resources/overlay_surface_sync.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_cache.h"
#include "dovr3d/runtime/resources/resource.h"
#include "platform/results.h"
#include "services/build_number.h"
#include "surface_layout/offset_query.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/resource_info_accessors.h"
#include "surface_layout/validation.h"

namespace D3d {

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;

// Resources of these kinds have an allocation for each surface.
constexpr uint32_t kChains = Flags::Primary | Flags::Overlay | Flags::DecodeRenderTarget |
                             Flags::VideoProcessRenderTarget | Flags::DecodeCompressedBuffer;
constexpr uint32_t kTextures = Flags::Texture | Flags::CubeMap | Flags::Volume;
constexpr uint32_t kMaxSurfaceCount = 0xFFFF;

EResourceKind GetKindOf(uint32_t flags) {
    if (flags & (Flags::VertexBuffer | Flags::IndexBuffer))
        return flags & Flags::VertexBuffer ? EResourceKind::VertexBuffer
                                           : EResourceKind::IndexBuffer;
    if (flags & Flags::CubeMap)
        return EResourceKind::Cube;
    return flags & Flags::Volume ? EResourceKind::Volume : EResourceKind::Surface;
}

// The runtime doesn't know every format, and gives the pitch of a byte a texel for some.
uint32_t GetSystemPitch(
    const SFormat& format, const D3DDDI_SURFACEINFO& surface, uint32_t interface) {
    if (IsAnyOf(format.format, {FourCc("NV12"), FourCc("NV11"), FourCc("YV12"), FourCc("422H"),
                                   FourCc("422V"), FourCc("411P"), FourCc("444P"), FourCc("400P")}))
        return surface.Width;
    if (format.IsBlockCompressed() && interface == 7)
        return (surface.Width + 3) / 4 * format.GetUnitSize();
    if (IsAnyOf(format.format, {FourCc("ATI1"), FourCc("ATI2")}))
        return surface.SysMemPitch * format.GetUnitSize() / 4;
    return surface.SysMemPitch;
}

// Without a pitch the rows follow each other. Rows that would overlap count as no memory at all.
void CheckSystemRows(const SFormat& format, D3DSUBRESOURCE::SPlace& place) {
    const SByteRectangle bytes = GetBytesOf(format, {0, 0, LONG(place.width), LONG(place.height)});
    if (!place.systemPitch)
        place.systemPitch = bytes.width;
    if (!place.systemSlicePitch)
        place.systemSlicePitch = place.systemPitch * bytes.height;
    if (bytes.height > 1 && place.systemPitch < bytes.width)
        place.systemMemory = nullptr;
}

template <class Resource>
Dovr3D::CSurfaceResource* CreateHardware(const Dovr3D::SResourceDescription& description) {
    Resource* resource;
    Resource::Create(description, resource);
    return resource;
}

// Whether the kernel-mode driver has made the surface for the runtime, such as the desktop's
// primary, and described it in a way of its own. All that the runtime shares has flags of the
// runtime's.
bool IsMadeByKernel(const SarqResInfo& layout) {
    return !layout.runtimeFlags;
}

// The record's codes serve as indices into tables, so they must not reach beyond those.
bool HasKnownCodes(const SarqTexInfo& tex) {
    return tex.format && tex.format < SarqFormat::kCount && tex.maxLod < kSarqLevels &&
           static_cast<uint32_t>(tex.type) < kSarqTypeCount;
}

bool IsAsDescribedHere(const SarqResInfo& layout) {
    return layout.buildNumber == kDriverBuildNumber &&
           layout.tex.bitsPerPixel == SarqGetFormatBitsPerPixel(layout.tex.format) &&
           SarqResIsPossible(&layout);
}

// Copies the layout record of a shared allocation. Null for a record that another process has made
// up, or that describes what the adapter cannot hold.
SarqResInfo* CopyForeignLayout(const D3DDDI_OPENALLOCATIONINFO& allocation, HRESULT& result) {
    result = E_INVALIDARG;
    SarqResInfo layout;
    if (!allocation.hAllocation || !allocation.pPrivateDriverData ||
        allocation.PrivateDriverDataSize != sizeof layout)
        return nullptr;
    std::memcpy(&layout, allocation.pPrivateDriverData, sizeof layout);
    layout.systemMemory = layout.systemMemoryBlock = nullptr;
    if (!HasKnownCodes(layout.tex))
        return nullptr;
    const bool isLaidOut = SarqResEnsureLayout(&layout);
    if (!IsMadeByKernel(layout) && !(isLaidOut && IsAsDescribedHere(layout)))
        return nullptr;
    SarqResInfo* copy = SarqResCopy(&layout);
    result = copy ? S_OK : E_OUTOFMEMORY;
    return copy;
}

// All that a lock would hand out must lie inside the memory that the record tells of.
bool LiesInside(const D3DSUBRESOURCE& subresource) {
    const SarqResInfo& layout = *subresource.GetAllocation().info;
    const uint64_t size = std::min(layout.tex.lockSize, layout.tex.allocationSize);
    if (subresource.GetResource().IsBuffer())
        return subresource.GetWidth() <= size;

    const SFormat& format = subresource.GetFormat();
    for (uint32_t part = 0; part < subresource.GetDepth() * format.GetPlaneCount(); ++part) {
        const uint32_t plane = part % format.GetPlaneCount();
        SarqOffsetRequest place = {};
        place.flags = SarqOffsetFlags::kLock;
        place.mipLevel = subresource.GetMipLevel();
        place.face = subresource.GetCubeFace();
        place.slice = part / format.GetPlaneCount();
        place.plane = plane + 1;
        SarqResGetOffset(&layout, &place);
        const SByteRectangle bytes = GetBytesOf(format, subresource.GetRectangle(), plane);
        if (!bytes.width || bytes.width > place.lockPitch ||
            place.lockOffset + uint64_t{bytes.height - 1} * place.lockPitch + bytes.width > size)
            return false;
    }
    return true;
}

} // namespace

template <class Fill>
HRESULT CResourceBuilder::Build(LH_D3DDEVICE& device, D3DRESOURCE*& out, Fill fill) {
    out = new D3DRESOURCE(device);
    if (!out)
        return E_OUTOFMEMORY;
    const HRESULT result = fill(CResourceBuilder(*out));
    if (result < 0) {
        DestroyOverlaySemaphores(*out);
        D3DRESOURCE::Release(std::exchange(out, nullptr));
    }
    return result;
}

HRESULT CResourceBuilder::Create(LH_D3DDEVICE& device, const D3DDDIARG_CREATERESOURCE& arguments,
    uint32_t options, bool isScannedOut, D3DRESOURCE*& out) {
    return Build(device, out, [&](CResourceBuilder builder) {
        const HRESULT result = builder.Describe(arguments);
        if (result < 0 || out->IsInSystemMemory())
            return result;
        if (out->IsOverlay() && !CreateOverlaySemaphores(*out))
            return E_OUTOFMEMORY;
        return builder.Allocate(options, isScannedOut);
    });
}

HRESULT CResourceBuilder::Open(
    LH_D3DDEVICE& device, const D3DDDIARG_OPENRESOURCE& arguments, D3DRESOURCE*& out) {
    return Build(device, out, [&](CResourceBuilder builder) { return builder.Adopt(arguments); });
}

HRESULT CResourceBuilder::Describe(const D3DDDIARG_CREATERESOURCE& arguments) {
    D3DRESOURCE& resource = resource_;
    if (!arguments.SurfCount || arguments.SurfCount > kMaxSurfaceCount || !arguments.pSurfList)
        return E_INVALIDARG;
    if (!resource.surfaces_.ResizeExact(arguments.SurfCount))
        return E_OUTOFMEMORY;
    std::copy_n(arguments.pSurfList, arguments.SurfCount, resource.surfaces_.begin());
    resource.arguments_ = arguments;
    resource.arguments_.pSurfList = resource.surfaces_.begin();
    resource.kind_ = GetKindOf(arguments.Flags.Value);
    resource.format_ = FindFormat(resource.IsNullTarget() ? D3DDDIFMT_A8R8G8B8 : arguments.Format);

    // Where the driver generates the levels, the runtime lists only the first.
    const D3DDDI_SURFACEINFO& first = arguments.pSurfList[0];
    uint32_t subresourceCount = arguments.SurfCount;
    if (!resource.HasFlag(kChains) && resource.GeneratesMipmaps()) {
        const bool hasOneLevel = resource.IsInSystemMemory() || resource.IsNullTarget();
        resource.mipCount_ = hasOneLevel ? 1 : GetMipCount(first.Width, first.Height);
        subresourceCount *= resource.mipCount_;
    } else if (!resource.HasFlag(kChains) && resource.HasFlag(kTextures)) {
        resource.mipCount_ = std::max(arguments.MipLevels, 1u);
    }

    const uint32_t faceCount = resource.kind_ == EResourceKind::Cube ? D3DRESOURCE::kFaceCount : 1;
    if (!resource.mipCount_ || resource.mipCount_ > kSarqLevels ||
        subresourceCount % (faceCount * resource.mipCount_))
        return E_INVALIDARG;
    // The layout of planes has room for one picture of one sample.
    if (resource.format_.IsPlanar() &&
        (faceCount * resource.mipCount_ > 1 || resource.IsMultisampled()))
        return D3DERR_NOTAVAILABLE;
    return MakeParts(subresourceCount / (faceCount * resource.mipCount_), subresourceCount);
}

HRESULT CResourceBuilder::MakeParts(uint32_t allocationCount, uint32_t subresourceCount) {
    resource_.allocations_ = new D3DALLOCATION[allocationCount];
    resource_.subresources_ = new D3DSUBRESOURCE[subresourceCount];
    if (!resource_.allocations_ || !resource_.subresources_)
        return E_OUTOFMEMORY;
    resource_.allocationCount_ = allocationCount;
    resource_.subresourceCount_ = subresourceCount;
    for (uint32_t index = 0; index < subresourceCount; ++index)
        PlaceSubresource(index);
    return S_OK;
}

void CResourceBuilder::PlaceSubresource(uint32_t index) {
    const uint32_t perAllocation = resource_.subresourceCount_ / resource_.allocationCount_;
    const D3DDDI_SURFACEINFO& first = resource_.surfaces_.GetElement(0);
    D3DSUBRESOURCE::SPlace place;
    place.mipLevel = index % resource_.mipCount_;
    place.face = index % perAllocation / resource_.mipCount_;

    const auto atLevel = [&](uint32_t size) { return std::max(size >> place.mipLevel, 1u); };
    if (resource_.IsBuffer()) {
        place.width = first.Width;
    } else if (!resource_.IsNullTarget()) {
        place.width = atLevel(first.Width);
        place.height = atLevel(first.Height);
        place.depth = resource_.kind_ == EResourceKind::Volume ? atLevel(first.Depth) : 1;
    }
    if (resource_.IsInSystemMemory() && !resource_.IsNullTarget()) {
        const D3DDDI_SURFACEINFO& surface = resource_.surfaces_.GetElement(index);
        place.systemMemory = static_cast<uint8_t*>(const_cast<void*>(surface.pSysMem));
        place.systemPitch =
            GetSystemPitch(resource_.format_, surface, resource_.device_.GetInterface());
        place.systemSlicePitch = surface.SysMemSlicePitch;
        if (!resource_.IsBuffer())
            CheckSystemRows(resource_.format_, place);
    }
    resource_.subresources_[index].Initialize(
        resource_, resource_.allocations_[index / perAllocation], place);
}

HRESULT CResourceBuilder::Allocate(uint32_t options, bool isScannedOut) {
    LH_D3DDEVICE& device = resource_.device_;
    D3DDDIARG_CREATERESOURCE arguments = resource_.arguments_;
    const D3DDDI_SURFACEINFO oneTexel = {1, 1, 1, nullptr, 0, 0};
    if (resource_.IsNullTarget()) {
        arguments.Format = D3DDDIFMT_A8R8G8B8;
        arguments.pSurfList = &oneTexel;
    }
    if (resource_.HasFlag(Flags::Primary) && (!isScannedOut || resource_.IsMultisampled()))
        arguments.Flags.Value = (arguments.Flags.Value & ~Flags::Primary) | Flags::RenderTarget;
    if (!isScannedOut)
        arguments.VidPnSourceId = 0;
    const SarqResCreateParams params =
        DescribeAllocation(device.GetAdapterInfo(), arguments, resource_.mipCount_, options);

    Ktl::CDynamicArray<D3DDDI_ALLOCATIONINFO, CAllocator> infos;
    if (!infos.ResizeExact(resource_.allocationCount_))
        return E_OUTOFMEMORY;
    for (uint32_t i = 0; i < resource_.allocationCount_; ++i) {
        SarqResInfo* layout = resource_.allocations_[i].info = SarqResCreate(&params);
        if (!layout)
            return E_OUTOFMEMORY;
        D3DDDI_ALLOCATIONINFO& info = infos.GetElement(i) = {};
        info.pPrivateDriverData = layout;
        info.PrivateDriverDataSize = sizeof *layout;
        // Only a primary may name its display.
        if (arguments.Flags.Value & Flags::Primary) {
            info.VidPnSourceId = arguments.VidPnSourceId;
            info.Flags.Value = D3DDDI_ALLOCATIONINFOFLAGS::Primary;
        }
    }

    D3DDDICB_ALLOCATE call = {nullptr, 0, arguments.hResource, 0, infos.GetSize(), infos.begin()};
    if (device.AllocateCb(call) < 0) {
        if (CResourceCache* cache = device.GetResourceCache())
            cache->Empty();
        if (device.AllocateCb(call) < 0)
            return D3DERR_OUTOFVIDEOMEMORY;
    }
    resource_.runtimeHandle_ = arguments.hResource;

    bool isWhole = true;
    for (uint32_t i = 0; isWhole && i < infos.GetSize(); ++i) {
        D3DALLOCATION& allocation = resource_.allocations_[i];
        isWhole = SarqResEnsureLayout(allocation.info) &&
                  AttachHardware(allocation, infos.GetElement(i).hAllocation);
    }
    if (isWhole)
        return S_OK;
    // What was allocated for a resource of the runtime's is given back together with that.
    if (arguments.hResource) {
        device.DeallocateCb({arguments.hResource, 0, nullptr});
    } else {
        for (const D3DDDI_ALLOCATIONINFO& info : infos)
            device.DestroyAllocation(info.hAllocation);
    }
    return E_OUTOFMEMORY;
}

bool CResourceBuilder::AttachHardware(D3DALLOCATION& allocation, D3DKMT_HANDLE handle) const {
    using namespace Dovr3D;
    SResourceDescription description =
        DescribeForHardware(*allocation.info, handle, resource_.arguments_.MultisampleType);
    switch (resource_.kind_) {
    case EResourceKind::Surface:
        allocation.hardware = CreateHardware<CSurface2DResource>(description);
        break;
    case EResourceKind::Volume:
        allocation.hardware = CreateHardware<CSurface3DResource>(description);
        break;
    case EResourceKind::Cube:
        allocation.hardware = CreateHardware<CSurfaceCubeResource>(description);
        break;
    case EResourceKind::IndexBuffer:
        allocation.hardware = CreateHardware<CIndexBufferResource>(description);
        break;
    case EResourceKind::VertexBuffer:
        allocation.hardware = CreateHardware<CVertexBufferResource>(description);
        break;
    }
    if (!allocation.hardware)
        return false;
    allocation.lockHandle = handle;
    allocation.hardware->attachments.layout = allocation.info;
    if (resource_.IsBuffer() && !allocation.IsTiled() && !resource_.IsShared())
        allocation.ring.Enable(description.size);

    const uint32_t divisor = GetChromaSubsampling(resource_.format_.format).pitch;
    if (!resource_.format_.IsPlanar() || divisor == 1)
        return true;
    description.pitch /= divisor;
    allocation.chromaHardware = CreateHardware<CSurface2DResource>(description);
    return allocation.chromaHardware;
}

// The arguments that the resource was made with are told by its first allocation.
HRESULT CResourceBuilder::Adopt(const D3DDDIARG_OPENRESOURCE& arguments) {
    if (!arguments.NumAllocations || arguments.NumAllocations > kMaxSurfaceCount ||
        !arguments.pOpenAllocationInfo)
        return E_INVALIDARG;
    HRESULT result;
    SarqResInfo* copy = CopyForeignLayout(arguments.pOpenAllocationInfo[0], result);
    if (!copy)
        return result;
    const SarqResInfo first = *copy;
    SarqResFree(copy);

    result = DescribeOpened(first, arguments);
    for (uint32_t i = 0; result >= 0 && i < arguments.NumAllocations; ++i) {
        D3DALLOCATION& allocation = resource_.allocations_[i];
        allocation.info = CopyForeignLayout(arguments.pOpenAllocationInfo[i], result);
        if (!allocation.info)
            break;
        const SarqTexInfo& tex = allocation.info->tex;
        if (tex.type != first.tex.type || tex.format != first.tex.format ||
            tex.baseWidth != first.tex.baseWidth || tex.baseHeight != first.tex.baseHeight ||
            tex.depth != first.tex.depth || tex.maxLod != first.tex.maxLod)
            return E_INVALIDARG;
        if (!AttachHardware(allocation, arguments.pOpenAllocationInfo[i].hAllocation))
            return E_OUTOFMEMORY;
    }
    if (result < 0)
        return result;
    for (const D3DSUBRESOURCE& subresource : resource_.GetSubresources())
        subresource.GetAllocation().isMappable &= LiesInside(subresource);
    return IsMadeByKernel(first) ||
                   std::ranges::all_of(resource_.GetAllocations(), &D3DALLOCATION::isMappable)
               ? S_OK
               : E_INVALIDARG;
}

HRESULT CResourceBuilder::DescribeOpened(
    const SarqResInfo& layout, const D3DDDIARG_OPENRESOURCE& arguments) {
    const SarqTexInfo& tex = layout.tex;
    D3DDDIARG_CREATERESOURCE made = {};
    made.Format = static_cast<D3DDDIFORMAT>(tex.runtimeFormat);
    if (arguments.Flags.Value & D3DDDI_OPENRESOURCEFLAGS::AlphaOverride)
        made.Format = ConvertToIgnoreAlphaFormat(made.Format);
    made.Pool = D3DDDIPOOL_VIDEOMEMORY;
    made.MultisampleType = tex.samples > 1 ? tex.samples : 0;
    made.MipLevels = tex.maxLod + 1;
    made.VidPnSourceId = layout.vidPnSourceId;
    made.RefreshRate = std::bit_cast<D3DDDI_RATIONAL>(layout.refreshRate);
    made.Flags.Value = layout.runtimeFlags;
    // A primary that the kernel-mode driver has made itself has none of the runtime's flags.
    if (!made.Flags.Value && tex.type == SarqType::Primary &&
        (tex.flags.usage & SarqUsage::kRenderTarget))
        made.Flags.Value = Flags::RenderTarget;
    made.Rotation = D3DDDI_ROTATION_IDENTITY;

    const EResourceKind kind = GetKindOf(made.Flags.Value);
    if ((kind == EResourceKind::Cube) != (tex.type == SarqType::Cube) ||
        (kind == EResourceKind::Volume) != (tex.type == SarqType::Volume))
        return E_INVALIDARG;
    const bool listsLevels =
        (made.Flags.Value & kTextures) && !(made.Flags.Value & (kChains | Flags::AutogenMipmap));
    made.SurfCount = arguments.NumAllocations * (listsLevels ? made.MipLevels : 1) *
                     (kind == EResourceKind::Cube ? D3DRESOURCE::kFaceCount : 1);
    Ktl::CDynamicArray<D3DDDI_SURFACEINFO, CAllocator> surfaces;
    if (!surfaces.ResizeExact(made.SurfCount))
        return E_OUTOFMEMORY;
    std::ranges::fill(
        surfaces, D3DDDI_SURFACEINFO{tex.baseWidth, tex.baseHeight, tex.depth, nullptr, 0, 0});
    made.pSurfList = surfaces.begin();

    resource_.isOpened_ = true;
    resource_.runtimeHandle_ = arguments.hResource;
    const HRESULT result = Describe(made);
    return result >= 0 && resource_.mipCount_ > made.MipLevels ? E_INVALIDARG : result;
}

} // namespace D3d
