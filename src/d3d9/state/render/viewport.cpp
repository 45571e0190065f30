#include "d3d9/state/render/viewport.h"

#include <algorithm>
#include <limits>

#include "d3d9/device/context/device_context.h"
#include "d3d9/state/render/render_state.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

constexpr float kLeastWRange = 1e-35f;

LONG Saturate(uint64_t coordinate) {
    return LONG(std::min<uint64_t>(coordinate, std::numeric_limits<LONG>::max()));
}

} // namespace

RECT Intersect(const RECT& a, const RECT& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom)};
}

RECT CViewport::GetRectangle() const {
    const auto [x, y, width, height] = viewport_;
    return {
        Saturate(x), Saturate(y), Saturate(uint64_t{x} + width), Saturate(uint64_t{y} + height)};
}

RECT CViewport::Scissor(const RECT& rectangle) const {
    const bool isOn = context_.GetRenderState().Get(D3DRS_SCISSORTESTENABLE);
    return isOn ? Intersect(rectangle, scissor_) : rectangle;
}

void CViewport::ViewportInfo(const D3DDDIARG_VIEWPORTINFO& viewport) {
    viewport_ = viewport;
    SendViewport();
    const RECT area = GetRectangle();
    if (!IsEmpty(area)) {
        context_.GetStateProcessor().SetDrawingRectangle(
            {area.left, area.top, area.right, area.bottom});
    }
    UpdateClipRect();
}

void CViewport::SetZRange(const D3DDDIARG_ZRANGE& range) {
    zRange_ = range;
    SendViewport();
}

void CViewport::SendViewport() {
    const auto [x, y, width, height] = viewport_;
    context_.GetStateProcessor().SetViewport(0, x, y, width, height, zRange_.MinZ, zRange_.MaxZ);
}

void CViewport::SetScissorRect(const RECT& rectangle) {
    scissor_ = {std::max(rectangle.left, 0), std::max(rectangle.top, 0),
        std::max(rectangle.right, 0), std::max(rectangle.bottom, 0)};
    UpdateClipRect();
}

void CViewport::UpdateClipRect() {
    Dovr3D::CPublicStateProcessor& processor = context_.GetStateProcessor();
    const Dovr3D::SPipelineCapabilities& limits = processor.GetCapabilities();
    const RECT clip = Intersect(
        Scissor(GetRectangle()), {0, 0, LONG(limits.maxTargetWidth), LONG(limits.maxTargetHeight)});
    if (std::exchange(clipRectangle_, clip) == clip)
        return;
    for (uint32_t slot = 0; slot < context_.GetFeatures().renderTargetLimit; ++slot)
        processor.SetScissorRect(slot, {clip.left, clip.top, clip.right, clip.bottom});
}

void CViewport::WInfo(const D3DDDIARG_WINFO& range) {
    if (range.WNear > 0 && range.WFar > range.WNear)
        wRange_ = {range.WNear, std::max(range.WFar, range.WNear + kLeastWRange)};
    context_.GetRenderState().Process_UpdateWInfo(range.WNear, range.WFar);
}

} // namespace D3d
