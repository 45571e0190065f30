// Colour clears by drawing. Where it can, one pixel of the draw clears two or four of the target.
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/clear_colors.h"
#include "dovr3d/runtime/processors/clear/vorn6_clear_processor.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"

namespace Dovr3D {

// Decides how many neighbouring pixels of a row one drawn pixel may clear. Each test that fails
// falls back to a narrower mode, so Ordinary is the answer whenever the larger texels would not
// cover exactly the same pixels.
EDrawMode CVorn6ClearProcessor::ChoosePackedMode(
    const CSurfaceState& view, const SClearRectangle& rectangle) const {
    if (view.type != EResourceType::Surface2D || !CanPackColor(view.format))
        return EDrawMode::Ordinary;
    const CResource& resource = *view.resource;
    const SAuxiliaryRecord* auxiliary = resource.GetAuxiliary();
    if (auxiliary && (auxiliary->hasMultisampleControl || auxiliary->fastClear->isPending))
        return EDrawMode::Ordinary;
    // Seen as larger texels, the target would have its smaller levels and the view's start in other
    // places, and its samples mixed up.
    const auto& plane = static_cast<const CSurface2DState&>(view);
    if (plane.firstMip != 0 || plane.xOffset != 0 || GetSamplesOf(resource) > 1)
        return EDrawMode::Ordinary;

    const auto left = static_cast<uint32_t>(rectangle.left);
    const auto right = static_cast<uint32_t>(rectangle.right);
    // The casts cut off fractions, so an edge at 2.5 comes back as 2 and differs. Such an edge
    // cannot be expressed in larger texels.
    if (static_cast<float>(left) != rectangle.left || static_cast<float>(right) != rectangle.right)
        return EDrawMode::Ordinary;
    const bool hasWideTargets =
        context_.GetGeneration() >= kGeneration7 || resource.tileMode != ETileMode::Y;
    // One test covers both edges, because a low bit set in either survives the OR. Edges 8 and 20
    // give 28 and pass; 8 and 18 give 26, which fails here but still passes the test for pairs
    // below.
    if (hasWideTargets && (left | right) % 4 == 0 &&
        !(view.viewFlags & (ViewFlags::kReadOnlyDepth | ViewFlags::kReadOnlyStencil)))
        return EDrawMode::PackedBy4;
    return (left | right) % 2 == 0 && !(view.viewFlags & ViewFlags::kReadOnlyDepth)
               ? EDrawMode::PackedBy2
               : EDrawMode::Ordinary;
}

uint32_t CVorn6ClearProcessor::ClearRenderTarget(CSurfaceState& view,
    const SClearRectangle& rectangle, const SFloat4& color, SChannelMask channels) {
    if (view.IsBuffer() || !view.resource)
        return kInvalidRequest;
    SClearRectangle area = ClipRectangle(rectangle, GetLevelExtent(view));
    if (IsEmpty(area))
        return kSuccess;
    const bool isTiled = view.resource->tileMode != ETileMode::Linear;
    const bool isQuick = isTiled && channels.HasAll();
    const EDrawMode mode = isQuick ? ChoosePackedMode(view, area) : EDrawMode::Ordinary;
    // Packing joins pixels along a row only, so top and bottom stay as they are. Edges 8 and 24
    // become 2 and 6 when packed by 4, without a remainder because ChoosePackedMode has checked
    // them.
    area.left /= static_cast<float>(GetPixelsPerTexel(mode));
    area.right /= static_cast<float>(GetPixelsPerTexel(mode));

    // Opened before the first state call, since everything bound below goes into the record that
    // is current.
    const CDrawScope scope(*this);
    BindTarget(view, channels);
    state_.SetDrawMode(mode);
    if (isTiled)
        state_.SetPrimitiveTopology(EPrimitiveTopology::TiledRectangleList);
    const uint32_t result =
        shaders_.Bind(isQuick ? EClearPixelShader::ReplicatedColor : EClearPixelShader::Color);
    if (!Succeeded(result))
        return result;
    // The colour must be packed for the same mode that scaled the rectangle and was set in the
    // state.
    const SFloat4 value = mode == EDrawMode::Ordinary ? color : PackColor(view.format, color, mode);
    return DrawSlices(view, BuildClearVertices(area, value, 1), EClearGeometryShader::LayeredClear);
}

uint32_t CVorn6ClearProcessor::ClearView(
    CSurfaceState& view, const SFloat4& color, const SClearRectangle* rectangle) {
    // The conversion comes first, because ClearRenderTarget takes the colour as already fit for
    // the format.
    return ClearRenderTarget(view, rectangle ? *rectangle : GetRectangle(GetLevelExtent(view)),
        ConvertClearColor(view.format, color), {});
}

} // namespace Dovr3D
