// The scene's textures, computed. Each has all its levels and repeats without a seam.
#pragma once

#include "simulator/runtime/device.h"

namespace demo {

// Four tiles of veined stone, light and dark.
sim::SResource* CreateStoneTexture(sim::CDevice& device);
// The normals of woven bands, with the height in alpha.
sim::SResource* CreateWeaveTexture(sim::CDevice& device);

} // namespace demo
