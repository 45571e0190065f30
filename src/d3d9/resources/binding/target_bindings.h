// The render targets and the depth buffer of a device.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/resources/view.h"
#include "platform/d3dddi_types.h"

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;
class LH_D3DCONTEXT;

// Where pixel (0, 0) of a target is drawn. Some adapters begin a cube face inside its tile.
POINT GetDrawingOrigin(const LH_D3DCONTEXT& context, const D3DSUBRESOURCE& target);

// Hands the views of targets and depth buffer to the state processor, and keeps depth and stencil
// off while there is nothing to test against. All surfaces that are drawn into together have as
// many samples as the first target that stores anything; a surface with another number is as good
// as not bound. The bindings hold no reference to a resource: its destruction unbinds it.
class CTargetBindings final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kMaxTargetCount = 4;

    explicit CTargetBindings(LH_D3DCONTEXT& context) : context_(context) {}

    // A null resource unbinds. `subresource` is the runtime's index. False, and nothing changes,
    // for a slot or subresource that doesn't exist; false too for a target in system memory.
    bool BindRenderTarget(D3DRESOURCE* resource, uint32_t subresource, uint32_t slot);
    // Can be called before there is a target to go with the depth buffer. False for a depth buffer
    // in system memory, and none is bound then.
    bool BindDepthStencil(D3DRESOURCE* resource);
    // Called when D3DRS_SRGBWRITEENABLE has changed.
    void RebindFirstTargetView();

    // Null for an empty slot, and for one that doesn't exist.
    D3DSUBRESOURCE* GetRenderTarget(uint32_t slot) const {
        return slot < kMaxTargetCount ? targets_[slot].subresource : nullptr;
    }
    D3DSUBRESOURCE* GetDepthStencil() const { return depthStencil_; }
    // A null target has no view.
    Dovr3D::CSurfaceState* GetRenderTargetView(uint32_t slot) const {
        return slot < kMaxTargetCount ? targets_[slot].view : nullptr;
    }
    Dovr3D::CSurfaceState* GetDepthView() const { return depthView_; }

    // Whether the GPU can draw into all bound targets.
    bool AreRenderTargetsCompatible() const;
    // Whether there is a depth buffer for the depth and stencil states to act on.
    bool IsDepthEnabled() const { return isDepthEnabled_; }

    // Called before a draw or a clear: memory may have been short when a target was bound. False if
    // it still is.
    bool FindMissingViews() {
        if (isViewMissing_) [[unlikely]]
            FindViews();
        return !isViewMissing_;
    }
    // Called after a draw whose targets may be bound for reading, too: what the draw has written
    // must leave the caches before anybody reads it. True when a later draw may write into what
    // this one only read.
    bool NoteDrawn() const;

    // Called when the resource is about to go.
    void UnbindResource(const D3DRESOURCE& resource);
    // Called when the resource has got another allocation.
    void RebindResource(const D3DRESOURCE& resource);

private:
    struct STarget {
        D3DSUBRESOURCE* subresource = nullptr;
        Dovr3D::CSurfaceState* view = nullptr;
    };

    void Bind(D3DSUBRESOURCE* subresource, uint32_t slot);
    void SetDrawingArea(const D3DSUBRESOURCE& target);
    void FindRenderTargetView(uint32_t slot);
    void FindViews();
    void SetDepthStencil(D3DSUBRESOURCE* depth);
    // Binds all views together, because which surfaces are drawn into depends on all of them.
    void BindViews();
    void UpdateDepth(D3DSUBRESOURCE* depth);
    void BindDepthView(D3DSUBRESOURCE* subresource);
    void EnableDepth(bool isEnabled);

    LH_D3DCONTEXT& context_;
    STarget targets_[kMaxTargetCount];

    D3DSUBRESOURCE* depthStencil_ = nullptr;
    // What the depth view shows: the depth buffer, or a target where the hardware insists on a
    // view.
    D3DSUBRESOURCE* depthViewed_ = nullptr;
    Dovr3D::CSurfaceState* depthView_ = nullptr;
    // The depth view of a surface whose own format is no depth format.
    CView substituteDepthView_;
    bool isDepthEnabled_ = false;
    bool isViewMissing_ = false;
};

} // namespace D3d
