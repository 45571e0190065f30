// The symbol table of compute shaders.
#pragma once

#include "dovr3d/base/create_object.h"
#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"

namespace Dovr3D {

class CVorn5_75ComputeShaderSymbolTable final : public CVorn4ChannelSerialShaderSymbolTable {
public:
    // Answers a table with one reference. Compute shaders have no outputs.
    static uint32_t Create(uint32_t rowCount, uint32_t registersPerValue,
        const SDeclaredRegisters& declared, uint32_t pointerCount, uint32_t groupMemoryCount,
        CVorn5_75ComputeShaderSymbolTable*& out) {
        return CreateObject(
            out, rowCount, registersPerValue, declared, pointerCount, groupMemoryCount);
    }
    CVorn5_75ComputeShaderSymbolTable(uint32_t rowCount, uint32_t registersPerValue,
        const SDeclaredRegisters& declared, uint32_t pointerCount, uint32_t groupMemoryCount)
        : CVorn4ChannelSerialShaderSymbolTable(rowCount, registersPerValue, declared),
          pointerCount_(pointerCount), groupMemoryCount_(groupMemoryCount) {}

    uint32_t Initialize() {
        const uint32_t result = CVorn4ChannelSerialShaderSymbolTable::Initialize();
        if (!Succeeded(result))
            return result;
        const bool hasRoom = pointerSurfaces.SetCount(pointerCount_) &&
                             pointerOffsets.SetCount(pointerCount_) &&
                             groupMemoryOffsets.SetCount(groupMemoryCount_);
        return hasRoom ? kSuccess : kOutOfMemory;
    }

    // ---- The payload

    // The thread's place in its group, by dimension, row and half.
    CRegisterBlock<3, kRows, kHalves> threadIdsInGroup{numbering_};
    CRowPayload<kHalves> threadIndicesInGroup{numbering_, rows};
    // On generation 6 this register holds the group's number and size and where its shared memory
    // begins.
    CRegister threadPayload{numbering_};
    // The start of each block of shared memory that the dispatch places: eight to a register, in
    // the order of their declaration.
    CRegisterMap<> groupMemoryOffsets{numbering_};

    // ---- The shader's pointers: a binding-table entry and an offset, by pointer, row and half

    CRegisterMap<kRows, kHalves> pointerSurfaces{numbering_};
    CRegisterMap<kRows, kHalves> pointerOffsets{numbering_};

    // ---- Values that the kernel keeps

    CRegister savedHeader{numbering_};
    CRegister barrierPayload{numbering_};

private:
    uint32_t pointerCount_;
    uint32_t groupMemoryCount_;
};

} // namespace Dovr3D
