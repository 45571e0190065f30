// How positions become pixels, and the rectangles outside which nothing is drawn.
#include <algorithm>
#include <functional>

#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using Rasterizer = V6HDL::ConfigureRasterizer;

constexpr V6HDL::SetupViewport kNoTransform{1, 1, 1};

// The edges of the guard band, brought back to before the viewport's transform, which may turn Y
// over.
V6HDL::ClipViewport GetClipViewport(
    const SPixelRectangle& band, const V6HDL::SetupViewport& transform) {
    const auto toClipSpace = [](int32_t edge, float offset, float scale) {
        return (static_cast<float>(edge) - offset) / scale;
    };
    const auto [leastX, greatestX] =
        std::minmax({toClipSpace(band.left, transform.offsetX, transform.scaleX),
            toClipSpace(band.right, transform.offsetX, transform.scaleX)});
    const auto [leastY, greatestY] =
        std::minmax({toClipSpace(band.top, transform.offsetY, transform.scaleY),
            toClipSpace(band.bottom, transform.offsetY, transform.scaleY)});
    return {leastX, greatestX, leastY, greatestY};
}

} // namespace

SPixelRectangle SViewport::GetPixels(uint32_t largestSurface) const {
    const auto getEnd = [&](uint64_t end) {
        return static_cast<int32_t>(std::min<uint64_t>(end, largestSurface));
    };
    return {getEnd(x), getEnd(y), getEnd(uint64_t{x} + width), getEnd(uint64_t{y} + height)};
}

uint32_t CVorn6PrivateStateProcessor::GetViewportCount() const {
    return record_->GetGeometryShader() || record_->vertexInput.hasViewport ? kViewportCount : 1;
}

bool CVorn6PrivateStateProcessor::AlignsToPixelPairs() const {
    return record_->multisample.sampleCount > 1 && record_->depthView &&
           adapter_.IsSet(EAdapterFlag::AlignMultisampledRectangles);
}

bool CVorn6PrivateStateProcessor::GetUnevenLimit(SExtent& last) const {
    const SStateRecord& record = *record_;
    const CGeometryShader* geometry = record.GetGeometryShader();
    if (!AlignsToPixelPairs() || (geometry && geometry->GetData().writesViewport))
        return false;
    const auto drawn = record.drawnArea.Intersect(record.scissoredArea).GetCorners();
    last = {drawn.right, drawn.bottom};
    return (drawn.right & drawn.bottom & 1) == 0;
}

void CVorn6PrivateStateProcessor::BuildViewportTransforms() {
    SStateRecord& record = *record_;
    // Samples lie around the middle of a pixel, which positions on the screen take for its corner.
    const bool movesToMiddle = record.multisample.HasSeveralSamples();
    for (uint32_t index = 0; index < record.viewportCount; ++index) {
        V6HDL::SetupViewport& transform = record.indirect.setupViewports[index];
        transform = movesToMiddle && record.isPretransformed
                        ? kNoTransform
                        : record.viewports[index].GetTransform();
        if (movesToMiddle) {
            transform.offsetX += 0.5f;
            transform.offsetY += 0.5f;
        }
    }
    record.Update(EBlock::SamplePositions, record.image.samplePositions,
        V6HDL::SetSamplePositions::kPixelsAtCorners, !movesToMiddle);
    record.Update(EBlock::Rasterizer, record.image.rasterizer, Rasterizer::kViewportTransform,
        movesToMiddle || !record.isPretransformed);
    record.derive.Add(EDerive::ClipViewports);
}

void CVorn6PrivateStateProcessor::BuildClipViewports() {
    SStateRecord& record = *record_;
    const bool hasGuardBand = record.image.clipper.Get(V6HDL::ConfigureClipper::kGuardBandTest);
    const bool isTransformed = record.image.rasterizer.Get(Rasterizer::kViewportTransform);
    for (uint32_t index = 0; index < record.viewportCount; ++index) {
        const V6HDL::SetupViewport& setup = record.indirect.setupViewports[index];
        V6HDL::ClipViewport& clip = record.indirect.clipViewports[index];
        if (!hasGuardBand || setup.scaleX == 0 || setup.scaleY == 0)
            clip = {-1, 1, -1, 1};
        else
            clip = GetClipViewport(record.guardBand, isTransformed ? setup : kNoTransform);
    }
}

// The hardware's scissor is always on: it also keeps pixels inside the viewport.
void CVorn6PrivateStateProcessor::BuildScissorRectangles() {
    SStateRecord& record = *record_;
    for (uint32_t index = 0; index < record.viewportCount; ++index) {
        SPixelRectangle area;
        if (record.needsRasterization)
            area = record.viewports[index].GetPixels(limits_.largestSurface);
        if (record.isScissorEnabled)
            area = area.Intersect(record.scissors[index]);
        if (index == 0)
            record.scissoredArea = area;
        if (AlignsToPixelPairs() && !area.IsEmpty())
            area = area.WidenedToPairs();
        const auto [left, top, right, bottom] = area.GetCorners();
        record.indirect.scissors[index] = {static_cast<uint16_t>(left), static_cast<uint16_t>(top),
            static_cast<uint16_t>(right), static_cast<uint16_t>(bottom)};
    }
    record.Update(EBlock::Rasterizer, record.image.rasterizer, Rasterizer::kScissor, true);
}

void CVorn6PrivateStateProcessor::BuildDrawingRectangle() {
    using V6HDL::DrawRectangle;
    SStateRecord& record = *record_;
    SPixelRectangle area = record.drawingRectangle;
    const auto stayInside = [&](const CSurfaceState& view) {
        const SExtent extent = GetLevelExtent(view);
        const uint32_t width = std::max(extent.width / GetPixelsPerTexel(record.drawMode), 1u);
        area = area.Intersect(
            {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(extent.height)});
    };

    // Outside the target that is written, the depth buffer must stay as it is. Generation 6 does
    // not even stop by itself at the edges of the surfaces that it draws into, so the smallest
    // target limits all.
    const CSurfaceState* target = GetFirstWrittenTarget();
    if (target && isVorn6_) {
        const CPixelShader& shader = *record.GetPixelShader();
        const SPixelShaderInfo& info = shader.GetInfo();
        for (uint32_t position = 0; position < info.renderTargetCount; ++position) {
            if (IsRenderTargetWritten(shader, position))
                stayInside(*record.renderTargets[info.renderTargets[position].target]);
        }
    } else if (record.depthView) {
        if (isVorn6_)
            stayInside(*record.depthView);
        if (target)
            stayInside(*target);
    }
    record.drawnArea = area;

    // Commands count from where the surface begins, not from where the target begins in it.
    const auto size = static_cast<int32_t>(limits_.largestSurface);
    area = area.MovedBy(record.drawingOrigin).Intersect({0, 0, size, size});
    if (AlignsToPixelPairs() && !area.IsEmpty())
        area = area.WidenedToPairs();
    const auto [left, top, right, bottom] = area.GetCorners();
    DrawRectangle& rectangle = record.Edit(EBlock::DrawingRectangle, record.image.drawingRectangle);
    rectangle.Set(DrawRectangle::kOriginX, record.drawingOrigin.x);
    rectangle.Set(DrawRectangle::kOriginY, record.drawingOrigin.y);
    rectangle.Set(DrawRectangle::kLeft, left);
    rectangle.Set(DrawRectangle::kRight, right);
    rectangle.Set(DrawRectangle::kTop, top);
    rectangle.Set(DrawRectangle::kBottom, bottom);
}

} // namespace Dovr3D
