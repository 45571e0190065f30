#include "d3d9/resources/kernel_escapes.h"

#include <cstddef>

#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"

namespace D3d {

namespace {

struct SEscapeHeader {
    uint32_t sizeBehind;
    uint32_t reserved4;
    uint32_t code;
    uint32_t reserved12;
};

struct SRotationEscape {
    static constexpr uint32_t kCode = 4;

    SEscapeHeader header;
    uint32_t vidPnSourceId;
    uint32_t isFullscreen;
    uint32_t isOpening;
    uint32_t isOpenedFullscreen;
    uint8_t isAnswered;
    uint8_t reserved33[3];
    uint32_t rotation;
};
static_assert(sizeof(SRotationEscape) == 40 && offsetof(SRotationEscape, isAnswered) == 32);

struct SOverlayWriteEscape {
    static constexpr uint32_t kCode = 6;
    static constexpr uint32_t kFunction = 5;

    SEscapeHeader header;
    uint32_t function;
    uint32_t reserved20[3];
    const void* resource;
    uint32_t subresource;
    uint8_t reserved44[140];
};
static_assert(sizeof(SOverlayWriteEscape) == 184 && offsetof(SOverlayWriteEscape, resource) == 32);

template <class Escape>
bool Send(const LH_D3DDEVICE& device, Escape& escape, UINT flags) {
    escape.header = {sizeof escape - sizeof escape.header, 0, Escape::kCode, 0};
    D3DDDICB_ESCAPE call = {nullptr, {flags}, &escape, sizeof escape, nullptr};
    return device.EscapeCb(call) >= 0;
}

} // namespace

std::optional<D3DDDI_ROTATION> QueryRotation(const LH_D3DDEVICE& device, uint32_t vidPnSourceId) {
    SRotationEscape escape = {};
    escape.vidPnSourceId = vidPnSourceId;
    if (!Send(device, escape, D3DDDI_ESCAPEFLAGS::HardwareAccess) || !escape.isAnswered)
        return std::nullopt;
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
    SOverlayWriteEscape escape = {};
    escape.function = SOverlayWriteEscape::kFunction;
    escape.resource = &resource;
    escape.subresource = subresource;
    return Send(resource.GetDevice(), escape, 0);
}

} // namespace D3d
