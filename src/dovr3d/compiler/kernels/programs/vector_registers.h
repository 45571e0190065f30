// The virtual registers of the channel-parallel stages. Both functions come behind the payload.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;
class CVorn4ChannelParallelShaderSymbolTable;

// Temporaries, outputs and arrays, and what an index needs to reach them on that generation. 2 for
// arrays that no kernel has room for.
uint32_t LayoutShaderVectors(
    const CShader& shader, uint32_t generation, CVorn4ChannelParallelShaderSymbolTable& symbols);
// What decomposer and translator work in.
void LayoutStagingVectors(CVorn4ChannelParallelShaderSymbolTable& symbols);

} // namespace Dovr3D
