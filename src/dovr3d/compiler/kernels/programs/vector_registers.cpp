/*
 * Hands out virtual registers to what a shader declares and to the working sets of the later
 * compile steps. Registers are given in the order of the calls, so moving a line renumbers what
 * follows. Generation 6 gets scratch memory for outputs reached by an index, where later
 * generations get lookup registers.
 */
#include "dovr3d/compiler/kernels/programs/vector_registers.h"

#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

uint32_t LayoutShaderVectors(
    const CShader& shader, uint32_t generation, CVorn4ChannelParallelShaderSymbolTable& symbols) {
    const SShaderData& data = shader.GetData();
    for (uint32_t reg = 0; reg < symbols.temporaries.GetCount(); ++reg) {
        // Temporaries that are not declared get no register.
        if (data.temporaries.IsDeclared(reg))
            symbols.temporaries.Set(symbols.TakeVirtualRegisters(), reg);
    }
    for (const uint32_t reg : data.outputs.GetDeclaredIndices())
        symbols.outputs.Set(symbols.TakeVirtualRegisters(), reg);

    const bool indexesRegisters = generation != kGeneration6;
    // Outputs that are written by an index lie in scratch memory. One vector more than there are
    // outputs takes what is written with an index that no output has.
    if (!indexesRegisters && data.outputs.HasIndexable())
        symbols.scratch.indexedOutputs = data.outputs.GetHighestIndex() + 2;
    if (indexesRegisters && NeedsInputLookup(data))
        symbols.inputLookup.TakeAll(symbols);
    if (indexesRegisters && NeedsOutputLookup(data))
        symbols.outputLookup.TakeAll(symbols);

    const uint32_t result = LayoutIndexedArrays(shader, 1, symbols);
    for (const uint32_t array : data.indexedTemporaries.GetDeclaredIndices()) {
        const SIndexedTempDeclType& record = data.indexedTemporaries.GetRecord(array);
        // Once the layout of the arrays has failed, none gets registers. Arrays that are not
        // marked for registers are passed over, as are all of them on generation 6.
        if (Succeeded(result) && indexesRegisters && record.isInRegisters)
            symbols.indexedArrays.Set(symbols.TakeVirtualRegisters(record.size), array);
    }
    return result;
}

void LayoutStagingVectors(CVorn4ChannelParallelShaderSymbolTable& symbols) {
    symbols.trace.TakeAll(symbols);
    symbols.sources.TakeAll(symbols);
    symbols.results.TakeAll(symbols);
    symbols.flags.TakeAll(symbols);
    symbols.indices.TakeAll(symbols);
    symbols.TakeSpareRegisters();
    symbols.predicate.TakeAll(symbols);
    symbols.activeChannel.TakeAll(symbols);
}

} // namespace Dovr3D
