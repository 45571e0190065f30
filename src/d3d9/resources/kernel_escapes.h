// The private questions about resources that go to the kernel-mode driver.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/d3dddi_types.h"

namespace D3d {

class D3DRESOURCE;
class LH_D3DDEVICE;

// How the display of a source is turned; nothing when the kernel-mode driver doesn't say.
std::optional<D3DDDI_ROTATION> QueryRotation(const LH_D3DDEVICE& device, uint32_t vidPnSourceId);
// Tells it that a rotated primary has been opened.
void AnnounceRotatedOpening(const LH_D3DDEVICE& device, uint32_t vidPnSourceId, bool isFullscreen);

// False while the overlay shows the surface.
bool MayWriteOverlaySurface(const D3DRESOURCE& resource, uint32_t subresource);

} // namespace D3d
