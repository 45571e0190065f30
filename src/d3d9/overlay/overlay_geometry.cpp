/*
 * Works out which part of a surface an overlay shows, where that lies on a display that may be
 * turned, and whether a stretched or turned copy must stand in. The constructor fixes the display,
 * the mode and the size of the copies. UpdateRects then stores the rectangles and decides about
 * the copy; CanShow and the rectangle getters build on both, so they mean something only after it.
 */
#include "d3d9/overlay/overlay_geometry.h"

#include <algorithm>

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "services/adapter_flag.h"

namespace D3d {

namespace {

// The application's rectangles may be anything; the differences wrap.
constexpr LONG Minus(uint32_t a, uint32_t b) {
    // Subtracts without a sign, because signed overflow is undefined: 2147483647 minus -1 gives
    // -2147483648.
    return static_cast<LONG>(a - b);
}

bool IsWide(const SAdapterInfo& adapter, const D3DSUBRESOURCE& source) {
    return adapter.scalesWideOverlays && source.GetRows().pitch >= adapter.wideOverlayPitch;
}

} // namespace

// The initialisers rely on the order of the members: device_ must be set before display_ is
// queried, and display_ before the intermediate size is taken from it. If the query gives nothing,
// an unturned display of the source's size is assumed.
COverlayGeometry::COverlayGeometry(const D3DSUBRESOURCE& source, uint32_t vidPnSourceId)
    : device_(&source.GetResource().GetDevice()), vidPnSourceId_(vidPnSourceId),
      display_(QueryDisplay(*device_, vidPnSourceId)
                   .value_or(SDisplayMode{
                       D3DDDI_ROTATION_IDENTITY, 0, source.GetWidth(), source.GetHeight()})),
      isStereo_(source.GetResource().IsStereo()), intermediateWidth_(display_.width),
      intermediateHeight_(display_.height) {
    const bool isDirect3D9 = device_->GetInterface() >= 9;
    const bool isSynchronised =
        source.GetResource().GetDevice().GetOverlaySync().GetOverlaySyncMode();
    mode_ = !isDirect3D9     ? EOverlayMode::BeforeDirect3D9
            : isSynchronised ? EOverlayMode::Synchronised
                             : EOverlayMode::Unsynchronised;
    const SAdapterInfo& adapter = device_->GetAdapterInfo();
    hasHardwareScaling_ = !isDirect3D9 || !adapter.IsSet(EAdapterFlag::OverlayWithoutScaling);
    if (IsWide(adapter, source)) {
        intermediateWidth_ = source.GetWidth();
        intermediateHeight_ = source.GetHeight();
        // The copy is already turned, so a source of 3840 x 2160 needs one of 2160 x 3840.
        if (display_.rotation == D3DDDI_ROTATION_90 || display_.rotation == D3DDDI_ROTATION_270)
            std::swap(intermediateWidth_, intermediateHeight_);
    }
}

void COverlayGeometry::UpdateRects(const D3DSUBRESOURCE& source, const RECT& from, const RECT& to) {
    source_ = from;
    destination_ = to;
    // Must come last, as it reads both rectangles.
    usesIntermediate_ = NeedsIntermediate(source);
}

bool COverlayGeometry::IsStretched() const {
    return Minus(source_.right, source_.left) != Minus(destination_.right, destination_.left);
}

bool COverlayGeometry::NeedsIntermediate(const D3DSUBRESOURCE& source) const {
    // Settles two cases at once: other modes never use a copy, and the synchronised mode always
    // uses one on a turned display.
    if (mode_ != EOverlayMode::Synchronised || IsRotated())
        return mode_ == EOverlayMode::Synchronised;
    return IsStretched() && (!IsWide(device_->GetAdapterInfo(), source) ||
                                NeedsScaledCopy(source, vidPnSourceId_, source_, destination_));
}

bool COverlayGeometry::CanShow() const {
    // A turned display needs the copy, which only the synchronised mode has.
    if (IsRotated() && (mode_ != EOverlayMode::Synchronised || isStereo_ ||
                           device_->GetAdapterInfo().IsSet(EAdapterFlag::OverlayWithoutRotation)))
        return false;
    return !IsStretched() || (hasHardwareScaling_ && !isStereo_);
}

RECT COverlayGeometry::GetDisplayRect() const {
    const auto [left, top, right, bottom] = destination_;
    const uint32_t width = display_.width;
    const uint32_t height = display_.height;
    switch (display_.rotation) {
    case D3DDDI_ROTATION_IDENTITY:
        return destination_;
    case D3DDDI_ROTATION_90:
        // On a display of 1920 x 1080 as scanned out, {100, 200, 400, 600} becomes {200, 680, 600,
        // 980}: width and height change places.
        return {top, Minus(height, right), bottom, Minus(height, left)};
    case D3DDDI_ROTATION_180:
        return {Minus(width, right), Minus(height, bottom), Minus(width, left), Minus(height, top)};
    case D3DDDI_ROTATION_270:
        return {Minus(width, bottom), left, Minus(width, top), right};
    default:
        return {};
    }
}

RECT COverlayGeometry::GetShownRect() const {
    if (!usesIntermediate_)
        return source_;
    const RECT place = GetDisplayRect();
    // The copy is shown from its corner and never beyond its size. A negative extent turns into a
    // huge unsigned number, so it too ends up as the full size.
    return {0, 0, LONG(std::min<uint32_t>(intermediateWidth_, Minus(place.right, place.left))),
        LONG(std::min<uint32_t>(intermediateHeight_, Minus(place.bottom, place.top)))};
}

} // namespace D3d
