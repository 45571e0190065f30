#include "d3d9/resources/subresource.h"

#include "containers/linear_allocator.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "surface_layout/offset_query.h"

namespace D3d {

using Dovr3D::CSurfaceState;
using Dovr3D::EResourceType;

namespace {

constexpr uint32_t kFirstVertexStride = 4;

SarqOffsetRequest Locate(
    const D3DSUBRESOURCE& subresource, uint32_t flags, uint32_t slice, uint32_t plane) {
    SarqOffsetRequest request = {};
    request.flags = flags;
    request.mipLevel = subresource.GetMipLevel();
    request.slice = slice;
    request.face = subresource.GetCubeFace();
    // The memory manager counts the whole surface as plane 0, and the surface's planes from 1.
    request.plane = plane + 1;
    SarqResGetOffset(subresource.GetAllocation().info, &request);
    return request;
}

Dovr3D::CPublicStateProcessor& GetProcessor(const D3DRESOURCE& resource) {
    return resource.GetDevice().GetContext()->GetStateProcessor();
}

CView CreateBufferView(const D3DSUBRESOURCE& buffer, uint32_t stride, ESurfaceFormat indexFormat) {
    Dovr3D::CResource* viewed = buffer.GetDovr3DResource();
    Dovr3D::CVertexBufferState* vertices = nullptr;
    Dovr3D::CIndexBufferState* indices = nullptr;
    if (viewed->type == EResourceType::VertexBuffer)
        Dovr3D::CVertexBufferState::Create(stride, 0, viewed->size, viewed, vertices);
    else
        Dovr3D::CIndexBufferState::Create(indexFormat, 0, viewed->size, viewed, indices);
    return {GetProcessor(buffer.GetResource()),
        vertices ? static_cast<CSurfaceState*>(vertices) : indices};
}

uint32_t ReplaceView(CView& view, CView replacement) {
    if (!replacement)
        return Dovr3D::kOutOfMemory;
    view = std::move(replacement);
    return Dovr3D::kSuccess;
}

} // namespace

void D3DSUBRESOURCE::Initialize(
    D3DRESOURCE& resource, D3DALLOCATION& allocation, const SPlace& place) {
    resource_ = &resource;
    allocation_ = &allocation;
    place_ = place;
}

RECT D3DSUBRESOURCE::GetBlockRectangle() const {
    const SFormat& format = GetFormat();
    return {0, 0, LONG(Ktl::Align(place_.width, format.GetUnitWidth())),
        LONG(Ktl::Align(place_.height, format.GetUnitHeight()))};
}

bool D3DSUBRESOURCE::Contains(const RECT& rectangle) const {
    return Contains(D3DDDIBOX{UINT(rectangle.left), UINT(rectangle.top), UINT(rectangle.right),
        UINT(rectangle.bottom), 0, 1});
}

bool D3DSUBRESOURCE::Contains(const D3DDDIBOX& box) const {
    const RECT whole = GetBlockRectangle();
    return box.Left <= box.Right && box.Right <= UINT(whole.right) && box.Top <= box.Bottom &&
           box.Bottom <= UINT(whole.bottom) && box.Front <= box.Back && box.Back <= place_.depth;
}

D3DSUBRESOURCE* D3DSUBRESOURCE::GetMappedCompanion() const {
    const D3DRESOURCE* companion = resource_->GetStandIns().companionCopy;
    if (!companion || resource_->IsInSystemMemory())
        return nullptr;
    D3DSUBRESOURCE* twin = companion->GetSubresource(resource_->GetIndexOf(*this));
    return twin->IsMapped() ? twin : nullptr;
}

bool D3DSUBRESOURCE::IsMapped() const {
    return allocation_->mappedAddress || GetMappedCompanion();
}

SRows D3DSUBRESOURCE::GetRows(uint32_t slice, uint32_t plane) const {
    if (resource_->IsInSystemMemory())
        return GetSystemRows(slice, plane);
    if (const D3DSUBRESOURCE* companion = GetMappedCompanion())
        return companion->GetRows(slice, plane);
    const SarqOffsetRequest place = Locate(*this, SarqOffsetFlags::kLock, slice, plane);
    uint8_t* base = allocation_->mappedAddress;
    return {base ? base + place.lockOffset : nullptr, place.lockPitch};
}

// In system memory, the chroma begins right below the luma, and its second plane lies behind or
// beside the first.
SRows D3DSUBRESOURCE::GetSystemRows(uint32_t slice, uint32_t plane) const {
    const uint32_t pitch = place_.systemPitch;
    if (!place_.systemMemory)
        return {nullptr, pitch};
    uint8_t* address = place_.systemMemory + uint64_t{slice} * place_.systemSlicePitch;
    if (plane == kLumaPlane)
        return {address, pitch};

    const D3DDDIFORMAT format = GetFormat().format;
    const SChromaSubsampling subsampling = GetChromaSubsampling(format);
    const uint32_t chromaPitch = pitch / subsampling.pitch;
    address += uint64_t{pitch} * place_.height;
    const bool isRedFirst =
        IsAnyOf(format, {FourCc("YV12"), FourCc("YVU9"), FourCc("IMC1"), FourCc("IMC2")});
    if (isRedFirst == (plane == kRedChromaPlane))
        return {address, chromaPitch};
    if (IsAnyOf(format, {FourCc("IMC2"), FourCc("IMC4")}))
        return {address + pitch / 2, chromaPitch};
    const uint64_t chromaRows = (place_.height + subsampling.vertical - 1) / subsampling.vertical;
    return {address + chromaPitch * chromaRows, chromaPitch};
}

SGpuOrigin D3DSUBRESOURCE::GetGpuOrigin(uint32_t slice, uint32_t plane) const {
    const SarqOffsetRequest place = Locate(*this, SarqOffsetFlags::kRender, slice, plane);
    return {place.renderOffset, place.xOffset, place.yOffset};
}

CSurfaceState* D3DSUBRESOURCE::GetSamplingView() {
    CView& view = views_[kLumaPlane];
    if (!view) [[unlikely]]
        view = CreateViewAs(GetFormat().surfaceFormat);
    return view.Get();
}

CSurfaceState* D3DSUBRESOURCE::GetGammaView() {
    if (gammaView_)
        return gammaView_.Get();
    const ESurfaceFormat twin = GetGammaSurfaceFormat(GetFormat().surfaceFormat);
    if (twin == GetFormat().surfaceFormat)
        return GetSamplingView();
    gammaView_ = CreateViewAs(twin);
    return gammaView_.Get();
}

CSurfaceState* D3DSUBRESOURCE::GetPlaneView(uint32_t plane) {
    if (plane == kLumaPlane)
        return GetSamplingView();
    if (plane >= GetFormat().GetPlaneCount() || !allocation_->hardware)
        return nullptr;
    if (!views_[plane])
        views_[plane] = CreateChromaView(plane);
    return views_[plane].Get();
}

CView D3DSUBRESOURCE::CreateViewAs(ESurfaceFormat format) const {
    if (!allocation_->hardware)
        return {};
    if (resource_->IsBuffer()) {
        const bool isWide = GetFormat().format == D3DDDIFMT_INDEX32;
        return CreateBufferView(
            *this, kFirstVertexStride, isWide ? ESurfaceFormat::R32Uint : ESurfaceFormat::R16Uint);
    }
    auto& surface = static_cast<Dovr3D::CSurface2DResource&>(*allocation_->hardware);
    return {GetProcessor(*resource_), surface.type,
        {.format = format,
            .width = surface.width,
            .height = surface.height,
            .firstMip = place_.mipLevel,
            .lastMip = resource_->GetMipCount() - 1,
            .lastSlice = surface.arraySize - 1,
            .face = place_.face},
        surface};
}

CView D3DSUBRESOURCE::CreateChromaView(uint32_t plane) const {
    const bool hasPairs = GetFormat().layout == EFormatLayout::TwoPlanes;
    const SChromaSubsampling subsampling = GetChromaSubsampling(GetFormat().format);
    const SGpuOrigin origin = GetGpuOrigin(0, plane);
    return {GetProcessor(*resource_), EResourceType::Surface2D,
        {.format = hasPairs                    ? ESurfaceFormat::ChromaPairPlane
                   : plane == kBlueChromaPlane ? ESurfaceFormat::FirstChromaPlane
                                               : ESurfaceFormat::SecondChromaPlane,
            .offset = origin.byteOffset,
            .width = (place_.width + subsampling.horizontal - 1) / subsampling.horizontal,
            .height = (place_.height + subsampling.vertical - 1) / subsampling.vertical,
            .xOffset = origin.xBytes / (hasPairs ? 2 : 1),
            .yOffset = origin.y},
        allocation_->GetPlaneResource(plane)};
}

uint32_t D3DSUBRESOURCE::SetVertexBufferViewStride(uint32_t stride) {
    if (resource_->GetKind() != EResourceKind::VertexBuffer || !allocation_->hardware)
        return Dovr3D::kInvalidRequest;
    return ReplaceView(views_[0], CreateBufferView(*this, stride, ESurfaceFormat::Unknown));
}

uint32_t D3DSUBRESOURCE::SetIndexBufferViewFormat(ESurfaceFormat format) {
    if (resource_->GetKind() != EResourceKind::IndexBuffer || !allocation_->hardware)
        return Dovr3D::kInvalidRequest;
    if (views_[0] && views_[0].Get()->format == format)
        return Dovr3D::kSuccess;
    return ReplaceView(views_[0], CreateBufferView(*this, 0, format));
}

void D3DSUBRESOURCE::ReleaseViews() {
    gammaView_ = {};
    for (CView& view : views_)
        view = {};
}

void D3DSUBRESOURCE::MarkUsed(EGpuUse use) const {
    allocation_->MarkUsed(use, resource_->GetDevice().GetSubmissionCount());
}

bool D3DSUBRESOURCE::IsBusy(EGpuUse use) const {
    return allocation_->IsBusy(use, resource_->GetDevice().GetSubmissionCount());
}

} // namespace D3d
