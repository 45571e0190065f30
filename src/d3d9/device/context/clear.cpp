// Clearing the bound targets, unless they hold what is asked for already.
#include <algorithm>
#include <optional>
#include <ranges>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "d3d9/state/render/viewport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/clear_processor.h"
#include "dovr3d/runtime/state/processor/record_scope.h"

namespace D3d {
namespace {

constexpr uint32_t kClearAttempts = 4;

// The work of one call of Clear.
class CClear {
public:
    // Keeps references to the arguments and a view of the rectangles, so both must outlive the
    // object. It lives no longer than one call of D3dClear.
    CClear(LH_D3DCONTEXT& context, const D3DDDIARG_CLEAR& clear, std::span<const RECT> rectangles)
        : context_(context), processor_(*context.GetHardwareContext().GetClearProcessor()),
          clear_(clear), rectangles_(rectangles) {}

    // The sRGB setting is remembered with the color, because the same FillColor leaves other
    // texels when it is converted on writing. A clear with the other setting is thus not skipped.
    bool ClearColor(D3DSUBRESOURCE& target, Dovr3D::CSurfaceState& view, bool isSrgb) {
        const Dovr3D::SFloat4 color = ConvertColor(clear_.FillColor);
        return Clear(target, {.color = clear_.FillColor, .flags = isSrgb}, GpuWork::kWritesTargets,
            [&](const auto& area) { return processor_.ClearRenderTarget(view, area, color); });
    }

    bool ClearDepthStencil(D3DSUBRESOURCE& target, Dovr3D::CSurfaceState& view) {
        const Dovr3D::SDepthStencilClear values = {
            .clearsDepth = (clear_.Flags & D3DCLEAR_ZBUFFER) != 0,
            .depth = clear_.FillDepth,
            .clearsStencil = (clear_.Flags & D3DCLEAR_STENCIL) != 0,
            .stencil = uint8_t(clear_.FillStencil)};
        // The target flag is dropped, since it says nothing about depth or stencil. A clear of
        // color and depth is then remembered like one of depth alone, and the second can be
        // skipped after the first.
        return Clear(target,
            {.depth = clear_.FillDepth,
                .stencil = clear_.FillStencil,
                .flags = clear_.Flags & ~D3DCLEAR_TARGET},
            GpuWork::kWritesDepth,
            [&](const auto& area) { return processor_.ClearDepthStencil(view, area, values); });
    }

private:
    // The parts of the rectangles that lie inside viewport, scissor and target.
    auto GetAreas(const D3DSUBRESOURCE& target) const {
        const CViewport& viewport = context_.GetViewport();
        RECT bounds = viewport.Scissor(target.GetRectangle());
        if (clear_.Flags & D3DCLEAR_COMPUTERECTS)
            bounds = Intersect(bounds, viewport.GetRectangle());
        // The view is evaluated each time it is walked, after this function has returned, so
        // `bounds` is captured by value. For bounds of 0 to 100, an area from 50 to 150 becomes 50
        // to 100, and one from 120 to 150 drops out.
        return rectangles_ | std::views::transform([bounds](const RECT& area) {
            return Intersect(area, bounds);
        }) | std::views::filter([](const RECT& area) { return !IsEmpty(area); });
    }

    // The memory is no proof for a resource that reports unseen writes, so such a target is
    // cleared again even if the values match.
    static bool Holds(D3DSUBRESOURCE& target, const SClearMemory& wanted) {
        return !target.GetResource().IsWrittenUnseen() && target.GetClearMemory() == wanted;
    }

    // All targets are cleared in one switch of state records.
    void Begin() {
        // Runs before the first clear that isn't skipped, so a call that finds everything in place
        // switches nothing. The members are destroyed in reverse order: the record scope ends
        // before the pause does.
        if (record_)
            return;
        pause_.emplace(context_);
        record_.emplace(context_.GetStateProcessor(), processor_.GetRecord());
    }

