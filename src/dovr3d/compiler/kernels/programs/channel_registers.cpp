/*
 * Deals out virtual registers to the values of a shader and to the working values of the
 * decomposer and translator. Both layout functions draw on the same symbol table, so the order in
 * which they are called decides the register numbers. Inputs and outputs get their registers value
 * by value, while the temporaries and the pool are each taken as one block.
 */
#include "dovr3d/compiler/kernels/programs/channel_registers.h"

#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

namespace {

using CSymbols = CVorn4ChannelSerialShaderSymbolTable;

// Gives a value its registers. Its halves are neighbours.
template <class Block, class... Indices>
void TakeValue(CSymbols& symbols, Block& block, Indices... indices) {
    for (uint32_t row = 0; row < symbols.rows.GetCount(); ++row) {
        for (uint32_t half = 0; half < symbols.GetHalfCount(); ++half)
            block.Set(symbols.TakeVirtualRegisters(), indices..., row, half);
    }
}

template <class Block>
void TakeVector(CSymbols& symbols, Block& block, uint32_t index) {
    for (uint32_t component = 0; component < CSymbols::kComponents; ++component)
        TakeValue(symbols, block, index, component);
}

} // namespace

// At 32 channels, with two rows of two halves, the result is 4 * 2 * 2 = 16; at 8 channels it is
// 4.
uint32_t GetVectorSize(const CSymbols& symbols) {
    return CSymbols::kComponents * symbols.rows.GetCount() * symbols.GetHalfCount();
}

uint32_t LayoutShaderValues(const CShader& shader, CSymbols& symbols) {
    // This limit keeps the numbers of the registers within 32 bits.
    constexpr uint32_t kMostTemporaries = 1 << 20;
    const SShaderData& data = shader.GetData();
    const SDeclaredRegisters declared = CountDeclaredRegisters(shader);
    // The test comes before any register is taken. It looks at the highest index and not at the
    // number of declarations, so a single temporary with a large index is enough to be refused.
    if (data.temporaries.GetHighestIndex() >= kMostTemporaries)
        return kInvalidRequest;

    for (const uint32_t reg : data.inputs.GetDeclaredIndices())
        TakeVector(symbols, symbols.inputs, reg);
    // Each temporary has room for two rows.
    const uint32_t temporarySize = CSymbols::kComponents * CSymbols::kRows * symbols.GetHalfCount();
    // The stride does not follow the row count: with one row of two halves a temporary still takes
    // 4 * 2 * 2 = 16 registers, where GetVectorSize answers 8.
    symbols.SetTemporaries(
        symbols.TakeVirtualRegisters(declared.temporaries * temporarySize), declared.temporaries);
    for (const uint32_t reg : data.outputs.GetDeclaredIndices())
        TakeVector(symbols, symbols.outputs, reg);
    symbols.predicates.TakeAll(symbols);

    // The size is in registers and covers whole vectors: 3 outputs at 16 channels need 3 * 8 = 24.
    if (data.outputs.HasIndexable())
        symbols.scratch.indexedOutputs = declared.outputs * GetVectorSize(symbols);
    return LayoutIndexedArrays(shader, GetVectorSize(symbols), symbols);
}

void LayoutStagingValues(CSymbols& symbols) {
    symbols.trace.TakeAll(symbols);
    for (uint32_t operand = 0; operand < CSymbols::kOperands; ++operand) {
        TakeVector(symbols, symbols.sources, operand);
        TakeVector(symbols, symbols.results, operand);
    }
    symbols.flags.TakeAll(symbols);
    // An index is one value without components, so it takes a quarter of what a source or result
    // takes.
    for (uint32_t use = 0; use < CSymbols::kIndices; ++use)
        TakeValue(symbols, symbols.indices, use);
    symbols.TakeSpareRegisters();
    symbols.activeChannel.TakeAll(symbols);
    symbols.SetPool(symbols.TakeVirtualRegisters(CSymbols::kPoolRegisters));
}

} // namespace Dovr3D
