// Views in the surface states of generation 6.
#include <bit>

#include "commands/hardware_formats.h"
#include "commands/vorn6_indirect_state.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "dovr3d/runtime/state/processor/surface_encoding.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using Fields = V6HDL::Vorn6::SurfaceFields;
using V6HDL::SurfaceState;

void EncodeBuffer(const CBufferState& view, EDrawMode mode, SurfaceState& state) {
    constexpr uint32_t kRowBytes = 16;
    uint32_t elementBytes = view.bitsPerElement / 8;
    uint32_t last = std::max(GetElementCount(view), 1u) - 1;
    const bool isRaw = mode == EDrawMode::Raw;
    if (view.type == EResourceType::VertexBuffer) {
        elementBytes = static_cast<const CVertexBufferState&>(view).stride;
    } else if (view.type == EResourceType::RawBuffer && !isRaw) {
        state.Set(SurfaceState::kFormat, GetHardwareFormat(ESurfaceFormat::R32Float));
        elementBytes = 1;
        last = (std::max(view.extent, 1u) - 1) / sizeof(uint32_t);
    } else if (view.type == EResourceType::StructuredBuffer) {
        const uint32_t stride =
            static_cast<const CStructuredBufferResource&>(*view.resource).stride;
        if (!isRaw) {
            state.Set(SurfaceState::kFormat, V6HDL::HardwareFormat::kRaw);
            elementBytes = stride;
        }
        last = static_cast<uint32_t>(uint64_t{last} * stride / kRowBytes);
    }
    state.Set(SurfaceState::kType, V6HDL::ESurfaceType::Buffer);
    state.Set(Fields::kPitchLess1, std::max(elementBytes, 1u) - 1);
    V6HDL::Vorn6::SetLastElement(state, last);
}

bool AlignsToFourRows(const CSurfaceState& view, const CAdapterFlags& adapter) {
    if (view.resource->usageFlags & ResourceUsage::kDepthBuffer || GetMultisampledSurface(&view))
        return true;
    const SViewDescription description = static_cast<const CSurface1DState&>(view).Describe();
    const bool hasOddSize =
        !std::has_single_bit(description.width) || !std::has_single_bit(description.height);
    const bool sharesChroma =
        view.format >= ESurfaceFormat::Yuy2 && view.format <= ESurfaceFormat::Uyvy;
    return !(adapter.IsSet(EAdapterFlag::NoTallAlignment) || view.bitsPerElement == 96 ||
             sharesChroma ||
             (hasOddSize && adapter.IsSet(EAdapterFlag::TallAlignmentForPowersOfTwo)));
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

    EncodeTiling<Fields>(
        view->resource->tileMode, adapter_.IsSet(EAdapterFlag::NoTileWalkOfLinearSurfaces), state);
    state.Set(SurfaceState::kFormat, GetSurfaceFormat(view->format, isTarget, mode));

    uint32_t offset = view->offset;
    if (view->IsBuffer()) {
        EncodeBuffer(static_cast<const CBufferState&>(*view), mode, state);
    } else {
        offset = CTextureEncoder<Fields>(*view, isTarget, mode, state).Encode(limits_.largestArray);
        state.Set(Fields::kAlignToFourRows, AlignsToFourRows(*view, adapter_));
    }

    LocateSurface(*view, offset, isTarget, context_.UsesRelocations(), surface);
    return surface;
}

} // namespace Dovr3D
