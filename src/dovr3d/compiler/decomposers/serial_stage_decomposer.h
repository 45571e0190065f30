// What the decomposers of pixel and compute shaders share: a dispatch is one row of channels or
// two, with an instruction for each, and a value has a register for each half of a row.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"
#include "dovr3d/compiler/decomposers/stage_decomposer.h"
#include "dovr3d/compiler/translators/serial/serial_translator.h"

namespace Dovr3D {

class CVorn7CommonSyncInstruction;

class CSerialStageDecomposer : public CStageDecomposer {
public:
    uint32_t Initialize() { return CreateTranslator(translator_); }

protected:
    using CSymbols = CVorn4ChannelSerialShaderSymbolTable;

    // The setup's symbol table is a channel-serial one.
    CSerialStageDecomposer(const SDecomposerSetup& setup, CShader& shader)
        : CStageDecomposer(setup, shader, EChannelLayout::Serial),
          table_(static_cast<const CSymbols&>(setup.symbols)) {}

    // Calls emit(builder, row) for each row, with a builder for the row's channels.
    template <class Emit>
    void ForEachRow(const CLirBuilder& b, Emit emit) const {
        for (uint32_t row = 0; row < table_.rows.GetCount(); ++row)
            emit(b.Quarter(row * CSymbols::kHalves), row);
    }
    // A value in one of the table's blocks, with a register for each half.
    template <class Block, class... Indices>
    SLirOperand Value(const Block& block, Indices... indices) const {
        SLirOperand value;
        for (uint32_t half = 0; half < table_.GetHalfCount(); ++half)
            value.AddRegister(block.Get(indices..., half));
        return value;
    }
    SLirOperand ThreadHeader() const { return Reg(table_.threadHeader.Get()); }
    SLirOperand Flag(uint32_t use, uint32_t row) const { return Reg(table_.flags.Get(use, row)); }

    // Has `sync` wait for what the thread has written to the shader's views, and perhaps to the
    // memory of its group.
    void FenceViews(CVorn7CommonSyncInstruction& sync, bool fencesGroupMemory = false) const;

    // The translator, whose ways to the operands serve the instructions that are the stage's own,
    // too.
    CVorn4ChannelSerialShaderDecomposer* translator_ = nullptr;

private:
    const CSymbols& table_;
};

} // namespace Dovr3D
