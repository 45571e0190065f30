#include "dovr3d/runtime/resources/surface_views.h"

namespace Dovr3D {

namespace {

template <class View>
uint32_t CreateAs(const SViewDescription& description, CResource* viewed, CSurface1DState*& out) {
    View* view;
    const uint32_t result = View::Create(description, viewed, view);
    out = view;
    return result;
}

} // namespace

CSurfaceState::CSurfaceState(EResourceType viewType, ESurfaceFormat viewFormat, uint32_t viewOffset,
    uint32_t flags, CResource* viewed)
    : type(viewType), format(viewFormat), bitsPerElement(GetBitsPerElement(viewFormat)),
      viewFlags(flags), offset(viewOffset) {
    SetReference(resource, viewed);
}

CSurfaceState::CSurfaceState(const CSurfaceState& source)
    : CSurfaceState(source.type, source.format, source.offset, source.viewFlags, nullptr) {}

CSurfaceState::~CSurfaceState() {
    if (parent != this)
        SafeRelease(parent);
    SafeRelease(resource);
    for (void* encoding : encodedState)
        FreeMemory(encoding);
}

void CSurfaceState::DeriveFrom(CSurfaceState& source, CResource* viewed) {
    source.IncRefCount();
    parent = &source;
    SetReference(resource, viewed);
    changed = false;
}

CSurface1DState::CSurface1DState(
    const SViewDescription& description, CResource* viewed, EResourceType viewType)
    : CSurfaceState(
          viewType, description.format, description.offset, description.viewFlags, viewed),
      width(description.width), firstMip(description.firstMip), lastMip(description.lastMip),
      firstSlice(description.firstSlice), lastSlice(description.lastSlice) {}

SViewDescription CSurface1DState::Describe() const {
    return {.format = format,
        .offset = offset,
        .width = width,
        .firstMip = firstMip,
        .lastMip = lastMip,
        .firstSlice = firstSlice,
        .lastSlice = lastSlice,
        .viewFlags = viewFlags};
}

CSurface2DState::CSurface2DState(
    const SViewDescription& description, CResource* viewed, EResourceType viewType)
    : CSurface1DState(description, viewed, viewType), height(description.height),
      lineStride(description.lineStride), lineStrideOffset(description.lineStrideOffset),
      xOffset(description.xOffset), yOffset(description.yOffset) {}

SViewDescription CSurface2DState::Describe() const {
    SViewDescription description = CSurface1DState::Describe();
    description.height = height;
    description.lineStride = lineStride;
    description.lineStrideOffset = lineStrideOffset;
    description.xOffset = xOffset;
    description.yOffset = yOffset;
    return description;
}

SViewDescription CSurfaceCubeState::Describe() const {
    SViewDescription description = CSurface2DState::Describe();
    description.face = face;
    return description;
}

uint32_t CreateSurfaceView(EResourceType type, const SViewDescription& description,
    CResource* viewed, CSurface1DState*& out) {
    switch (type) {
    case EResourceType::Surface1D:
        return CreateAs<CSurface1DState>(description, viewed, out);
    case EResourceType::Surface2D:
        return CreateAs<CSurface2DState>(description, viewed, out);
    case EResourceType::Surface3D:
        return CreateAs<CSurface3DState>(description, viewed, out);
    case EResourceType::Cube:
        return CreateAs<CSurfaceCubeState>(description, viewed, out);
    default:
        out = nullptr;
        return kInvalidRequest;
    }
}

} // namespace Dovr3D
