// The symbol table of hull shaders, for the kernel of their control points as for those of the
// patch.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"

namespace Dovr3D {

// Headers take as many registers as a value: one in the control-point kernel, two in the others.
class CVorn7HullShaderSymbolTable final : public CVorn4ChannelParallelShaderSymbolTable {
public:
    // Answers a table with one reference. The inputs are those of all control points;
    // `controlPointReads` counts the outputs of all control points that a patch kernel may read.
    static uint32_t Create(uint32_t registersPerValue, const SDeclaredRegisters& declared,
        uint32_t controlPointReads, CVorn7HullShaderSymbolTable*& out) {
        return CreateObject(out, registersPerValue, declared, controlPointReads);
    }
    CVorn7HullShaderSymbolTable(
        uint32_t registersPerValue, const SDeclaredRegisters& declared, uint32_t controlPointReads)
        : CVorn4ChannelParallelShaderSymbolTable(registersPerValue, declared),
          controlPointReadCount_(controlPointReads) {}

    uint32_t Initialize() {
        const uint32_t result = CVorn4ChannelParallelShaderSymbolTable::Initialize();
        if (!Succeeded(result))
            return result;
        return controlPointReads.SetCount(controlPointReadCount_) ? kSuccess : kOutOfMemory;
    }

    // ---- The payload

    // Of the input control points, eight to a register, when it brings no inputs.
    CRegisterBlock<4> inputHandles{numbering_};
    uint32_t inputHandleRegisterCount = 0;

    // ---- Headers and values that the kernel keeps

    CRegister savedHeader{numbering_};
    CRegister urbHeader{numbering_};
    CRegister inputReadHeader{numbering_};
    CRegister loopFlag{numbering_};

    // ---- Kernels of the patch alone

    CRegisterBlock<2> patchHeader{numbering_};
    CRegisterMap<> controlPointReads{numbering_};

private:
    uint32_t controlPointReadCount_;
};

} // namespace Dovr3D
