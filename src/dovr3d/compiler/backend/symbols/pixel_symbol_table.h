// The symbol table of pixel shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"

namespace Dovr3D {

class CVorn4PixelShaderSymbolTable final : public CVorn4ChannelSerialShaderSymbolTable {
public:
    // Answers a table with one reference.
    static uint32_t Create(uint32_t rowCount, uint32_t registersPerValue,
        const SDeclaredRegisters& declared, CVorn4PixelShaderSymbolTable*& out) {
        return CreateObject(out, rowCount, registersPerValue, declared);
    }
    CVorn4PixelShaderSymbolTable(
        uint32_t rowCount, uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ChannelSerialShaderSymbolTable(rowCount, registersPerValue, declared) {}
    using CVorn4ChannelSerialShaderSymbolTable::Initialize;

    // ---- The payload of each row, by half

    CRowPayload<kHalves> sourceDepths{numbering_, rows};
    CRowPayload<kHalves> sourceWs{numbering_, rows};
    // The registers that the shader language's register type PixelPair reads.
    CRowPayload<kHalves> pixelPairs{numbering_, rows};
    // Where the pixels lie in the triangle: for each EInterpolationMode, two registers for each
    // half.
    static constexpr uint32_t kInterpolationModes = 9;
    CRowPayload<kInterpolationModes, 2 * kHalves> barycentrics{numbering_, rows};

    // ---- What the state processor puts behind the payload

    CRegister samplePositions{numbering_};
    CRegister fogParameters{numbering_};
    // How an input changes across the triangle, by input and component.
    static constexpr uint32_t kAttributes = 32;
    CRegisterBlock<kAttributes, kComponents> attributes{numbering_};

    // ---- Values that the kernel computes once

    CRowPayload<kHalves> fogs{numbering_, rows};
    // Barycentric coordinates that the kernel has gathered or asked for: for each row, two
    // registers for each half.
    CRegisterBlock<kRows, 2 * kHalves> computedBarycentrics{numbering_};
    // One divided by the width, height and depth of the resource that most samples with texel
    // offsets read.
    CRegister reciprocalSize{numbering_};
    static constexpr uint32_t kNoResource = UINT32_MAX;
    uint32_t reciprocalSizeResource = kNoResource;
};

} // namespace Dovr3D
