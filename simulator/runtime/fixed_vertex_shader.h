// Makes the vertex shader that the runtime gives a driver in place of the fixed vertex functions.
#pragma once

#include <span>
#include <vector>

#include "platform/d3dddi_state.h"

namespace sim {

// The shader transforms the position by constants 0 to 3 and passes on colours, coordinates and
// point size. The fog factor is the alpha of the second colour.
std::vector<UINT> FixedVertexShader(std::span<const D3DDDIVERTEXELEMENT> elements);

} // namespace sim
