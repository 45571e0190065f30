// The semaphores by which the overlay and those who draw take turns with an overlay surface.
#pragma once

#include <cstdint>

namespace D3d {

class D3DRESOURCE;
class D3DSUBRESOURCE;

// Also decides whether the device synchronises its overlays at all. False when it should and
// cannot.
bool CreateOverlaySemaphores(const D3DRESOURCE& resource);
void DestroyOverlaySemaphores(const D3DRESOURCE& resource);

// Called before a GPU context draws into a surface, which need not be an overlay's. False when the
// runtime refuses the wait.
[[nodiscard]] bool AcquireOverlaySurface(const D3DSUBRESOURCE& surface, uint32_t gpuContext);

} // namespace D3d
