// The fields of a surface state that mean the same on every generation. `Fields` says where the
// generation has them.
#pragma once

#include <algorithm>
#include <cstdint>

#include "commands/indirect_state.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"
#include "dovr3d/runtime/state/processor/view_queries.h"

namespace Dovr3D {

template <typename Fields>
void EncodeTiling(ETileMode tiling, bool linearHasNoWalk, V6HDL::SurfaceState& state) {
    state.Set(Fields::kTiled, tiling != ETileMode::Linear);
    state.Set(Fields::kTiledY,
        tiling == ETileMode::Y || (tiling == ETileMode::Linear && !linearHasNoWalk));
}

// Tells the kernel-mode driver, or the hardware, where in its allocation the surface begins.
inline void LocateSurface(const CSurfaceState& view, uint32_t offset, bool isTarget,
    bool usesRelocations, V6HDL::EncodedSurface& surface) {
    surface.header.Set(V6HDL::StagedSurface::kOffsetInAllocation, offset);
    surface.header.Set(V6HDL::StagedSurface::kWritten, isTarget);
    surface.header.Set(V6HDL::StagedSurface::kPlane, GetPlane(view.format));
    if (!usesRelocations) {
        surface.state.Set(V6HDL::SurfaceState::kAddress,
            static_cast<uint32_t>(view.resource->gpuAddress + offset));
    }
}

// Encodes the view of any surface that is no buffer.
template <typename Fields>
class CTextureEncoder {
    using SurfaceState = V6HDL::SurfaceState;

public:
    CTextureEncoder(const CSurfaceState& view, bool isTarget, EDrawMode mode, SurfaceState& state)
        : view_(view), resource_(static_cast<const CSurfaceResource&>(*view.resource)),
          isTarget_(isTarget), mode_(mode), state_(state) {}

    // Answers where the surface begins.
    uint32_t Encode(uint32_t largestArray) {
        const auto& view = static_cast<const CSurface1DState&>(view_);
        state_.Set(SurfaceState::kType, GetSurfaceType(view.type));
        state_.Set(Fields::kPitchLess1, resource_.pitch - 1);
        if (view.type == EResourceType::Cube && isTarget_)
            return EncodeCubeFace(static_cast<const CSurfaceCubeState&>(view));

        const SViewDescription description = view.Describe();
        SetExtent({view.width, description.height});
        state_.Set(Fields::kLevels, isTarget_ ? view.firstMip : view.lastMip - view.firstMip);
        state_.Set(Fields::kFirstLevel, isTarget_ ? 0 : view.firstMip);
        if (view.type == EResourceType::Cube) {
            EncodeCube(description);
            return view.offset;
        }
        const bool isVolume = view.type == EResourceType::Surface3D;
        const uint32_t lastSlice = isVolume ? view.lastSlice : largestArray - 1;
        const uint32_t slices = std::min(view.lastSlice - view.firstSlice, lastSlice);
        // The levels of a volume lie where its whole depth puts them.
        const uint32_t depth = static_cast<const CSurface1DResource&>(resource_).arraySize;
        state_.Set(SurfaceState::kLastSlice, isVolume ? depth - 1 : slices);
        state_.Set(Fields::kFirstSlice, std::min(view.firstSlice, lastSlice));
        state_.Set(Fields::kSliceExtent, isTarget_ ? slices : 0);
        if (view.type == EResourceType::Surface2D)
            EncodePlane(description);
        return view.offset;
    }

private:
    void SetExtent(SExtent extent) {
        state_.Set(Fields::kLastColumn, std::max(extent.width / GetPixelsPerTexel(mode_), 1u) - 1);
        state_.Set(Fields::kLastRow, extent.height - 1);
    }

    void SetOrigin(uint32_t x, uint32_t y) {
        if (resource_.tileMode == ETileMode::Linear)
            return;
        state_.Set(SurfaceState::kXOffsetIn4, x / 4);
        state_.Set(SurfaceState::kYOffsetIn2, y / 2);
    }

    void EncodePlane(const SViewDescription& view) {
        state_.Set(SurfaceState::kLineStride, view.lineStride);
        state_.Set(SurfaceState::kLineStrideOffset, view.lineStrideOffset);
        SetOrigin(view.xOffset, view.yOffset);
        if (!resource_.HasRows())
            return;
        const auto& surface = static_cast<const CSurface2DResource&>(resource_);
        state_.Set(SurfaceState::kMipsToTheRight, surface.mipsLieRight);
        state_.Set(Fields::kSampleCountCode, surface.sampleCount == 8  ? 3
                                             : surface.sampleCount > 1 ? 2
                                                                       : 0);
        uint32_t pattern = 0;
        if (surface.sampleCount == 2)
            pattern = surface.multisampleLayout ? 4 : 3;
        else if (surface.sampleCount > 2 && !surface.multisampleLayout)
            pattern = 1;
        state_.Set(SurfaceState::kSamplePattern, pattern);
    }

    void EncodeCube(const SViewDescription& view) {
        state_.Set(SurfaceState::kCubeFaces, SurfaceState::kEveryCubeFace);
        if constexpr (requires { Fields::kAllCubeFaces; })
            state_.Set(Fields::kAllCubeFaces, true);
        state_.Set(
            SurfaceState::kLastSlice, std::max((view.lastSlice - view.firstSlice + 1) / 6, 1u) - 1);
    }

    // A cube that is drawn into is seen as one level of one face, as if that were a surface of its
    // own.
    uint32_t EncodeCubeFace(const CSurfaceCubeState& view) {
        const SFaceOrigin origin =
            LocateCubeFace(resource_, view.face, view.firstMip, view.bitsPerElement);
        SetExtent(GetLevelExtent(view));
        SetOrigin(origin.x, origin.y);
        return view.offset + origin.offset;
    }

    const CSurfaceState& view_;
    const CSurfaceResource& resource_;
    const bool isTarget_;
    const EDrawMode mode_;
    SurfaceState& state_;
};

} // namespace Dovr3D
