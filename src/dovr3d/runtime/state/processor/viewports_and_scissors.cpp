// From positions to pixels, and the rectangles outside which nothing is drawn.
#include <algorithm>
#include <cmath>

#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using Rasterizer = V6HDL::ConfigureRasterizer;

constexpr SPixelBounds kEmpty{.left = 1, .right = 0, .top = 1, .bottom = 0};

SPixelBounds Intersect(const SPixelBounds& first, const SPixelBounds& second) {
    return {std::max(first.left, second.left), std::min(first.right, second.right),
        std::max(first.top, second.top), std::min(first.bottom, second.bottom)};
}

bool IsEmpty(const SPixelBounds& bounds) {
    return bounds.left > bounds.right || bounds.top > bounds.bottom;
}

SPixelBounds WidenToPairs(const SPixelBounds& bounds) {
    if (IsEmpty(bounds))
        return bounds;
    return {bounds.left & ~1u, bounds.right | 1, bounds.top & ~1u, bounds.bottom | 1};
}

SPixelBounds GetBounds(const SViewport& viewport, uint32_t largestSurface) {
    if (viewport.width == 0 || viewport.height == 0 || viewport.x >= largestSurface ||
        viewport.y >= largestSurface)
        return kEmpty;
    return {viewport.x, viewport.x + std::min(viewport.width, largestSurface - viewport.x) - 1,
        viewport.y, viewport.y + std::min(viewport.height, largestSurface - viewport.y) - 1};
}

} // namespace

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
    const SPixelBounds drawn = Intersect(record.drawnBounds, record.scissorBounds);
    last = {drawn.right, drawn.bottom};
    return (drawn.right & drawn.bottom & 1) == 0;
}

void CVorn6PrivateStateProcessor::BuildViewportTransforms() {
    SStateRecord& record = *record_;
    for (uint32_t index = 0; index < record.viewportCount; ++index)
        record.indirect.setupViewports[index] = record.viewports[index].GetTransform();

    // Samples lie around the middle of a pixel, which positions in pixels take for its corner.
    const bool isSubstituted = record.multisample.HasSeveralSamples() && record.isPretransformed;
    if (isSubstituted)
        record.indirect.setupViewports[0] = {1, 1, 1, 0.5f, 0.5f, 0};
    record.Update(EBlock::SamplePositions, record.image.samplePositions,
        V6HDL::SetSamplePositions::kPixelsAtCorners, !isSubstituted);
    record.Update(EBlock::Rasterizer, record.image.rasterizer, Rasterizer::kViewportTransform,
        isSubstituted || !record.isPretransformed);
    record.derive.Add(EDerive::ClipViewports);
}

void CVorn6PrivateStateProcessor::BuildClipViewports() {
    SStateRecord& record = *record_;
    const bool hasGuardBand = record.image.clipper.Get(V6HDL::ConfigureClipper::kGuardBandTest);
    const bool isTransformed = record.image.rasterizer.Get(Rasterizer::kViewportTransform);
    const V6HDL::ClipViewport& band = record.guardBand;
    for (uint32_t index = 0; index < record.viewportCount; ++index) {
        V6HDL::ClipViewport& clip = record.indirect.clipViewports[index];
        const V6HDL::SetupViewport& setup = record.indirect.setupViewports[index];
        const float scaleX = std::fabs(setup.scaleX), scaleY = std::fabs(setup.scaleY);
        if (!hasGuardBand || scaleX == 0 || scaleY == 0)
            clip = {-1, 1, -1, 1};
        else if (!isTransformed)
            clip = band;
        else
            clip = {(band.left - setup.offsetX) / scaleX, (band.right - setup.offsetX) / scaleX,
                (band.top - setup.offsetY) / scaleY, (band.bottom - setup.offsetY) / scaleY};
    }
}

// The hardware's scissor is always on: it also keeps pixels inside the viewport.
void CVorn6PrivateStateProcessor::BuildScissorRectangles() {
    SStateRecord& record = *record_;
    for (uint32_t index = 0; index < record.viewportCount; ++index) {
        SPixelBounds bounds = record.needsRasterization
                                  ? GetBounds(record.viewports[index], limits_.largestSurface)
                                  : kEmpty;
        if (record.isScissorEnabled)
            bounds = Intersect(bounds, record.scissors[index]);
        if (index == 0)
            record.scissorBounds = bounds;
        if (AlignsToPixelPairs())
            bounds = WidenToPairs(bounds);
        record.indirect.scissors[index] = {static_cast<uint16_t>(bounds.left),
            static_cast<uint16_t>(bounds.top), static_cast<uint16_t>(bounds.right),
            static_cast<uint16_t>(bounds.bottom)};
    }
    record.Update(EBlock::Rasterizer, record.image.rasterizer, Rasterizer::kScissor, true);
}

void CVorn6PrivateStateProcessor::BuildDrawingRectangle() {
    using V6HDL::DrawRectangle;
    SStateRecord& record = *record_;
    SPixelBounds bounds = record.drawingRectangle;
    const auto stayInside = [&](const CSurfaceState& view) {
        const SExtent extent = GetLevelExtent(view);
        const uint32_t width = std::max(extent.width / GetPixelsPerTexel(record.drawMode), 1u);
        bounds = Intersect(bounds, {0, width - 1, 0, extent.height - 1});
    };

    // Where the target has no pixels, the depth buffer stays as it is. Generation 6 does not even
    // stop at the edges of what it draws into by itself, so the smallest target limits all.
    const CSurfaceState* target = GetFirstWrittenTarget();
    if (!isVorn6_) {
        if (target && record.depthView)
            stayInside(*target);
    } else if (target) {
        const CPixelShader& shader = *record.GetPixelShader();
        const SPixelShaderInfo& info = shader.GetInfo();
        for (uint32_t position = 0; position < info.renderTargetCount; ++position) {
            if (IsRenderTargetWritten(shader, position))
                stayInside(*record.renderTargets[info.renderTargets[position].target]);
        }
    } else if (record.depthView) {
        stayInside(*record.depthView);
    }
    record.drawnBounds = bounds;
    if (AlignsToPixelPairs())
        bounds = WidenToPairs(bounds);

    DrawRectangle& rectangle = record.Edit(EBlock::DrawingRectangle, record.image.drawingRectangle);
    rectangle.Set(DrawRectangle::kLeft, bounds.left);
    rectangle.Set(DrawRectangle::kRight, bounds.right);
    rectangle.Set(DrawRectangle::kTop, bounds.top);
    rectangle.Set(DrawRectangle::kBottom, bounds.bottom);
}

} // namespace Dovr3D
