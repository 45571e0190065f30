// Changes the intensity of references before a VC-1 picture is predicted from them.
#pragma once

#include "simulator/media/codecs/vc1/headers.h"
#include "simulator/media/picture_surface.h"

namespace sim::vc1 {

void Compensate(const SPicturePlanes& planes, ERows rows, SIntensity intensity);

} // namespace sim::vc1
