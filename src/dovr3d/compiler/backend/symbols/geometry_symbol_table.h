// The symbol tables of geometry shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"

namespace Dovr3D {

// Serves generation 6. The inputs of all vertices of a primitive follow each other.
class CVorn4GeometryShaderSymbolTable final : public CVorn4ChannelParallelShaderSymbolTable {
public:
    // Answers a table with one reference.
    static uint32_t Create(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        CVorn4GeometryShaderSymbolTable*& out) {
        return CreateObject(out, registersPerValue, declared);
    }
    CVorn4GeometryShaderSymbolTable(uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ChannelParallelShaderSymbolTable(registersPerValue, declared) {}
    using CVorn4ChannelParallelShaderSymbolTable::Initialize;

    // ---- What leaves the kernel

    CRegister urbHeader{numbering_};
    // The outputs of the last vertices, by vertex and output.
    CRegisterBlock<3, kSources> vertexWindow{numbering_};
    CRegister primitiveCount{numbering_};
    CRegister emissionState{numbering_};
    // The vertices that end a strip, as a set of bits.
    CRegisterBlock<8> cuts{numbering_};

    // ---- Stream output

    CRegister streamOutputPayload{numbering_};
    CRegister streamOutputLimit{numbering_};
    CRegisterBlock<4> streamOutputIndices{numbering_}; // by buffer
};

// What one thread of generation 7 works on.
enum class EGeometryDispatch : uint32_t {
    Primitive = 0,
    TwoPrimitives = 1,
    TwoInstances = 2, // of one primitive
};

class CVorn7GeometryShaderSymbolTable final : public CVorn4ChannelParallelShaderSymbolTable {
public:
    // Answers a table with one reference. With `pullsInputs` the payload brings no inputs, but the
    // handles of the vertices that hold them.
    static uint32_t Create(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        uint32_t inputVertices, EGeometryDispatch dispatch, bool pullsInputs,
        CVorn7GeometryShaderSymbolTable*& out) {
        return CreateObject(out, registersPerValue, declared, inputVertices, dispatch, pullsInputs);
    }
    CVorn7GeometryShaderSymbolTable(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        uint32_t inputVertices, EGeometryDispatch dispatch, bool pullsInputs)
        : CVorn4ChannelParallelShaderSymbolTable(registersPerValue, declared),
          handleRegisterCount_(pullsInputs ? CountHandleRegisters(inputVertices, dispatch) : 0) {}

    uint32_t Initialize() {
        const uint32_t result = CVorn4ChannelParallelShaderSymbolTable::Initialize();
        if (!Succeeded(result))
            return result;
        return inputHandles.SetCount(handleRegisterCount_) ? kSuccess : kOutOfMemory;
    }

    // ---- The payload

    CRegister secondHeader{numbering_};
    CRegisterMap<> inputHandles{numbering_};

    // ---- What leaves the kernel

    CRegister vertexCount{numbering_};
    CRegister instanceHeader{numbering_};
    CRegisterBlock<16> controlData{numbering_};

private:
    // A register holds eight handles: one for each vertex, or two when it is that of two
    // primitives.
    static constexpr uint32_t CountHandleRegisters(
        uint32_t inputVertices, EGeometryDispatch dispatch) {
        const bool hasTwoEach = dispatch == EGeometryDispatch::TwoPrimitives;
        const uint32_t registers = ((hasTwoEach ? 2 * inputVertices : inputVertices) + 7) / 8;
        // Kernels for one primitive are four channels wide and count halves of registers.
        return dispatch == EGeometryDispatch::Primitive ? 2 * registers : registers;
    }

    uint32_t handleRegisterCount_;
};

} // namespace Dovr3D
