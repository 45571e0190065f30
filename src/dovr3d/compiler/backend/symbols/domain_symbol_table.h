// The symbol table of domain shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"

namespace Dovr3D {

class CVorn7DomainShaderSymbolTable final : public CVorn4ChannelParallelShaderSymbolTable {
public:
    // Answers a table with one reference. The inputs are those of all control points.
    static uint32_t Create(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        CVorn7DomainShaderSymbolTable*& out) {
        return CreateObject(out, registersPerValue, declared);
    }
    CVorn7DomainShaderSymbolTable(uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ChannelParallelShaderSymbolTable(registersPerValue, declared) {}
    using CVorn4ChannelParallelShaderSymbolTable::Initialize;

    // The second register of the payload, which has the domain points and the patch's handle.
    CRegister patchPayload{numbering_};

    // ---- The header that each vertex has when it leaves the kernel

    CRegister vertexHeader{numbering_};
    CRegister position{numbering_};
    CRegisterBlock<2> distances{numbering_}; // to the clip and cull planes, four in each register
};

} // namespace Dovr3D
