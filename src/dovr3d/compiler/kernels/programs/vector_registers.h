// The virtual registers of the channel-parallel stages, which lie behind the payload.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;
class CVorn4ChannelParallelShaderSymbolTable;

// Lays out temporaries, outputs and arrays, and the registers that the generation needs to reach
// these by an index. Answers 2 for arrays that no kernel has room for.
uint32_t LayoutShaderVectors(
    const CShader& shader, uint32_t generation, CVorn4ChannelParallelShaderSymbolTable& symbols);
// Lays out the registers that decomposer and translator work in.
void LayoutStagingVectors(CVorn4ChannelParallelShaderSymbolTable& symbols);

} // namespace Dovr3D
