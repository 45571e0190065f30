// What the state processors ask of views that may be null or of any kind.
#pragma once

#include <algorithm>
#include <cstdint>

#include "commands/indirect_state.h"
#include "dovr3d/runtime/resources/buffer_views.h"

namespace Dovr3D {

inline const CSurface2DResource* GetMultisampledSurface(const CSurfaceState* view) {
    if (!view || view->type != EResourceType::Surface2D || !view->resource ||
        !view->resource->HasRows())
        return nullptr;
    const auto* surface = static_cast<const CSurface2DResource*>(view->resource);
    return surface->sampleCount > 1 ? surface : nullptr;
}

inline CBufferResource* GetViewedBuffer(const CSurfaceState* view) {
    return view && view->resource && view->resource->type >= EResourceType::ConstantBuffer
               ? static_cast<CBufferResource*>(view->resource)
               : nullptr;
}

// 0 for a format whose elements have no size.
inline uint32_t GetElementCount(const CBufferState& view) {
    if (view.type == EResourceType::ConstantBuffer ||
        view.type == EResourceType::StructuredBuffer || view.type == EResourceType::VertexBuffer)
        return view.extent;
    return view.bitsPerElement >= 8 ? view.extent / (view.bitsPerElement / 8) : 0;
}

struct SExtent {
    uint32_t width = 1;
    uint32_t height = 1;

    bool operator==(const SExtent&) const = default;
};

constexpr SExtent GetLevelExtent(SExtent base, uint32_t level) {
    const uint32_t shift = std::min(level, 31u);
    return {std::max(base.width >> shift, 1u), std::max(base.height >> shift, 1u)};
}

inline SExtent GetBaseExtent(const CResource& resource) {
    return {static_cast<const CSurfaceResource&>(resource).width,
        resource.HasRows() ? static_cast<const CSurface2DResource&>(resource).height : 1};
}

inline uint32_t GetSamplesOf(const CResource& resource) {
    return resource.HasRows() ? static_cast<const CSurface2DResource&>(resource).sampleCount : 1;
}

// The size of a depth buffer's level in samples. Depth buffers interleave the samples of their
// pixels: each block of 2 x 2 pixels takes 4 x 4 or 8 x 4 places. Two samples are stored as four.
inline SExtent GetSampleExtent(const CResource& resource, uint32_t level) {
    const SExtent pixels = GetLevelExtent(GetBaseExtent(resource), level);
    const uint32_t samples = GetSamplesOf(resource);
    if (samples == 1)
        return pixels;
    return {(pixels.width + 1) / 2 * (samples == 8 ? 8 : 4), (pixels.height + 1) / 2 * 4};
}

// The size of the first level that the view sees. A buffer is one row.
inline SExtent GetLevelExtent(const CSurfaceState& view) {
    if (view.IsBuffer())
        return {std::max(GetElementCount(static_cast<const CBufferState&>(view)), 1u), 1};
    const auto& levels = static_cast<const CSurface1DState&>(view);
    const uint32_t height = view.HasRows() ? static_cast<const CSurface2DState&>(view).height : 1;
    return GetLevelExtent({levels.width, height}, levels.firstMip);
}

constexpr V6HDL::ESurfaceType GetSurfaceType(EResourceType type) {
    using enum V6HDL::ESurfaceType;
    switch (type) {
    case EResourceType::Surface1D:
        return Line;
    case EResourceType::Surface2D:
        return Plane;
    case EResourceType::Surface3D:
        return Volume;
    case EResourceType::Cube:
        return Cube;
    case EResourceType::StructuredBuffer:
        return StructuredBuffer;
    default:
        return Buffer;
    }
}

// Where one face of one level of a cube begins: a whole tile, and texels and rows within it.
struct SFaceOrigin {
    uint32_t offset = 0;
    uint32_t x = 0;
    uint32_t y = 0;
};
SFaceOrigin LocateCubeFace(
    const CResource& cube, uint32_t face, uint32_t level, uint32_t bitsPerElement);

} // namespace Dovr3D
