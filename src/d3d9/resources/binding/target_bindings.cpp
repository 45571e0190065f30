/*
 * Keeps the bound render targets and the depth buffer in step with the views that the state
 * processor draws into. A binding call records the subresource, looks up its view and ends in
 * BindViews, which decides for all slots together what is handed over and then passes the depth
 * buffer to UpdateDepth. A view that could not be had leaves isViewMissing_ set, so that
 * FindMissingViews tries again before a draw. Resources that go away or get another allocation
 * take the same path through UnbindResource and RebindResource.
 */
#include "d3d9/resources/binding/target_bindings.h"

#include <algorithm>

#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/binding/gpu_usage.h"
#include "d3d9/resources/resource.h"
#include "d3d9/state/render/render_state.h"
#include "dovr3d/runtime/resources/resource.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/view_queries.h"
#include "services/adapter_flag.h"

namespace D3d {

namespace {

bool CanBeDrawnInto(const D3DSUBRESOURCE* target) {
    return !target ||
           (!target->GetResource().IsInSystemMemory() && !target->GetResource().IsBuffer());
}

// Whether the target stores what is drawn. A null target doesn't, and neither do compressed blocks,
// into which pixels cannot be written.
bool KeepsPixels(const D3DSUBRESOURCE& target) {
    return CanBeDrawnInto(&target) && !target.GetResource().IsNullTarget() &&
           !target.GetFormat().IsBlockCompressed();
}

// A format that the adapter's table doesn't list counts as one that can't be written as sRGB.
bool MayWriteSrgb(const LH_D3DCONTEXT& context, const D3DSUBRESOURCE& target) {
    const FORMATOP* format =
        context.GetDevice().GetAdapter().GetFormats().Find(target.GetFormat().format);
    return format && format->Operations & FORMATOP_SRGBWRITE;
}

// Depth views must have this tiling: with any other the hardware draws nothing.
bool HasTilesOfDepth(const D3DSUBRESOURCE& target) {
    return target.GetDovr3DResource()->tileMode == Dovr3D::ETileMode::Y;
}

bool BelongsTo(const D3DSUBRESOURCE* subresource, const D3DRESOURCE& resource) {
    return subresource && &subresource->GetResource() == &resource;
}

} // namespace

POINT GetDrawingOrigin(const LH_D3DCONTEXT& context, const D3DSUBRESOURCE& target) {
    if (target.GetResource().GetKind() != EResourceKind::Cube ||
        !context.GetAdapterFlags().IsSet(EAdapterFlag::CubeFacesAtOwnOrigin))
        return {0, 0};
    const SGpuOrigin origin = target.GetGpuOrigin();
    // The horizontal origin comes in bytes and is turned into pixels: 256 bytes at 32 bits per
    // pixel are 256 * 8 / 32 = 64 pixels. The vertical one is taken over as it is.
    return {LONG(origin.xBytes * 8 / target.GetFormat().bitsPerPixel), LONG(origin.y)};
}

bool CTargetBindings::BindRenderTarget(D3DRESOURCE* resource, uint32_t subresource, uint32_t slot) {
    D3DSUBRESOURCE* target = resource ? resource->FindSubresource(subresource) : nullptr;
    // A null target is fine if no resource was given, for that unbinds; with a resource it means
    // that the subresource doesn't exist. Both checks come before Bind, so that a refused call
    // leaves the slot alone.
    if (slot >= std::min(context_.GetFeatures().renderTargetLimit, kMaxTargetCount) ||
        (resource && !target))
        return false;
    Bind(target, slot);
    // A target in system memory is answered with false but stays in the slot, where
    // AreRenderTargetsCompatible finds it and BindViews keeps depth off.
    return !target || targets_[slot].view || resource->IsNullTarget();
}

void CTargetBindings::Bind(D3DSUBRESOURCE* target, uint32_t slot) {
    context_.InvalidateClearMemory();
    // The marks go to whatever is bound now, so they must be flushed before the slot is
    // overwritten. Binding the same target again needs no flush.
    if (targets_[slot].subresource != target)
        context_.GetGpuUsage().FlushTargetMarks();
    targets_[slot].subresource = target;

    if (target && CanBeDrawnInto(target)) {
        // If the runtime refuses the wait, one torn picture is better than none.
        (void)context_.GetDevice().GetSurfaceTurns().WaitForResourcesOnGpuContext(
            kMainGpuContext, *target, EGpuUse::Write);
        // Only the first slot sets the drawing rectangle; unbinding it leaves the last rectangle
        // in force.
        if (slot == 0)
            SetDrawingArea(*target);
    }
    FindRenderTargetView(slot);
    BindViews();
}

void CTargetBindings::SetDrawingArea(const D3DSUBRESOURCE& target) {
    const auto [x, y] = GetDrawingOrigin(context_, target);
    Dovr3D::CPublicStateProcessor& processor = context_.GetStateProcessor();
    uint32_t width = target.GetWidth();
    uint32_t height = target.GetHeight();
    // A null target has one texel, but the depths beside it are drawn all the same.
    if (target.GetResource().IsNullTarget()) {
        // The size comes from the creation arguments: a null target asked for as 1024 x 768 gets
        // that rectangle, where its own size would cut the depths down to one pixel.
        const D3DDDI_SURFACEINFO& asked = target.GetResource().GetCreateArgs().pSurfList[0];
        width = asked.Width;
        height = asked.Height;
    }
    processor.SetDrawingRectangle({0, 0, LONG(width), LONG(height)});
    processor.SetDrawingRectangleOrigin(x, y);
}

// The other slots never use a gamma view, so the sRGB state can change the view of slot 0 only.
void CTargetBindings::RebindFirstTargetView() {
    FindRenderTargetView(0);
    BindViews();
}

void CTargetBindings::FindRenderTargetView(uint32_t slot) {
    auto& [target, view] = targets_[slot];
    // Cleared first, so that a target that stores nothing doesn't keep the view of the one before
    // it.
    view = nullptr;
    if (target && KeepsPixels(*target)) {
        const bool isSrgb = slot == 0 && context_.GetRenderState().Get(D3DRS_SRGBWRITEENABLE) &&
                            MayWriteSrgb(context_, *target);
        view = isSrgb ? target->GetGammaView() : target->GetSamplingView();
    }
}

// Null targets are looked at again too, but KeepsPixels leaves them without a view. A missing
// depth view is retried by UpdateDepth, which BindViews reaches in the end.
void CTargetBindings::FindViews() {
    for (uint32_t slot = 0; slot < kMaxTargetCount; ++slot) {
        if (targets_[slot].subresource && !targets_[slot].view)
            FindRenderTargetView(slot);
    }
    BindViews();
}

// The hardware takes the number of samples from one surface and would write beyond the end of any
// other that has fewer.
void CTargetBindings::BindViews() {
    // Zero means that no surface has set the number yet. Slots are asked in ascending order and
    // the depth buffer last, so with targets of 4, 4 and 1 samples the third is handed over as
    // null, and a depth buffer with 1 sample is left out as well. A slot without a view never
    // reaches `fits` and can't set the number.
    uint32_t sampleCount = 0;
    const auto fits = [&](const D3DSUBRESOURCE& surface) {
        const uint32_t own = Dovr3D::GetSamplesOf(*surface.GetDovr3DResource());
        sampleCount = sampleCount ? sampleCount : own;
        return own == sampleCount;
    };
    for (uint32_t slot = 0; slot < kMaxTargetCount; ++slot) {
        const auto [target, view] = targets_[slot];
        context_.GetStateProcessor().SetRenderTarget(view && fits(*target) ? view : nullptr, slot);
    }
    const bool hasDepth = depthStencil_ && AreRenderTargetsCompatible() && fits(*depthStencil_);
    UpdateDepth(hasDepth ? depthStencil_ : nullptr);
    // Targets that can never have a view are left out; otherwise FindMissingViews would fail
    // before every draw with a null target.
    isViewMissing_ =
        (depthViewed_ && !depthView_) || std::ranges::any_of(targets_, [](const STarget& target) {
            return target.subresource && !target.view && KeepsPixels(*target.subresource);
        });
}

bool CTargetBindings::BindDepthStencil(D3DRESOURCE* resource) {
    D3DSUBRESOURCE* depth = resource ? &resource->GetFirstSubresource() : nullptr;
    // Null passes this test, so unbinding answers true. A depth buffer that fails it unbinds the
    // one before.
    const bool isPossible = CanBeDrawnInto(depth);
    SetDepthStencil(isPossible ? depth : nullptr);
    return isPossible;
}

void CTargetBindings::SetDepthStencil(D3DSUBRESOURCE* depth) {
    context_.InvalidateClearMemory();
    if (depthStencil_ != depth)
        context_.GetGpuUsage().FlushTargetMarks();
    depthStencil_ = depth;
    context_.GetRenderState().SendDepthBias();
    BindViews();
}

// Null means that no depth buffer can be used. The first target may then lend its surface for the
// view, but the tests stay off, because isEnabled asks for `depth` itself.
void CTargetBindings::UpdateDepth(D3DSUBRESOURCE* depth) {
    D3DSUBRESOURCE* viewed = depth;
    if (!depth && targets_[0].view && HasTilesOfDepth(*targets_[0].subresource) &&
        context_.GetAdapterFlags().IsSet(EAdapterFlag::AlwaysBindDepthView))
        viewed = targets_[0].subresource;

    // A surface whose view failed earlier counts as new, which is how the retry from FindViews
    // gets to BindDepthView.
    const bool isNew = viewed != depthViewed_ || (viewed && !depthView_);
    if (isNew)
        BindDepthView(viewed);
    const bool isEnabled = depth && depthView_;
    if (isNew || isEnabled != isDepthEnabled_)
        EnableDepth(isEnabled);
}

void CTargetBindings::BindDepthView(D3DSUBRESOURCE* subresource) {
    // The old substitute stays in its member until the state processor has the new view, so the
    // processor isn't left with a view that is already gone.
    CView substitute;
    depthViewed_ = subresource;
    depthView_ = nullptr;
    if (subresource && IsBindableAsDepth(subresource->GetFormat().surfaceFormat)) {
        depthView_ = subresource->GetSamplingView();
    } else if (subresource) {
        const bool isNarrow = subresource->GetFormat().bitsPerPixel == 16;
        substitute =
            subresource->CreateViewAs(isNarrow ? ESurfaceFormat::R16Unorm : ESurfaceFormat::D24X8);
        depthView_ = substitute.Get();
    }
    context_.GetStateProcessor().SetDepthStencilView(depthView_);
    substituteDepthView_ = std::move(substitute);
}

void CTargetBindings::EnableDepth(bool isEnabled) {
    isDepthEnabled_ = isEnabled;
    CRenderState& states = context_.GetRenderState();
    // Only what is sent changes; the application's values stay in the render state and are sent
    // again when a depth buffer is back.
    states.Process_ZEnable(isEnabled ? states.Get(D3DRS_ZENABLE) : 0);
    states.Process_ZWriteEnable(isEnabled ? states.Get(D3DRS_ZWRITEENABLE) : 0);
    states.Process_StencilEnable(isEnabled ? states.Get(D3DRS_STENCILENABLE) : 0);
}

bool CTargetBindings::NoteDrawn() const {
    using enum Dovr3D::EBindingKind;
    for (const STarget& target : targets_) {
        if (target.view)
            target.view->resource->bindingKind = Rendered;
    }
    if (!depthView_)
        return false;
    // A depth buffer that is only tested may be read by every draw, without a flush for each.
    const CRenderState& states = context_.GetRenderState();
    const bool writesDepth = states.Get(D3DRS_ZENABLE) && states.Get(D3DRS_ZWRITEENABLE);
    Dovr3D::EBindingKind& kind = depthView_->resource->bindingKind;
    // Depth writes count only while the depth test is on. An enabled stencil always counts as
    // writing, even if its operations keep every value.
    if (isDepthEnabled_ && (writesDepth || states.Get(D3DRS_STENCILENABLE)))
        kind = Rendered;
    return kind < Rendered;
}

bool CTargetBindings::AreRenderTargetsCompatible() const {
    // Empty slots pass, so a depth buffer alone is compatible.
    return std::ranges::all_of(targets_, CanBeDrawnInto, &STarget::subresource);
}

// Several slots may hold subresources of one resource, so the loop doesn't stop at the first.
// Going through Bind flushes the usage marks while the resource still exists, and also drops a
// depth view borrowed from the first target.
void CTargetBindings::UnbindResource(const D3DRESOURCE& resource) {
    for (uint32_t slot = 0; slot < kMaxTargetCount; ++slot) {
        if (BelongsTo(targets_[slot].subresource, resource))
            Bind(nullptr, slot);
    }
    if (BelongsTo(depthStencil_, resource))
        SetDepthStencil(nullptr);
}

void CTargetBindings::RebindResource(const D3DRESOURCE& resource) {
    for (uint32_t slot = 0; slot < kMaxTargetCount; ++slot) {
        if (BelongsTo(targets_[slot].subresource, resource))
            FindRenderTargetView(slot);
    }
    // The subresource pointer is the same as before and the old view isn't null, so UpdateDepth
    // would see nothing new. The depth view must therefore be renewed here.
    if (BelongsTo(depthViewed_, resource))
        BindDepthView(depthViewed_);
    BindViews();
}

} // namespace D3d
