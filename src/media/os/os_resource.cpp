#include "media/os/os_resource.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "media/os/media_device.h"
#include "platform/results.h"
#include "services/platform_descriptor.h"
#include "surface_layout/offset_query.h"
#include "surface_layout/resource_info_accessors.h"

namespace Media {

namespace {

using enum EMediaFormat;
using CLayout =
    std::unique_ptr<SarqResInfo, decltype([](SarqResInfo* info) { SarqResFree(info); })>;

// The planes as the memory manager numbers them.
enum EPlane : uint32_t { kLuma = 1, kBlueChroma = 2, kRedChroma = 3 };

constexpr uint32_t kSystemPlacement =
    SarqPlacement::kLinear | SarqPlacement::kCpuCached | SarqPlacement::kSystemMemory;

bool IsBufferFormat(EMediaFormat format) {
    return format == Buffer || format == Buffer2D;
}

SarqResCreateParams DescribeBuffer(uint32_t size) {
    SarqResCreateParams description{};
    description.type = SarqType::Buffer;
    description.format = SarqFormat::kPlain8;
    description.flags = {SarqPlacement::kLinear, SarqUsage::kStateBuffer, 0};
    description.width = size;
    description.height = description.depth = description.arraySize = 1;
    return description;
}

// The layout of a linear surface; null for a format that has none.
CLayout LayOutLinear(EMediaFormat format, uint32_t width, uint32_t height, void* memory = nullptr,
    uint32_t memorySize = 0) {
    constexpr EMediaFormat kPacked[] = {A8R8G8B8, X8R8G8B8, R32F, YUY2, UYVY, P8, A8};
    const bool isPlanar = format == NV12 || (format >= IMC1 && format <= IMC4);
    if (!isPlanar && !std::ranges::count(kPacked, format))
        return nullptr;
    SarqResCreateParams description = DescribeBuffer(width);
    description.type = SarqType::Texture2D;
    description.runtimeFormat = MediaOs_ConvertFormatToFourcc(format);
    description.format = D3d::FindFormat(D3DDDIFORMAT{description.runtimeFormat}).layoutIndex;
    description.flags = {
        memory ? kSystemPlacement : kSystemPlacement & ~SarqPlacement::kSystemMemory,
        isPlanar ? SarqUsage::kVideo : SarqUsage::kTexture, 0};
    description.height = height;
    description.layOutNow = !memory;
    description.systemMemory = memory;
    description.systemMemorySize = memorySize;
    return CLayout(SarqResCreate(&description));
}

// Completes a request with the resource's subresource, and asks the memory manager where that lies.
SarqOffsetRequest Locate(
    const MediaOsResource& resource, const SarqResInfo& info, SarqOffsetRequest request) {
    if (const D3d::D3DSUBRESOURCE* part = resource.GetSubresource()) {
        request.mipLevel = part->GetMipLevel();
        request.face = part->GetCubeFace();
    }
    SarqResGetOffset(&info, &request);
    return request;
}

void FindPlanes(MediaOsSurface& surface, const SarqResInfo& info, uint32_t slice, uint32_t frame) {
    const auto find = [&](EPlane plane) {
        SarqOffsetRequest request{};
        request.flags = SarqOffsetFlags::kRender;
        request.arrayIndex = slice;
        request.plane = plane;
        request.frame = frame <= 2 ? frame : 0;
        request = Locate(surface, info, request);
        return SPlaneOffset{request.renderOffset, request.xOffset, request.yOffset};
    };
    surface.yPlane = find(kLuma);
    if (surface.format != Planar400) {
        surface.uPlane = find(kBlueChroma);
        surface.vPlane = find(kRedChroma);
    }
}

void Describe(MediaOsSurface& surface, const SarqResInfo& info, uint32_t frame) {
    constexpr ETiling kTilings[] = {ETiling::X, ETiling::Y, ETiling::Linear};
    surface.format = MediaOs_ConvertFourccToFormat(D3DDDIFORMAT{SarqResGetMsFormat(&info)});
    surface.width = SarqResGetBaseWidth(&info);
    surface.height = SarqResGetBaseHeight(&info);
    surface.depth = std::max(SarqResGetDepth(&info), 1u);
    surface.pitch = SarqResGetRenderPitch(&info);
    surface.tiling = kTilings[static_cast<uint32_t>(SarqResGetTileType(&info))];
    surface.isOverlay = info.tex.flags.usage & SarqUsage::kOverlay;
    surface.isFlipChain = info.tex.flags.usage & SarqUsage::kFlipChain;
    FindPlanes(surface, info, 0, frame);
}

// Calls `copy` with each row of the mapped surface and its offset among rows without padding.
template <class Copy>
HRESULT ForEachRow(const MediaOsSurface& surface, uint32_t lockFlags, uint32_t bitsPerPixel,
    size_t packedSize, Copy copy) {
    const uint64_t rowSize = uint64_t{surface.width} * bitsPerPixel / 8;
    const uint64_t rows = uint64_t{surface.height} * surface.depth;
    // Rows between the slices of a volume may belong to no slice, so each slice has its own start.
    SarqOffsetRequest place{};
    place.flags = SarqOffsetFlags::kLock;
    if (const SarqResInfo* info = surface.GetInfo())
        place = Locate(surface, *info, place);
    const auto locate = [&](uint64_t row) {
        return place.lockOffset + row / surface.height * place.slicePitch +
               row % surface.height * surface.pitch;
    };
    const CResourceLock lock(surface, lockFlags);
    if (!lock || rows == 0 || rowSize > surface.pitch || rows * rowSize > packedSize ||
        locate(rows - 1) + rowSize > lock.GetBytes().size())
        return E_FAIL;
    for (uint64_t row = 0; row < rows; ++row)
        copy(lock.GetBytes().subspan(locate(row), rowSize), row * rowSize);
    return S_OK;
}

} // namespace

MediaOsResource MediaOsResource::FromHandle(
    CMediaDevice& device, HANDLE handle, uint32_t subresource) {
    D3d::D3DRESOURCE* resource = D3d::D3DRESOURCE::FromHandle(handle);
    if (!resource || !resource->GetSubresource(subresource))
        return {};
    resource->NoteKnownToMedia();
    return {.device = &device, .resource = resource, .subresource = subresource};
}

D3d::D3DSUBRESOURCE* MediaOsResource::GetSubresource() const {
    return resource ? resource->GetSubresource(subresource) : nullptr;
}

const SarqResInfo* MediaOsResource::GetInfo() const {
    return resource ? GetSubresource()->GetAllocation().info : nullptr;
}

D3DKMT_HANDLE MediaOsResource::GetAllocationHandle() const {
    return resource ? GetSubresource()->GetAllocationHandle() : allocation;
}

uint32_t MediaOsResource::GetWriteCount() const {
    if (!resource)
        return 0;
    // What draws have written only counts once their marks are flushed.
    if (D3d::LH_D3DCONTEXT* context = resource->GetDevice().GetContext())
        context->GetGpuUsage().FlushMarks();
    return GetSubresource()->GetAllocation().writeCount;
}

uint32_t MediaOsResource::GetSize() const {
    if (!resource)
        return allocationSize;
    if (const SarqResInfo* info = GetInfo())
        return SarqResGetSize(info);
    const D3d::D3DSUBRESOURCE& part = *GetSubresource();
    return (part.GetRows().pitch ? part.GetRows().pitch : part.GetWidth()) * part.GetHeight();
}

MediaOsSurface MediaOsSurface::FromHandle(
    CMediaDevice& device, HANDLE handle, uint32_t subresource, uint32_t frame) {
    MediaOsSurface surface{MediaOsResource::FromHandle(device, handle, subresource)};
    if (!surface.GetInfo())
        return {};
    Describe(surface, *surface.GetInfo(), frame);
    surface.width = surface.GetSubresource()->GetWidth();
    surface.height = surface.GetSubresource()->GetHeight();
    // Before generation 6 a surface state names only the allocation, and the kernel-mode driver
    // finds only chroma in it: a surface further on in its allocation can't be told.
    const bool isFirstPart = surface.yPlane.offset == 0 && !surface.yPlane.IsInsideTile();
    if (device.GetGeneration() < Dovr3D::kGeneration6 && !isFirstPart)
        return {};
    return surface;
}

MediaOsSurface::SDistance MediaOsSurface::GetDistance(const SPlaneOffset& plane) const {
    constexpr uint32_t kTileHeights[] = {1, 8, 32};
    const uint32_t tileHeight = kTileHeights[uint32_t(tiling)];
    const uint32_t tileRowBytes = pitch * tileHeight;
    if (tileRowBytes == 0)
        return {};
    const uint32_t offset = plane.offset - yPlane.offset;
    return {offset / tileRowBytes * tileHeight + plane.y - yPlane.y,
        offset % tileRowBytes / tileHeight + plane.x - yPlane.x};
}

void MediaOsSurface::SelectSlice(uint32_t slice, uint32_t frame) {
    if (const SarqResInfo* info = GetInfo())
        FindPlanes(*this, *info, slice, frame);
}

COwnedSurface::COwnedSurface(COwnedSurface&& other) noexcept
    : MediaOsSurface(std::exchange<MediaOsSurface>(other, {})) {}

COwnedSurface& COwnedSurface::operator=(COwnedSurface other) noexcept {
    std::swap<MediaOsSurface>(*this, other);
    return *this;
}

void COwnedSurface::Destroy() {
    const MediaOsSurface old = std::exchange<MediaOsSurface>(*this, {});
    if (old.resource)
        D3d::DestroyResourceNow(old.resource);
    else if (old.allocation)
        old.device->GetDevice().DestroyAllocation(old.allocation);
}

HRESULT COwnedSurface::CreateBuffer(CMediaDevice& owner, uint32_t size) {
    return CreateOver(owner, Buffer, size, 1, nullptr);
}

HRESULT COwnedSurface::CreateCodecBuffer(
    CMediaDevice& owner, uint32_t size, uint32_t placement, uint32_t alignment) {
    Destroy();
    SarqResCreateParams description = DescribeBuffer(size);
    description.flags = {SarqPlacement::kLinear | placement, SarqUsage::kDecodeBuffer, alignment};
    const CLayout layout(SarqResCreate(&description));
    allocation = layout ? owner.GetDevice().CreateAllocation(*layout) : 0;
    if (!allocation)
        return E_FAIL;
    device = &owner;
    format = Buffer;
    allocationSize = width = pitch = size;
    height = 1;
    return S_OK;
}

HRESULT COwnedSurface::CreateOver(CMediaDevice& owner, EMediaFormat newFormat, uint32_t newWidth,
    uint32_t newHeight, void* memory) {
    Destroy();
    CLayout layout;
    if (uint32_t linearPitch, size; IsBufferFormat(newFormat)) {
        SarqResCreateParams description = DescribeBuffer(newWidth);
        if (memory) {
            description.flags.placement = kSystemPlacement;
            description.systemMemory = memory;
            description.systemMemorySize = newWidth;
        }
        layout.reset(SarqResCreate(&description));
    } else if (memory &&
               GetSurfacePitchAndSize(newFormat, newWidth, newHeight, linearPitch, size) >= 0) {
        layout = LayOutLinear(newFormat, newWidth, newHeight, memory, size);
    }
    allocation = layout ? owner.GetDevice().CreateAllocation(*layout, memory) : 0;
    if (!allocation)
        return E_FAIL;
    device = &owner;
    if (IsBufferFormat(newFormat)) {
        allocationSize = width = pitch = newWidth;
        height = 1;
    } else {
        allocationSize = SarqResGetSize(layout.get());
        Describe(*this, *layout, 0);
    }
    format = newFormat;
    return S_OK;
}

HRESULT COwnedSurface::CreateResource(
    CMediaDevice& owner, EMediaFormat newFormat, const D3DDDI_SURFACEINFO& size, uint32_t flags) {
    D3DDDIARG_CREATERESOURCE arguments{};
    arguments.Format = MediaOs_ConvertFormatToFourcc(newFormat);
    arguments.Pool = D3DDDIPOOL_LOCALVIDMEM;
    arguments.pSurfList = &size;
    arguments.SurfCount = arguments.MipLevels = 1;
    arguments.Flags.Value = flags;
    arguments.Rotation = D3DDDI_ROTATION_IDENTITY;
    D3d::D3DRESOURCE* created;
    if (D3d::CreateResourceInternal(owner.GetDevice(), arguments, 0, created) < 0)
        return E_FAIL;
    static_cast<MediaOsSurface&>(*this) = MediaOsSurface::FromHandle(owner, created, 0);
    format = newFormat;
    return S_OK;
}

HRESULT COwnedSurface::Create(CMediaDevice& owner, EMediaFormat newFormat, uint32_t newWidth,
    uint32_t newHeight, uint32_t flags) {
    if (IsBufferFormat(newFormat))
        return CreateOver(owner, newFormat, newWidth, 1, nullptr);
    Destroy();
    if (newFormat == IMC3 || newFormat == IMC4)
        flags |= D3DDDI_RESOURCEFLAGS::DecodeRenderTarget;
    return CreateResource(owner, newFormat, {newWidth, newHeight, 1, nullptr, 0, 0}, flags);
}

HRESULT COwnedSurface::Reallocate(CMediaDevice& owner, EMediaFormat newFormat, uint32_t newWidth,
    uint32_t newHeight, uint32_t flags, bool* isNew) {
    const bool fits = IsLive() && format == newFormat && width == newWidth &&
                      (height == newHeight || IsBufferFormat(format));
    const HRESULT result = fits ? S_OK : Create(owner, newFormat, newWidth, newHeight, flags);
    if (isNew)
        *isNew = !fits && result >= 0;
    return result;
}

HRESULT COwnedSurface::CreateVolume(CMediaDevice& owner, EMediaFormat newFormat, uint32_t newWidth,
    uint32_t newHeight, uint32_t newDepth) {
    Destroy();
    if ((newFormat != A8R8G8B8 && newFormat != X8R8G8B8) || newDepth < 2)
        return E_FAIL;
    return CreateResource(owner, newFormat, {newWidth, newHeight, newDepth, nullptr, 0, 0},
        D3DDDI_RESOURCEFLAGS::Texture | D3DDDI_RESOURCEFLAGS::Volume);
}

HRESULT GetSurfacePitchAndSize(
    EMediaFormat format, uint32_t width, uint32_t height, uint32_t& pitch, uint32_t& size) {
    const CLayout layout = LayOutLinear(format, width, height);
    if (!layout)
        return E_FAIL;
    pitch = SarqResGetPitch(layout.get());
    size = SarqResGetSize(layout.get());
    return S_OK;
}

CResourceLock::CResourceLock(const MediaOsResource& resource, uint32_t flags) {
    void* address = nullptr;
    if (resource.resource && resource.resource->IsInSystemMemory()) {
        address = resource.GetSubresource()->GetAddress();
    } else if (resource.IsLive()) {
        flags &= ~D3d::kLockThroughAperture;
        if (resource.resource && resource.GetSubresource()->GetAllocation().IsTiled())
            flags = (flags & ~D3d::kLockDoNotWait) | D3d::kLockThroughAperture;
        device_ = resource.device;
        address = device_->GetDevice().LockAllocation(resource.GetAllocationHandle(), flags);
        allocation_ = address ? resource.GetAllocationHandle() : 0;
    }
    if (address)
        bytes_ = {static_cast<uint8_t*>(address), resource.GetSize()};
}

CResourceLock::CResourceLock(CResourceLock&& other) noexcept
    : device_(other.device_), allocation_(std::exchange(other.allocation_, 0)),
      bytes_(std::exchange(other.bytes_, {})) {}

CResourceLock& CResourceLock::operator=(CResourceLock other) noexcept {
    std::swap(device_, other.device_);
    std::swap(allocation_, other.allocation_);
    std::swap(bytes_, other.bytes_);
    return *this;
}

CResourceLock::~CResourceLock() {
    if (allocation_)
        device_->GetDevice().UnlockAllocation(allocation_);
}

HRESULT MediaOs_FillResource(const MediaOsResource& resource, uint32_t size, uint8_t value) {
    if (size == 0)
        return S_OK;
    const CResourceLock lock(resource, D3d::kLockWriteOnly);
    if (size > lock.GetBytes().size())
        return E_FAIL;
    std::memset(lock.GetBytes().data(), value, size);
    return S_OK;
}

HRESULT MediaOs_TouchResource(const MediaOsResource& resource) {
    return CResourceLock(resource, 0) ? S_OK : E_FAIL;
}

HRESULT MediaOs_ReadResource(
    const MediaOsSurface& surface, uint32_t bitsPerPixel, std::span<uint8_t> destination) {
    return ForEachRow(surface, D3d::kLockReadOnly, bitsPerPixel, destination.size(),
        [&](std::span<uint8_t> row, size_t offset) {
            std::ranges::copy(row, destination.data() + offset);
        });
}

HRESULT MediaOs_WriteResource(
    const MediaOsSurface& surface, uint32_t bitsPerPixel, std::span<const uint8_t> source) {
    return ForEachRow(surface, D3d::kLockWriteOnly, bitsPerPixel, source.size(),
        [&](std::span<uint8_t> row, size_t offset) {
            std::ranges::copy(source.subspan(offset, row.size()), row.begin());
        });
}

} // namespace Media
