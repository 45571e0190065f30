/*
 * Shows a surface through an overlay of the kernel-mode driver and keeps it current through
 * updates and flips. Creation, update and flip all pass the source through Prepare, which may put
 * a copy in its place, and then through Describe, which points the driver at the private data kept
 * in the object. In synchronised mode ShowSurface also sends a command on the overlay's GPU
 * context after the kernel call, and a flip consists of that command alone. Place must have
 * succeeded before Prepare runs, as the copy uses the rectangles stored there.
 */
#include "d3d9/overlay/overlay.h"

#include <algorithm>

#include "d3d9/device/device.h"
#include "d3d9/overlay/overlay_commands.h"
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "platform/results.h"

namespace D3d {

namespace {

// WaitOverlayQueue returns once the pending count is at or below its limit, so a flip goes ahead
// with 4 pending and waits with 5. Update passes 0 instead and waits for an empty queue.
constexpr uint32_t kMostPendingFlips = 4;

} // namespace

D3DOVERLAY::D3DOVERLAY(const D3DSUBRESOURCE& source, uint32_t vidPnSourceId)
    : device_(source.GetResource().GetDevice()), geometry_(source, vidPnSourceId) {
    privateData_.mode = geometry_.GetMode();
    privateData_.mayScale = geometry_.MayScale();
    // Balanced by RemoveOverlay in Destroy, so an overlay that has been constructed must end
    // there, even when Open fails.
    device_.GetOverlaySync().AddOverlay();
}

HRESULT D3DOVERLAY::Create(
    D3DSUBRESOURCE& source, const D3DDDIARG_CREATEOVERLAY& arguments, D3DOVERLAY*& overlay) {
    overlay = new D3DOVERLAY(source.GetResource().GetFirstSubresource(), arguments.VidPnSourceId);
    if (!overlay)
        return E_OUTOFMEMORY;
    const HRESULT result = overlay->Open(source, arguments.OverlayInfo);
    // Destroy copes with an overlay that is only half open. The caller is left with a null pointer
    // beside the error.
    if (result < 0)
        Destroy(*std::exchange(overlay, nullptr));
    return result;
}

HRESULT D3DOVERLAY::Open(D3DSUBRESOURCE& source, const D3DDDI_OVERLAYINFO& info) {
    if (!Place(source, info))
        return E_INVALIDARG;
    if (!CreateConversionSurfaces(source.GetResource()))
        return E_OUTOFMEMORY;
    // The overlay's GPU context must exist before ShowSurface sends its first command below.
    if (!IsSynchronised())
        AnnounceConversionSurfaces();
    else if (const HRESULT created = CreateOverlayContext(device_); created < 0)
        return created;

    D3DSUBRESOURCE& shown = Prepare(source);
    D3DDDICB_CREATEOVERLAY call = {geometry_.GetSourceId(), Describe(shown), 0};
    const HRESULT result = device_.CreateOverlayCb(call);
    // Noted before ShowSurface can fail, because Destroy relies on it to take the kernel overlay
    // down again.
    isInKernel_ = result >= 0;
    kernelOverlay_ = call.hKernelOverlay;
    if (isInKernel_ && IsSynchronised() && !ShowSurface(shown, EOverlayCommand::Create))
        return E_FAIL;
    return result;
}

HRESULT D3DOVERLAY::Destroy(D3DOVERLAY& overlay) {
    LH_D3DDEVICE& device = overlay.device_;
    // The overlays of a device share one GPU context, so it goes only when RemoveOverlay says so.
    if (device.GetOverlaySync().RemoveOverlay())
        device.DestroyGpuContext(kOverlaySlot);
    const HRESULT result =
        overlay.isInKernel_ ? device.DestroyOverlayCb({overlay.kernelOverlay_}) : S_OK;
    for (D3DRESOURCE* intermediate : overlay.intermediates_)
        DestroyResourceNow(intermediate);
    delete &overlay;
    // Failures are negative and pass through; a positive success code becomes S_OK.
    return std::min(result, S_OK);
}

bool D3DOVERLAY::Place(const D3DSUBRESOURCE& source, const D3DDDI_OVERLAYINFO& info) {
    // The new rectangles are tried on a copy, so a refused place leaves the overlay with its
    // former geometry, flags and colour keys.
    COverlayGeometry placed = geometry_;
    placed.UpdateRects(source.GetResource().GetFirstSubresource(), info.SrcRect, info.DstRect);
    if (!placed.CanShow())
        return false;
    geometry_ = placed;
    privateData_.flags = info.Flags;
    privateData_.destinationKey[0] = info.DstColorKeyLow;
    privateData_.destinationKey[1] = info.DstColorKeyHigh;
    privateData_.sourceKey[0] = info.SrcColorKeyLow;
    privateData_.sourceKey[1] = info.SrcColorKeyHigh;
    return true;
}

// Makes the intermediates whether or not the present geometry needs them, since Prepare asks the
// geometry anew each time. It stops at the first failure, and what was made by then stays in
// intermediates_ for Destroy.
bool D3DOVERLAY::CreateConversionSurfaces(const D3DRESOURCE& source) {
    using Flags = D3DDDI_RESOURCEFLAGS;
    D3DDDI_SURFACEINFO surface = {};
    surface.Width = geometry_.GetIntermediateWidth();
    surface.Height = geometry_.GetIntermediateHeight();
    surface.Depth = source.GetFirstSubresource().GetDepth();

    D3DDDIARG_CREATERESOURCE arguments = {};
    arguments.Format = source.GetCreateArgs().Format;
    arguments.Pool = D3DDDIPOOL_LOCALVIDMEM;
    arguments.pSurfList = &surface;
    arguments.SurfCount = 1;
    // A source with 5 levels gives 1 here, while 0 stays 0.
    arguments.MipLevels = std::min(source.GetCreateArgs().MipLevels, 1u);
    arguments.Flags.Value =
        source.GetCreateArgs().Flags.Value &
        ~(Flags::NotLockable | Flags::SharedResource | Flags::Primary | Flags::DecodeRenderTarget);
    // The blit in Prepare already applies the display's rotation, so the copy itself is stored
    // unrotated.
    arguments.Rotation = D3DDDI_ROTATION_IDENTITY;
    return std::ranges::all_of(intermediates_, [&](D3DRESOURCE*& intermediate) {
        return CreateResourceInternal(device_, arguments, 0, intermediate) >= 0;
    });
}

// The kernel-mode driver learns of an intermediate surface by an overlay that is made and destroyed
// at once.
void D3DOVERLAY::AnnounceConversionSurfaces() {
    privateData_.isAnnouncement = true;
    for (uint32_t index = 0; index < intermediates_.size(); ++index) {
        privateData_.announcedIndex = index;
        D3DDDICB_CREATEOVERLAY call = {
            geometry_.GetSourceId(), Describe(intermediates_[index]->GetFirstSubresource()), 0};
        // Describe has just set this field. The call holds a pointer to privateData_, not a copy,
        // so clearing it now still reaches the driver.
        privateData_.resource = nullptr; // nothing is shown yet
        // A refusal ends the announcements but doesn't make Open fail.
        if (device_.CreateOverlayCb(call) < 0)
            break;
        device_.DestroyOverlayCb({call.hKernelOverlay});
    }
    privateData_.isAnnouncement = false;
}

D3DSUBRESOURCE& D3DOVERLAY::Prepare(D3DSUBRESOURCE& source) {
    if (!geometry_.UsesIntermediate())
        return source;
    // Moves on before copying, so that the copy doesn't overwrite the intermediate used last. From
    // 0 the order is 1, 2, 0.
    flipIndex_ = (flipIndex_ + 1) % intermediates_.size();
    D3DSUBRESOURCE& copy = intermediates_[flipIndex_]->GetFirstSubresource();
    // After a copy that failed the overlay shows an older picture for a frame.
    (void)device_.GetBlitContext()->Blt({.source = &source,
        .sourceRectangle = geometry_.GetSourceRect(),
        .destination = &copy,
        .destinationRectangle = geometry_.GetShownRect(),
        .rotation = geometry_.GetDisplay().rotation});
    (void)device_.Flush();

    // The source itself is never shown, so it is free again.
    D3DALLOCSYNC& sync = source.GetAllocation().sync;
    // The signal stands only behind submitted work, hence the flush above: whoever draws into the
    // source next must not overtake the copy. Clearing isAcquired keeps the signal from being
    // given twice for one acquisition.
    if (std::exchange(sync.isAcquired, false))
        sync.isFree.Signal(device_, device_.GetGpuContextHandle(kMainGpuContext));
    return copy;
}

// The result points into this object, so it is good only while the overlay lives, and the next
// Describe changes what it refers to.
D3DDDI_KERNELOVERLAYINFO D3DOVERLAY::Describe(const D3DSUBRESOURCE& shown) {
    privateData_.resource = &shown.GetResource();
    privateData_.subresource = shown.GetResource().GetIndexOf(shown);
    return {shown.GetAllocationHandle(), geometry_.GetDisplayRect(), geometry_.GetShownRect(),
        &privateData_, sizeof privateData_};
}

HRESULT D3DOVERLAY::Update(D3DSUBRESOURCE& source, const D3DDDI_OVERLAYINFO& info) {
    if (!Place(source, info))
        return E_INVALIDARG;
    D3DSUBRESOURCE& shown = Prepare(source);
    if (privateData_.hasColorControls)
        SetColorControls(shown.GetResource().GetOverlayColorControls());
    if (IsSynchronised()) {
        (void)device_.Flush(); // here, too, an older picture will do for a frame
        // On a timeout or a failed query the kernel overlay isn't updated, though Place and
        // Prepare have already taken effect here.
        if (const HRESULT waited = WaitOverlayQueue(device_, geometry_.GetDisplay().refreshRate, 0);
            waited < 0)
            return waited;
    }
    const HRESULT result = device_.UpdateOverlayCb({kernelOverlay_, Describe(shown)});
    if (result >= 0 && IsSynchronised() && !ShowSurface(shown, EOverlayCommand::Update))
        return E_FAIL;
    return result;
}

HRESULT D3DOVERLAY::Flip(D3DSUBRESOURCE& source, uint32_t flags) {
    D3DSUBRESOURCE& shown = Prepare(source);
    privateData_.flipFlags = flags;
    const D3DDDI_KERNELOVERLAYINFO info = Describe(shown);
    // Without synchronisation the kernel-mode driver does the flip, and no queue is waited for.
    if (!IsSynchronised()) {
        return std::min(S_OK, device_.FlipOverlayCb({kernelOverlay_, info.hAllocation,
                                  info.pPrivateDriverData, info.PrivateDriverDataSize}));
    }
    const HRESULT result =
        WaitOverlayQueue(device_, geometry_.GetDisplay().refreshRate, kMostPendingFlips);
    // A failed wait skips ShowSurface and returns its own error; E_FAIL means that the wait
    // succeeded but the surface could not be shown.
    return result < 0 || ShowSurface(shown, EOverlayCommand::Flip) ? result : E_FAIL;
}

void D3DOVERLAY::SetColorControls(const D3DDDI_OVERLAYCOLORCONTROLS& controls) {
    using Flags = D3DDDI_OVERLAYCOLORCONTROLSFLAGS;
    using Ours = SOverlayColorControls;
    constexpr std::pair<uint32_t, uint32_t> kFlags[] = {{Flags::Gamma, Ours::kGamma},
        {Flags::Brightness, Ours::kBrightness}, {Flags::Contrast, Ours::kContrast},
        {Flags::Hue, Ours::kHue}, {Flags::Saturation, Ours::kSaturation},
        {Flags::ColorEnable, Ours::kColorEnable}, {Flags::Sharpness, Ours::kSharpness}};

    privateData_.hasColorControls = true;
    // Without flags the controls from an earlier call stay in force.
    if (!controls.Flags.Value)
        return;
    privateData_.colorControls = {0, controls.Brightness, controls.Contrast, controls.Gamma,
        controls.Hue, controls.Saturation, controls.ColorEnable, controls.Sharpness};
    // All values are copied above, but only the flagged ones count as given: Brightness and Hue
    // together yield kBrightness | kHue. Controls flagged in an earlier call are not carried over.
    for (const auto& [theirs, ours] : kFlags)
        privateData_.colorControls.given |= controls.Flags.Value & theirs ? ours : 0;
}

} // namespace D3d
