// The symbol table of hull shaders, for the kernel of their control points as for those of the
// patch.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"

namespace Dovr3D {

// Headers take as many registers as a value: one in the control-point kernel, two in the others.
class CVorn7HullShaderSymbolTable final : public CVorn4ChannelParallelShaderSymbolTable {
public:
    // Answers a table with one reference. The inputs are those of all control points.
    static uint32_t Create(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        CVorn7HullShaderSymbolTable*& out) {
        return CreateObject(out, registersPerValue, declared);
    }
    CVorn7HullShaderSymbolTable(uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ChannelParallelShaderSymbolTable(registersPerValue, declared) {}
    using CVorn4ChannelParallelShaderSymbolTable::Initialize;

    // ---- The payload

    // The first register with the handles of the input control points, if the payload brings no
    // inputs, and how many there are.
    CRegister inputHandles{numbering_};
    uint32_t inputHandleRegisterCount = 0;
    // A copy of the thread's header as it came, behind what the hardware brings.
    CRegister savedHeader{numbering_};

    // ---- Values that the kernel keeps

    // The number of the control point that is being computed. It also counts beyond the last one,
    // which the number that the shader sees never does.
    CRegister controlPointIndex{numbering_};
    // The outputs that a phase with several instances has written.
    CRegister writtenOutputs{numbering_};
};

} // namespace Dovr3D
