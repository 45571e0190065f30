// Views in the surface states of generation 6.
#include <bit>

#include "commands/vorn6_indirect_state.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "dovr3d/runtime/state/processor/surface_format_table.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using Fields = V6HDL::Vorn6::SurfaceFields;
using V6HDL::SurfaceState;

class CSurfaceEncoder {
public:
    CSurfaceEncoder(const CSurfaceState& view, bool isTarget, EDrawMode mode, SurfaceState& state)
        : view_(view), resource_(static_cast<const CSurfaceResource&>(*view.resource)),
          isTarget_(isTarget), mode_(mode), state_(state) {}

    void EncodeBuffer() {
        constexpr uint32_t kUntypedFormat = 511, kRowBytes = 16;
        const auto& view = static_cast<const CBufferState&>(view_);
        uint32_t elementBytes = view.bitsPerElement / 8;
        uint32_t last = std::max(GetElementCount(view), 1u) - 1;
        const bool isRaw = mode_ == EDrawMode::Raw;
        if (view.type == EResourceType::VertexBuffer) {
            elementBytes = static_cast<const CVertexBufferState&>(view).stride;
        } else if (view.type == EResourceType::RawBuffer && !isRaw) {
            state_.Set(SurfaceState::kFormat, GetHardwareFormat(ESurfaceFormat::R32Float));
            elementBytes = 1;
            last = (std::max(view.extent, 1u) - 1) / sizeof(uint32_t);
        } else if (view.type == EResourceType::StructuredBuffer) {
            const uint32_t stride = static_cast<const CStructuredBufferResource&>(resource_).stride;
            if (!isRaw) {
                state_.Set(SurfaceState::kFormat, kUntypedFormat);
                elementBytes = stride;
            }
            last = static_cast<uint32_t>(uint64_t{last} * stride / kRowBytes);
        }
        state_.Set(SurfaceState::kType, V6HDL::ESurfaceType::Buffer);
        state_.Set(Fields::kPitchLess1, std::max(elementBytes, 1u) - 1);
        V6HDL::Vorn6::SetLastElement(state_, last);
    }

    // Answers where the surface begins.
    uint32_t EncodeTexture(uint32_t largestArray) {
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
        state_.Set(Fields::kSampleCountCode, surface.sampleCount > 1 ? 2 : 0);
        uint32_t pattern = 0;
        if (surface.sampleCount == 2)
            pattern = surface.multisampleLayout ? 4 : 3;
        else if (surface.sampleCount > 2 && !surface.multisampleLayout)
            pattern = 1;
        state_.Set(SurfaceState::kSamplePattern, pattern);
    }

    void EncodeCube(const SViewDescription& view) {
        const uint32_t mask = view.faceMask & kAllCubeFaces;
        state_.Set(SurfaceState::kCubeFaces, GetCubeFaceEnables(mask));
        state_.Set(Fields::kAllCubeFaces, mask == kAllCubeFaces);
        state_.Set(
            SurfaceState::kLastSlice, std::max((view.lastSlice - view.firstSlice + 1) / 6, 1u) - 1);
    }

    // A target is one level of one face, as if it were a surface of its own.
    uint32_t EncodeCubeFace(const CSurfaceCubeState& view) {
        const SFaceOrigin origin = LocateCubeFace(
            resource_, GetFirstCubeFace(view.faceMask), view.firstMip, view.bitsPerElement);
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

bool AlignsToFourRows(const CSurfaceState& view, const CAdapterFlags& adapter) {
    if (view.resource->usageFlags & ResourceUsage::kDepthBuffer || GetMultisampledSurface(&view))
        return true;
    const SViewDescription description = static_cast<const CSurface1DState&>(view).Describe();
    const bool hasOddSize =
        !std::has_single_bit(description.width) || !std::has_single_bit(description.height);
    const bool sharesChroma =
        view.format >= ESurfaceFormat::Yuy2 && view.format <= ESurfaceFormat::Uyvy;
    return !(adapter.IsSet(EAdapterFlag::NoTallAlignment) || view.bitsPerElement == 96 ||
        sharesChroma || (hasOddSize && adapter.IsSet(EAdapterFlag::TallAlignmentForPowersOfTwo)));
}

} // namespace

V6HDL::EncodedSurface CVorn6_0StateProcessor::BuildSurfaceState(
    const CSurfaceState* view, bool isTarget, EDrawMode mode) const {
    V6HDL::EncodedSurface surface{.header = {}, .state = V6HDL::Vorn6::kNullSurface};
    SurfaceState& state = surface.state;
    if (adapter_.IsSet(EAdapterFlag::UnusedSampleCodeMeansNone))
        state.Set(SurfaceState::kSamplePattern, 2);
    if (!view || !view->resource)
        return surface;

    const ETileMode tiling = view->resource->tileMode;
    state.Set(Fields::kTiled, tiling != ETileMode::Linear);
    state.Set(Fields::kTiledY,
        tiling == ETileMode::Y ||
            (tiling == ETileMode::Linear &&
                !adapter_.IsSet(EAdapterFlag::NoTileWalkOfLinearSurfaces)));
    state.Set(SurfaceState::kFormat, GetSurfaceFormat(view->format, isTarget, mode));

    CSurfaceEncoder encoder(*view, isTarget, mode, state);
    uint32_t offset = view->offset;
    if (view->IsBuffer()) {
        encoder.EncodeBuffer();
    } else {
        offset = encoder.EncodeTexture(limits_.largestArray);
        state.Set(Fields::kAlignToFourRows, AlignsToFourRows(*view, adapter_));
    }

    surface.header.Set(surface.header.kOffsetInAllocation, offset);
    surface.header.Set(surface.header.kWritten, isTarget);
    surface.header.Set(surface.header.kPlane, GetPlane(view->format));
    if (!context_.UsesRelocations())
        state.Set(SurfaceState::kAddress, static_cast<uint32_t>(view->resource->gpuAddress + offset));
    return surface;
}

} // namespace Dovr3D
