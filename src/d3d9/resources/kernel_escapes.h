// The private questions about resources that go to the kernel-mode driver.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/d3dddi_types.h"

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;
class LH_D3DDEVICE;

// How the display of a source is turned; nothing when the kernel-mode driver doesn't say.
std::optional<D3DDDI_ROTATION> QueryRotation(const LH_D3DDEVICE& device, uint32_t vidPnSourceId);
// Tells the kernel-mode driver that a rotated primary has been opened.
void AnnounceRotatedOpening(const LH_D3DDEVICE& device, uint32_t vidPnSourceId, bool isFullscreen);

// False while the overlay shows the surface.
bool MayWriteOverlaySurface(const D3DRESOURCE& resource, uint32_t subresource);

struct SDisplayMode {
    D3DDDI_ROTATION rotation;
    uint32_t refreshRate;
    uint32_t width;
    uint32_t height;
};
std::optional<SDisplayMode> QueryDisplay(const LH_D3DDEVICE& device, uint32_t vidPnSourceId);
// Whether the kernel-mode driver wants a copy of the surface instead of stretching the surface
// itself.
bool NeedsScaledCopy(
    const D3DSUBRESOURCE& source, uint32_t vidPnSourceId, const RECT& from, const RECT& to);
HRESULT QueryPendingOverlayOperations(const LH_D3DDEVICE& device, uint32_t& count);

} // namespace D3d
