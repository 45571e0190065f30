// Constants picked by weight. No caller reaches this: Direct3D 9 places its constants itself.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Gives the values of constant buffers that are read most a place among the direct constants. They
// take no more than `slotLimit` of these beside those that share a register with one in use. The
// shader's constant-buffer map tells whoever fills them what goes where. Needs the call graph.
uint32_t CollectDirectConstantBufferAccesses(CShader& shader, uint32_t slotLimit);

} // namespace Dovr3D
