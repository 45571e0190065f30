/*
 * Fills the registers that a channel-parallel kernel may read before the shader writes them.
 * Temporaries and outputs get a default vector, and an index that needs it gets a byte table that
 * turns register numbers into places in a packed row. The tables are worked out while compiling
 * and reach the kernel as immediate moves.
 */
#include "dovr3d/compiler/decomposers/vector_prologue.h"

#include <array>

#include "dovr3d/compiler/backend/symbols/channel_parallel_symbol_table.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/lir/vector_float.h"
#include "dovr3d/shaders/shader_data.h"

namespace Dovr3D {

namespace {

// Writes a table with a byte for each register: its place in the row, or `elsewhere` for a register
// that is not in the row.
template <class IsInRow>
void EmitLookupTable(const CLirBuilder& b, const CRegisterBlock<2>& table, uint32_t count,
    uint32_t elsewhere, IsInRow isInRow) {
    constexpr uint32_t kBytesPerComponent = 4;
    constexpr uint32_t kComponents = 4;
    std::array<uint32_t, 2 * kComponents> words{};
    static_assert(
        words.size() * kBytesPerComponent == CVorn4ChannelParallelShaderSymbolTable::kMostLookups);
    // A count above 32 is reported and nothing is written, since it would run past the end of
    // `words`.
    if (!b.Report(count <= words.size() * kBytesPerComponent ? kSuccess : kInvalidRequest))
        return;
    // `place` moves on only for registers in the row. With 0, 2 and 3 in it and `elsewhere` 0, the
    // bytes are 0, 0, 1, 2 and the first word is 0x02010000.
    for (uint32_t index = 0, place = 0; index < count; ++index) {
        words[index / kBytesPerComponent] |= (isInRow(index) ? place++ : elsewhere)
                                             << 8 * (index % kBytesPerComponent);
    }
    // Only words that hold an entry are written: a count of 5 takes two moves, into the first two
    // components of the first register.
    for (uint32_t word = 0; word * kBytesPerComponent < count; ++word) {
        b.Alu(EParallelOpcode::MOV_I,
            Reg(table.Get(word / kComponents)).Masked(1 << word % kComponents), Int(words[word]));
    }
    b.Join(ECommonOpcode::MULTIJOINREG, Regs({table.Get(0), table.Get(1)}),
        {Reg(table.Get(0)), Reg(table.Get(1))});
}

} // namespace

void EmitDefaultVectors(const CLirBuilder& b, const SShaderData& shader,
    const CVorn4ChannelParallelShaderSymbolTable& symbols) {
    // Zero and 1.0 both have an exact packed form, so the result is dereferenced without a test
    // and one move sets all four components.
    const SLirOperand vector =
        Bits(*PackVectorFloatImmediate({0, 0, 0, std::bit_cast<uint32_t>(1.0f)}));
    for (uint32_t reg = 0; reg < symbols.temporaries.GetCount(); ++reg) {
        if (shader.temporaries.IsDeclared(reg))
            b.Alu(EParallelOpcode::VFMOV_I, Reg(symbols.temporaries.Get(reg)), vector);
    }
    for (const uint32_t reg : shader.outputs.GetDeclaredIndices())
        b.Alu(EParallelOpcode::VFMOV_I, Reg(symbols.outputs.Get(reg)), vector);
}

// Without gaps an index is already its place in the row. Inputs 0, 1, 2 give 2 + 1 == 3 and need
// no table; inputs 0 and 2 give 3 != 2 and need one.
bool NeedsInputLookup(const SShaderData& shader) {
    return shader.inputs.HasIndexable() &&
           shader.inputs.GetHighestIndex() + 1 != shader.inputs.GetCount();
}

// Gaps don't matter here: the output row holds only the indexable outputs, so even outputs
// declared without gaps can differ from their places.
bool NeedsOutputLookup(const SShaderData& shader) {
    return shader.outputs.HasIndexable();
}

void EmitLookupTables(const CLirBuilder& b, const SShaderData& shader,
    const CVorn4ChannelParallelShaderSymbolTable& symbols) {
    const CShaderInputDecl& inputs = shader.inputs;
    const CShaderOutputDecl& outputs = shader.outputs;
    if (NeedsInputLookup(shader)) {
        EmitLookupTable(b, symbols.inputLookup, inputs.GetHighestIndex() + 1, 0,
            [&](uint32_t reg) { return inputs.IsDeclared(reg); });
    }
    if (NeedsOutputLookup(shader)) {
        const auto isIndexable = [&](uint32_t reg) {
            return outputs.IsDeclared(reg) && outputs.GetRecord(reg).isIndexable;
        };
        // The row's length is one past its last place and marks outputs outside it. If 1 and 2 of
        // outputs 0 to 3 are indexable, the table reads 2, 0, 1, 2.
        uint32_t rowLength = 0;
        for (const uint32_t reg : outputs.GetDeclaredIndices())
            rowLength += isIndexable(reg);
        EmitLookupTable(b, symbols.outputLookup,
            symbols.CountOutputLookups(outputs.GetHighestIndex()), rowLength, isIndexable);
    }
}

} // namespace Dovr3D