    template <class ClearArea>
    bool Clear(D3DSUBRESOURCE& target, SClearMemory wanted, uint32_t work, ClearArea clearArea) {
        auto areas = GetAreas(target);
        // Nothing to clear counts as success, and the memory stays as it was.
        if (areas.empty())
            return true;
        // Only one rectangle can be remembered. With several, the first is kept, which remains
        // true as it receives the same values, but the shortcut below is taken only for a single
        // area.
        wanted.rectangle = areas.front();
        // Read before the work starts. If a batch is lost during this clear or later, the count
        // moves on and the memory no longer matches.
        wanted.lostBatchCount = context_.GetDevice().GetGpuContext(kMainGpuContext)->lostBatchCount;
        wanted.isCleared = true;
        if (std::ranges::distance(areas) == 1 && Holds(target, wanted))
            return true;

        Begin();
        for (const RECT area : areas) {
            const Dovr3D::SClearRectangle edges = {
                float(area.left), float(area.right), float(area.top), float(area.bottom)};
            // A failed area doesn't stop the others from being cleared, but it turns isCleared
            // false for the whole target, and that is what the memory then records.
            wanted.isCleared &= Dovr3D::Succeeded(RunHardwareWork(
                context_, [&] { return clearArea(edges); }, kClearAttempts));
        }
        // Recorded even after a failure, since some of the areas may have been cleared.
        context_.GetGpuUsage().RecordGpuWork(work);
        target.GetClearMemory() = wanted;
        return wanted.isCleared;
    }

    LH_D3DCONTEXT& context_;
    Dovr3D::CPublicClearProcessor& processor_;
    const D3DDDIARG_CLEAR& clear_;
    const std::span<const RECT> rectangles_;
    std::optional<CStatisticsPause> pause_;
    std::optional<Dovr3D::CRecordScope> record_;
};

} // namespace

// Clears as much as it can and returns false if any part failed, instead of stopping at the first
// failure.
bool LH_D3DCONTEXT::D3dClear(const D3DDDIARG_CLEAR& arguments, std::span<const RECT> rectangles) {
    const CBatchWatch batches(device_);
    // Has to come before the clears: what was remembered before a draw would otherwise let them be
    // skipped although the contents have changed.
    InvalidateClearMemory();
    bool isCleared = targets_->FindMissingViews();
    const RECT viewport = viewport_->GetRectangle();
    // Without rectangles the viewport is the one area, if the flag asks for it; otherwise an empty
    // list clears nothing. The span points at the local `viewport`, which is why that is declared
    // outside the condition.
    if (rectangles.empty() && arguments.Flags & D3DCLEAR_COMPUTERECTS)
        rectangles = {&viewport, 1};
    CClear clear(*this, arguments, rectangles);

    if (arguments.Flags & D3DCLEAR_TARGET && targets_->AreRenderTargetsCompatible()) {
        for (uint32_t slot = 0; slot < features_.renderTargetLimit; ++slot) {
            // The render state counts for the first target only; the others are remembered as
            // written without sRGB.
            const bool isSrgb = slot == 0 && renderState_->Get(D3DRS_SRGBWRITEENABLE);
            if (Dovr3D::CSurfaceState* view = targets_->GetRenderTargetView(slot))
                isCleared &= clear.ClearColor(*targets_->GetRenderTarget(slot), *view, isSrgb);
        }
    }
    D3DSUBRESOURCE* depthStencil = targets_->GetDepthStencil();
    if (arguments.Flags & (D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL) && depthStencil) {
        // Draws may be unable to use the depth buffer together with the bound targets, but it is
        // cleared all the same.
        Dovr3D::CSurfaceState* view = targets_->GetDepthView();
        // The bound depth view is replaced by the buffer's sampling view when draws can't use it.
        // A buffer without a depth format gets no view, and the call then reports failure.
        if (!targets_->IsDepthEnabled())
            view = depthStencil->GetFormat().IsDepth() ? depthStencil->GetSamplingView() : nullptr;
        isCleared &= view && clear.ClearDepthStencil(*depthStencil, *view);
    }
    return isCleared && !batches.HasLostBatch();
}

void LH_D3DCONTEXT::InvalidateClearMemory() {
    // The flag is read and reset in one step. Clearing twice in a row keeps the memory, so the
    // second clear can be skipped; a draw in between discards it for all bound targets.
    if (!std::exchange(hasDrawnSinceTargetChange_, false))
        return;
    for (uint32_t slot = 0; slot < features_.renderTargetLimit; ++slot) {
        if (D3DSUBRESOURCE* target = targets_->GetRenderTarget(slot))
            target->InvalidateClearMemory();
    }
    if (D3DSUBRESOURCE* depthStencil = targets_->GetDepthStencil())
        depthStencil->InvalidateClearMemory();
}

} // namespace D3d
