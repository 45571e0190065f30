/*
 * Creates the symbol table of a compute kernel and fills in the parts that do not depend on the
 * generation. The table must exist first; the group-memory offsets then join the payload while it
 * is still open, and the virtual registers follow when it is closed.
 */
#include "dovr3d/compiler/kernels/programs/compute/compute_registers.h"

#include "dovr3d/compiler/backend/symbols/compute_symbol_table.h"
#include "dovr3d/compiler/kernels/programs/channel_registers.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/il/declared_extent.h"
#include "dovr3d/shaders/compute_shader.h"

namespace Dovr3D {

namespace {

using CSymbols = CVorn5_75ComputeShaderSymbolTable;

void LayoutPointers(const CShaderDecl& pointers, CSymbols& symbols) {
    // The loop runs to the highest index, and gaps get no registers. At 32 channels a declared
    // pointer takes 2 * 2 * 2 = 8, all for its surface before those for its offset.
    for (uint32_t pointer = 0; pointer < CountUpToHighest(pointers); ++pointer) {
        if (!pointers.IsDeclared(pointer))
            continue;
        for (auto* part : {&symbols.pointerSurfaces, &symbols.pointerOffsets}) {
            for (uint32_t row = 0; row < symbols.rows.GetCount(); ++row) {
                for (uint32_t half = 0; half < symbols.GetHalfCount(); ++half)
                    part->Set(symbols.TakeVirtualRegisters(), pointer, row, half);
            }
        }
    }
}

} // namespace

uint32_t CreateComputeSymbolTable(const CComputeShader& shader, uint32_t width, CSymbols*& out) {
    constexpr uint32_t kMostPointers = 1 << 16;
    const SComputeShaderInfo& info = shader.GetInfo();
    out = nullptr;
    // The table is sized by the highest index, so one pointer with a huge index would make it just
    // as large as many pointers.
    if (info.pointers.GetHighestIndex() >= kMostPointers)
        return kInvalidRequest;
    // Rows and halves are 1 and 1 for 8 channels, 1 and 2 for 16, and 2 and 2 for 32.
    return CSymbols::Create(width > 16 ? 2 : 1, width > 8 ? 2 : 1, CountDeclaredRegisters(shader),
        CountUpToHighest(info.pointers), CountUpToHighest(info.groupMemory), out);
}

uint32_t LayoutGroupMemoryOffsets(const SComputeShaderInfo& info, CSymbols& symbols) {
    constexpr uint32_t kOffsetsOfRegister = 8;
    // Read before the registers are taken, so it is the number of the first one.
    const uint32_t first = symbols.GetPayloadRegisterCount();
    uint32_t count = 0;
    for (const uint32_t block : info.groupMemory.GetDeclaredIndices()) {
        // Blocks that the dispatch does not place use up no slot. The ninth placed block has count
        // 8 and lands in first + 1; nine blocks take (9 + 7) / 8 = 2 registers.
        if (info.groupMemory.GetRecord(block).isPlacedAtDispatch)
            symbols.groupMemoryOffsets.Set(first + count++ / kOffsetsOfRegister, block);
    }
    const uint32_t registers = (count + kOffsetsOfRegister - 1) / kOffsetsOfRegister;
    symbols.TakePayloadRegisters(registers);
    return registers;
}

uint32_t LayoutComputeValues(const CComputeShader& shader, CSymbols& symbols) {
    symbols.savedHeader.Set(symbols.TakeVirtualRegisters());
    symbols.barrierPayload.Set(symbols.TakeVirtualRegisters());
    LayoutPointers(shader.GetInfo().pointers, symbols);
    LayoutStagingValues(symbols);
    // This step comes last and is the only one here that can be refused.
    return LayoutShaderValues(shader, symbols);
}

} // namespace Dovr3D
