// The symbol table of vertex shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"

namespace Dovr3D {

class CVorn4VertexShaderSymbolTable final : public CVorn4ChannelParallelShaderSymbolTable {
public:
    // Answers a table with one reference.
    static uint32_t Create(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        CVorn4VertexShaderSymbolTable*& out) {
        return CreateObject(out, registersPerValue, declared);
    }
    CVorn4VertexShaderSymbolTable(uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ChannelParallelShaderSymbolTable(registersPerValue, declared) {}
    using CVorn4ChannelParallelShaderSymbolTable::Initialize;

    // The header and position with which a vertex leaves the kernel.
    CRegister vertexHeader{numbering_};
    CRegister position{numbering_};
    CRegisterBlock<2> distances{numbering_}; // to the clip and cull planes, four in each register
};

} // namespace Dovr3D
