// The first step of every draw: what has changed about textures, samplers and the pixel shader
// reaches the state processor.
#pragma once

#include <cstdint>

namespace D3d {

class D3DRESOURCE;
class LH_D3DCONTEXT;

// The last mip level that the sampler may read. Some adapters' samplers can't read the levels of a
// compressed cube that are smaller than a block.
uint32_t GetLastSampledLevel(const D3DRESOURCE& texture, bool hasSmallCubeLevels);

// Only the samplers that the shaders read are looked at; the others' changes wait. False when
// memory ran out or there is no usable pixel shader: nothing can be drawn, and the next call tries
// again.
bool ValidateDrawState(LH_D3DCONTEXT& context);

} // namespace D3d
