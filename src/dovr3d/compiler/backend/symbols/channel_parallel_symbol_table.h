// What the symbol tables of vertex, geometry, hull and domain shaders have in common.
//
// Their kernels keep the four components of a value side by side: in one register for one vertex or
// two, or in a register for each component when they are eight channels wide.
#pragma once

#include <algorithm>
#include <cstdint>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"

namespace Dovr3D {

class CVorn4ChannelParallelShaderSymbolTable : public CVorn4ShaderSymbolTable {
public:
    // The most registers that an operand of an instruction may take.
    static constexpr uint32_t kParts = 8;

    // ---- The registers of the shader, by number

    CRegisterMap<> inputs{numbering_};
    CRegisterMap<> outputs{numbering_};
    CRegisterMap<> temporaries{numbering_};
    // The first register of each indexed array that is kept in registers.
    CRegisterMap<> indexedArrays{numbering_};
    CRegister predicate{numbering_};

    // Tables for arrays with gaps between their declared registers: for each index a byte that
    // tells where the register lies. Behind the outputs comes a byte for a register that is none,
    // which takes what is written with any other index.
    CRegisterBlock<2> inputLookup{numbering_};
    CRegisterBlock<2> outputLookup{numbering_};
    static constexpr uint32_t kMostLookups = 32;
    static constexpr uint32_t CountOutputLookups(uint32_t highestOutput) {
        return std::min(highestOutput + 2, kMostLookups);
    }

    // ---- What stages other than the vertex shader read beside their inputs

    CRegister primitiveId{numbering_};
    CRegisterMap<> patchConstants{numbering_}; // two in each register
    CRegister controlPointId{numbering_};
    CRegister phaseInstance{numbering_}; // of a fork or join phase
    CRegister systemValue{numbering_};
    // The tessellation factors that a hull shader writes. Its kernel program sets their count.
    CRegisterMap<> patchFactors{numbering_};

    // ---- Where translators put the operands of one instruction, by operand and part

    static constexpr uint32_t kSources = 34;
    CRegisterBlock<kSources, kParts> sources{numbering_};
    CRegisterBlock<4, kParts> results{numbering_};
    CRegisterBlock<2, kParts> indices{numbering_};
    CRegisterBlock<3> flags{numbering_};

protected:
    CVorn4ChannelParallelShaderSymbolTable(
        uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ShaderSymbolTable(registersPerValue, declared.indexedArrays), declared_(declared) {}

    uint32_t Initialize() {
        const uint32_t result = CVorn4ShaderSymbolTable::Initialize();
        if (!Succeeded(result))
            return result;
        const bool hasRoom = inputs.SetCount(declared_.inputs) &&
                             outputs.SetCount(declared_.outputs) &&
                             temporaries.SetCount(declared_.temporaries) &&
                             indexedArrays.SetCount(declared_.indexedArrays) &&
                             patchConstants.SetCount(declared_.patchConstants);
        return hasRoom ? kSuccess : kOutOfMemory;
    }

private:
    SDeclaredRegisters declared_;
};

} // namespace Dovr3D
