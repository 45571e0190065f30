// The virtual registers of the channel-serial stages. They come behind the payload.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;
class CVorn4ChannelSerialShaderSymbolTable;

// How many registers the four components of a shader's register take in all rows.
uint32_t GetVectorSize(const CVorn4ChannelSerialShaderSymbolTable& symbols);

// Lays out inputs, temporaries, outputs and the predicate, and the scratch memory of outputs and
// arrays that an index may pick. Answers 2 when they are more than any kernel has room for.
uint32_t LayoutShaderValues(const CShader& shader, CVorn4ChannelSerialShaderSymbolTable& symbols);
// Lays out the registers that decomposer and translator work in.
void LayoutStagingValues(CVorn4ChannelSerialShaderSymbolTable& symbols);

} // namespace Dovr3D
