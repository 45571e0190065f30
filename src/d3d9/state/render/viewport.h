// Where on its targets, and between which depths, a device draws.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "platform/d3dddi_state.h"

namespace D3d {

class LH_D3DCONTEXT;

// Keeps viewport, scissor rectangle, Z range and W range. The hardware's scissor test is always on:
// it lets the viewport through, cut by the scissor rectangle while that is enabled.
class CViewport : public Ktl::CObject<CAllocator> {
public:
    explicit CViewport(LH_D3DCONTEXT& context) : context_(context) {}

    void ViewportInfo(const D3DDDIARG_VIEWPORTINFO& viewport);
    void SetZRange(const D3DDDIARG_ZRANGE& range);
    void SetScissorRect(const RECT& rectangle);
    void WInfo(const D3DDDIARG_WINFO& range);
    void UpdateClipRect();

    const D3DDDIARG_VIEWPORTINFO& Get() const { return viewport_; }
    const D3DDDIARG_ZRANGE& GetZRange() const { return zRange_; }
    const RECT& GetScissorRect() const { return scissor_; }
    const D3DDDIARG_WINFO& GetWRange() const { return wRange_; }

    RECT GetRectangle() const;
    // The part of a rectangle that the scissor test lets through.
    RECT Scissor(const RECT& rectangle) const;

private:
    void SendViewport();

    LH_D3DCONTEXT& context_;
    D3DDDIARG_VIEWPORTINFO viewport_{};
    D3DDDIARG_ZRANGE zRange_{.MinZ = 0.0f, .MaxZ = 1.0f};
    D3DDDIARG_WINFO wRange_{.WNear = 1.0f, .WFar = 64000.0f};
    RECT scissor_{0, 0, INT32_MAX, INT32_MAX}; // a rectangle that was never set cuts nothing off
    // The rectangle that was sent last.
    RECT clipRectangle_{-1, -1, -1, -1};
};

RECT Intersect(const RECT& a, const RECT& b);
inline bool IsEmpty(const RECT& rectangle) {
    return rectangle.left >= rectangle.right || rectangle.top >= rectangle.bottom;
}

} // namespace D3d
