// A view that the clear processor makes for one operation. It is null when it could not be made.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/surface_views.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/view_queries.h"

namespace Dovr3D {

// Slices of one level of a surface. The faces of a cube count as slices.
struct SSlices {
    CResource& resource;
    uint32_t level = 0;
    uint32_t first = 0;
    uint32_t last = first;

    static SSlices AllOf(CResource& resource, uint32_t level);
    // Whether the resource is a surface that has these slices.
    bool Exist() const;
    SSlices Only(uint32_t slice) const { return {resource, level, slice, slice}; }
};

class CTemporaryView {
public:
    // A volume is always seen as a volume, whatever `type` says.
    CTemporaryView(CPublicStateProcessor& state, const SSlices& slices, ESurfaceFormat format,
        EResourceType type = EResourceType::Surface2D);
    // A depth buffer interleaves the samples of its pixels: this view sees each as a pixel of its
    // own.
    static CTemporaryView OfSamples(
        CPublicStateProcessor& state, const SSlices& slices, ESurfaceFormat format);
    // Sees all memory of a tiled resource as rows of bytes.
    static CTemporaryView OfBytes(CPublicStateProcessor& state, CSurfaceResource& resource);
    // Sees what a fast clear or its resolve draws into: the surface, or the control data of its
    // samples, measured in blocks.
    static CTemporaryView OfBlocks(CPublicStateProcessor& state, CSurface2DResource& surface,
        ESurfaceFormat format, SExtent blocks);
    // Sees a range of a buffer view's bytes.
    static CTemporaryView OfRange(
        CPublicStateProcessor& state, const CSurfaceState& buffer, uint32_t start, uint32_t size);

    ~CTemporaryView() { state_.DestroySurfaceState(handle_); }
    CTemporaryView(const CTemporaryView&) = delete;
    CTemporaryView& operator=(const CTemporaryView&) = delete;

    explicit operator bool() const { return handle_; }
    CSurfaceState* Get() const { return handle_; }
    CSurfaceState& operator*() const { return *handle_; }

private:
    // Takes over the reference to the view, which may be null.
    CTemporaryView(CPublicStateProcessor& state, CSurfaceState* view);

    CPublicStateProcessor& state_;
    CSurfaceState* handle_;
};

} // namespace Dovr3D
