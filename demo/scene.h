// One frame, drawn as any Direct3D 9 program would draw it.
#pragma once

#include "simulator/runtime/device.h"

namespace demo {

// Answers what was presented.
sim::SImage DrawScene(sim::CDevice& device, UINT width, UINT height);

} // namespace demo
