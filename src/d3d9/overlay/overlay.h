// The object behind the runtime's overlay handle.
#pragma once

#include <array>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/overlay/overlay_geometry.h"
#include "platform/d3dddi_callbacks.h"

namespace D3d {

// Owns the overlay that the kernel-mode driver shows, and three intermediate surfaces, which take
// in turn the copies of a source that cannot be shown as it is. The sources are in video memory.
class D3DOVERLAY final : public Ktl::CObject<CAllocator> {
public:
    static HRESULT Create(
        D3DSUBRESOURCE& source, const D3DDDIARG_CREATEOVERLAY& arguments, D3DOVERLAY*& overlay);
    // Frees the overlay whatever the kernel-mode driver answers.
    static HRESULT Destroy(D3DOVERLAY& overlay);

    HRESULT Update(D3DSUBRESOURCE& source, const D3DDDI_OVERLAYINFO& info);
    HRESULT Flip(D3DSUBRESOURCE& source, uint32_t flags);
    // The colour controls go to the kernel-mode driver with the next call.
    void SetColorControls(const D3DDDI_OVERLAYCOLORCONTROLS& controls);

private:
    D3DOVERLAY(const D3DSUBRESOURCE& source, uint32_t vidPnSourceId);

    HRESULT Open(D3DSUBRESOURCE& source, const D3DDDI_OVERLAYINFO& info);
    bool IsSynchronised() const { return geometry_.GetMode() == EOverlayMode::Synchronised; }
    // False, with nothing changed, for a surface or a place that cannot be shown.
    bool Place(const D3DSUBRESOURCE& source, const D3DDDI_OVERLAYINFO& info);
    bool CreateConversionSurfaces(const D3DRESOURCE& source);
    void AnnounceConversionSurfaces();
    // The source, or the next intermediate surface with a copy of it.
    D3DSUBRESOURCE& Prepare(D3DSUBRESOURCE& source);
    D3DDDI_KERNELOVERLAYINFO Describe(const D3DSUBRESOURCE& shown);

    LH_D3DDEVICE& device_;
    COverlayGeometry geometry_;
    SOverlayPrivateData privateData_{};
    std::array<D3DRESOURCE*, 3> intermediates_{};
    uint32_t flipIndex_ = 0;
    D3DKMT_HANDLE kernelOverlay_ = 0;
    bool isInKernel_ = false;
};

} // namespace D3d
