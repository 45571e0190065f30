// What the kernels of the channel-parallel stages begin with.
#pragma once

namespace Dovr3D {

class CLirBuilder;
class CVorn4ChannelParallelShaderSymbolTable;
struct SShaderData;

// Writes (0, 0, 0, 1) into every declared temporary and output.
void EmitDefaultVectors(const CLirBuilder& b, const SShaderData& shader,
    const CVorn4ChannelParallelShaderSymbolTable& symbols);

// From generation 7 on an index picks among registers that lie in a row, without room for those
// that are not declared. A lookup table has a byte for each index: the register's place in that
// row.
bool NeedsInputLookup(const SShaderData& shader);
bool NeedsOutputLookup(const SShaderData& shader);
// Writes the tables that are needed. Answers 2 for an index that a table has no room for.
void EmitLookupTables(const CLirBuilder& b, const SShaderData& shader,
    const CVorn4ChannelParallelShaderSymbolTable& symbols);

} // namespace Dovr3D
