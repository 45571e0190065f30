// Where an overlay lies on a display that may be turned, and whether it can show a surface as it
// is.
#pragma once

#include "d3d9/overlay/overlay_private_data.h"
#include "d3d9/resources/kernel_escapes.h"
#include "platform/d3dddi_resources.h"

namespace D3d {

// The first surface of the source's resource stands for all of them.
class COverlayGeometry {
public:
    // Asks for the display's mode, and keeps it.
    COverlayGeometry(const D3DSUBRESOURCE& source, uint32_t vidPnSourceId);

    void UpdateRects(const D3DSUBRESOURCE& source, const RECT& from, const RECT& to);
    bool CanShow() const;

    EOverlayMode GetMode() const { return mode_; }
    bool MayScale() const { return hasHardwareScaling_ && mode_ != EOverlayMode::Synchronised; }
    uint32_t GetSourceId() const { return vidPnSourceId_; }
    const SDisplayMode& GetDisplay() const { return display_; }
    uint32_t GetIntermediateWidth() const { return intermediateWidth_; }
    uint32_t GetIntermediateHeight() const { return intermediateHeight_; }

    // Whether a copy of the source, stretched and turned, is shown in its place.
    bool UsesIntermediate() const { return usesIntermediate_; }
    const RECT& GetSourceRect() const { return source_; }
    // The rectangle of the surface that is shown, and that on the display as it is scanned out.
    RECT GetShownRect() const;
    RECT GetDisplayRect() const;

private:
    bool IsRotated() const { return display_.rotation != D3DDDI_ROTATION_IDENTITY; }
    bool IsStretched() const;
    bool NeedsIntermediate(const D3DSUBRESOURCE& source) const;

    const LH_D3DDEVICE* device_;
    uint32_t vidPnSourceId_;
    SDisplayMode display_;
    bool isStereo_;
    EOverlayMode mode_;
    bool hasHardwareScaling_;
    uint32_t intermediateWidth_;
    uint32_t intermediateHeight_;

    RECT source_{};
    RECT destination_{};
    bool usesIntermediate_ = false;
};

} // namespace D3d
