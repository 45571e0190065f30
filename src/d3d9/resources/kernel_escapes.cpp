/*
 * Puts private questions to the kernel-mode driver through the runtime's escape callback. Each
 * function fills a zeroed structure on the stack, Send adds the header and passes it on, and the
 * answer comes back in the same structure, in the HRESULT or in both. Nothing is kept between
 * calls. The callers differ in which results they accept: some take any success code, others S_OK
 * alone.
 */
#include "d3d9/resources/kernel_escapes.h"

#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "platform/record_layout.h"
#include "platform/results.h"
#include "services/kernel_thunks.h"

namespace D3d {

namespace {

// Serves the query, which leaves isOpening zero, as well as the announcement, which sets it.
struct SRotationEscape {
    static constexpr uint32_t kCode = 4;

    SEscapeHeader header;
    uint32_t vidPnSourceId;
    uint32_t isFullscreen;
    uint32_t isOpening;
    uint32_t isOpenedFullscreen;
    // Stays zero from the initialization unless the driver sets it, which tells a real answer from
    // a call that merely succeeded.
    uint8_t isAnswered;
    uint8_t reserved33[3];
    uint32_t rotation;
};
// The header takes 16 bytes, four uint32_t fields reach to 32, and the reserved bytes after
// isAnswered bring rotation to 36.
TESK_LAYOUT(SRotationEscape, 40, (vidPnSourceId, 16), (isFullscreen, 20), (isOpening, 24),
    (isOpenedFullscreen, 28), (isAnswered, 32), (rotation, 36));

enum class EOverlayQuestion : uint32_t { MayWrite = 5, Scaling = 6, Queue = 7, Display = 13 };

// The escape for questions about overlays. Each question has its own fields.
struct SOverlayEscape {
    static constexpr uint32_t kCode = 6;

    SEscapeHeader header;
    EOverlayQuestion question;
    uint32_t reserved20[3];
    const void* resource;
    uint32_t subresource;
    uint8_t reserved44[36];
    struct {
        uint32_t vidPnSourceId;
        RECT source;
        RECT destination;
        uint8_t isRgb;
        uint8_t reserved117[3];
        uint32_t pitch;
        uint32_t bitsPerElement;
    } scaling;
    uint32_t pendingOperations;
    uint32_t reserved132;
    struct {
        D3DDDI_ROTATION rotation;
        uint32_t vidPnSourceId;
        uint32_t refreshRate;
        uint32_t width;
        uint32_t height;
    } display;
    uint8_t reserved156[28];
};
// These offsets need 8-byte pointers: resource at 32 puts subresource at 40, and 36 reserved bytes
// from 44 on lead to scaling at 80.
TESK_LAYOUT(SOverlayEscape, 184, (question, 16), (resource, 32), (subresource, 40),
    (scaling.vidPnSourceId, 80), (scaling.source, 84), (scaling.destination, 100),
    (scaling.isRgb, 116), (scaling.pitch, 120), (scaling.bitsPerElement, 124),
    (pendingOperations, 128), (display.rotation, 136), (display.vidPnSourceId, 140),
    (display.refreshRate, 144), (display.width, 148), (display.height, 152));

template <class Escape>
HRESULT Send(const LH_D3DDEVICE& device, Escape& escape, UINT flags = 0) {
    // The first field counts only what follows the header, 40 - 16 = 24 bytes for SRotationEscape,
    // while the call below gives the full 40.
    escape.header = {sizeof escape - sizeof escape.header, 0, Escape::kCode, 0};
    D3DDDICB_ESCAPE call = {nullptr, {flags}, &escape, sizeof escape, nullptr};
    return device.EscapeCb(call);
}

} // namespace

std::optional<D3DDDI_ROTATION> QueryRotation(const LH_D3DDEVICE& device, uint32_t vidPnSourceId) {
    SRotationEscape escape = {};
    escape.vidPnSourceId = vidPnSourceId;
    if (Send(device, escape, D3DDDI_ESCAPEFLAGS::HardwareAccess) < 0 || !escape.isAnswered)
        return std::nullopt;
    // An answer outside the enumeration, such as 0 or 5, counts as unrotated instead of as no
    // answer.
    const bool isKnown =
        escape.rotation >= D3DDDI_ROTATION_IDENTITY && escape.rotation <= D3DDDI_ROTATION_270;
    return isKnown ? static_cast<D3DDDI_ROTATION>(escape.rotation) : D3DDDI_ROTATION_IDENTITY;
}

void AnnounceRotatedOpening(const LH_D3DDEVICE& device, uint32_t vidPnSourceId, bool isFullscreen) {
    SRotationEscape escape = {};
    escape.vidPnSourceId = vidPnSourceId;
    escape.isFullscreen = escape.isOpenedFullscreen = isFullscreen;
    escape.isOpening = true;
    Send(device, escape, D3DDDI_ESCAPEFLAGS::HardwareAccess);
}

bool MayWriteOverlaySurface(const D3DRESOURCE& resource, uint32_t subresource) {
    SOverlayEscape escape = {};
    escape.question = EOverlayQuestion::MayWrite;
    escape.resource = &resource;
    escape.subresource = subresource;
    // Accepts every success code, unlike the questions below that insist on S_OK.
    return Send(resource.GetDevice(), escape) >= 0;
}

std::optional<SDisplayMode> QueryDisplay(const LH_D3DDEVICE& device, uint32_t vidPnSourceId) {
    SOverlayEscape escape = {};
    escape.question = EOverlayQuestion::Display;
    auto& display = escape.display;
    display.rotation = D3DDDI_ROTATION_IDENTITY;
    display.vidPnSourceId = vidPnSourceId;
    // An empty mode counts as no answer, even if the call succeeded.
    if (Send(device, escape) != S_OK || !display.width || !display.height)
        return std::nullopt;
    // The driver may have overwritten the identity set above with zero, which is no valid
    // rotation.
    if (!display.rotation)
        display.rotation = D3DDDI_ROTATION_IDENTITY;
    return SDisplayMode{display.rotation, display.refreshRate, display.width, display.height};
}

bool NeedsScaledCopy(
    const D3DSUBRESOURCE& source, uint32_t vidPnSourceId, const RECT& from, const RECT& to) {
    const SFormat& format = source.GetFormat();
    SOverlayEscape escape = {};
    escape.question = EOverlayQuestion::Scaling;
    escape.scaling = {vidPnSourceId, from, to, !format.IsPackedYuv() && !format.IsPlanar(), {},
        source.GetRows().pitch, Dovr3D::GetBitsPerElement(format.surfaceFormat)};
    // S_FALSE and failures alike mean that no copy is needed.
    return Send(source.GetResource().GetDevice(), escape) == S_OK;
}

HRESULT QueryPendingOverlayOperations(const LH_D3DDEVICE& device, uint32_t& count) {
    SOverlayEscape escape = {};
    escape.question = EOverlayQuestion::Queue;
    const HRESULT result = Send(device, escape);
    // Set on failure too; the count is then zero unless the driver has written one.
    count = escape.pendingOperations;
    return result;
}

} // namespace D3d
