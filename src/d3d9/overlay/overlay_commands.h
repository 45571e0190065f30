// The synchronised way to show a surface: a command on the overlays' own GPU context, which waits
// for those who draw into the surface and lets them have the one that was shown before.
#pragma once

#include <cstdint>

#include "platform/types.h"

namespace D3d {

class D3DSUBRESOURCE;
class LH_D3DDEVICE;

enum class EOverlayCommand : uint32_t {
    Flip = 0x20000000,
    Create = 0x40000000,
    Update = 0x80000000,
};

// Makes the overlays' GPU context, if the device has none yet.
HRESULT CreateOverlayContext(LH_D3DDEVICE& device);
// False when the command could not be submitted.
bool ShowSurface(D3DSUBRESOURCE& surface, EOverlayCommand command);
// Waits until no more than `limit` operations are pending; asks once a frame, for some seconds.
HRESULT WaitOverlayQueue(const LH_D3DDEVICE& device, uint32_t refreshRate, uint32_t limit);

} // namespace D3d
