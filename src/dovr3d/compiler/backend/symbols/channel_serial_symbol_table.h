// What the symbol tables of pixel and compute shaders have in common.
//
// Their kernels keep each component of a value in registers of its own, one channel an element. A
// dispatch of 32 channels has two rows of 16, which are computed one after the other; a row of 16
// channels has two halves, a register each.
#pragma once

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"

namespace Dovr3D {

// Counts the rows of a dispatch and knows the selected one. A kernel may also be translated once
// for each row: its table then has one row, and whoever asks for the payload gets that of the row
// selected.
class CDispatchRows {
public:
    static constexpr uint32_t kMostRows = 2;

    explicit CDispatchRows(uint32_t count) : count_(count < kMostRows ? count : kMostRows) {}

    uint32_t GetCount() const { return count_; }
    void UseOneAtATime() {
        isOneAtATime_ = true;
        count_ = 1;
    }
    void Select(uint32_t row) { selected_ = row; }
    uint32_t GetSelected() const { return selected_; }
    uint32_t MapToPayload(uint32_t row) const { return isOneAtATime_ ? selected_ : row; }

private:
    uint32_t count_;
    uint32_t selected_ = 0;
    bool isOneAtATime_ = false;
};

// Registers of the payload that each row has for itself. The kernel program sets those of all rows.
template <uint32_t... Extents>
class CRowPayload {
public:
    CRowPayload(const SRegisterNumbering& numbering, const CDispatchRows& rows)
        : rows_(rows), registers_(numbering) {}

    template <class... Indices>
    uint32_t Get(uint32_t row, Indices... indices) const {
        return registers_.Get(rows_.MapToPayload(row), indices...);
    }
    template <class... Indices>
    void Set(uint32_t reg, uint32_t row, Indices... indices) {
        registers_.Set(reg, row, indices...);
    }

private:
    const CDispatchRows& rows_;
    CRegisterBlock<CDispatchRows::kMostRows, Extents...> registers_;
};

class CVorn4ChannelSerialShaderSymbolTable : public CVorn4ShaderSymbolTable {
public:
    static constexpr uint32_t kComponents = 4;
    static constexpr uint32_t kRows = CDispatchRows::kMostRows;
    static constexpr uint32_t kHalves = 2;

    CDispatchRows rows;
    uint32_t GetHalfCount() const { return GetRegistersPerValue(); }

    // ---- The registers of the shader, by number, component, row and half

    CRegisterMap<kComponents, kRows, kHalves> inputs{numbering_};
    CRegisterMap<kComponents, kRows, kHalves> outputs{numbering_};
    // Places the temporaries, all in a row: the halves of a value first, then rows, components and
    // temporaries.
    void SetTemporaries(uint32_t firstRegister, uint32_t count) {
        firstTemporary_ = firstRegister;
        temporaryCount_ = count;
    }
    uint32_t GetTemporary(uint32_t index, uint32_t component, uint32_t row, uint32_t half) const {
        if (index >= temporaryCount_ || component >= kComponents || row >= kRows ||
            half >= GetHalfCount())
            return 0;
        const uint32_t value = (index * kComponents + component) * kRows + row;
        return ValidRegister(firstTemporary_ + value * GetHalfCount() + half);
    }
    // The shader's predicate register, a flag register for each component and row.
    CRegisterBlock<kComponents, kRows> predicates{numbering_};

    // ---- Where translators put the operands of one instruction, by operand, component, row and
    // half

    static constexpr uint32_t kOperands = 9;
    CRegisterBlock<kOperands, kComponents, kRows, kHalves> sources{numbering_};
    CRegisterBlock<kOperands, kComponents, kRows, kHalves> results{numbering_};
    // The flag registers for instructions, by use and row. The first carries the instruction's
    // predicate.
    CRegisterBlock<14, kRows> flags{numbering_};
    // The registers for computed indices, by use, row and half.
    static constexpr uint32_t kIndices = 6;
    CRegisterBlock<kIndices, kRows, kHalves> indices{numbering_};
    // The addresses of the inputs that an index may pick, by part, row and half.
    CRegisterBlock<2, kRows, kHalves> inputLookup{numbering_};
    // The message headers that go with the indices, where scratch memory needs one of its own.
    CRegisterBlock<kIndices - 1> indexHeaders{numbering_};

    // ---- Registers for temporaries of the translator, taken and given back by the register scope

    static constexpr uint32_t kPoolRegisters = 256;
    void SetPool(uint32_t firstRegister) { firstPoolRegister_ = firstRegister; }
    // Answers 0 past the pool.
    uint32_t GetPoolRegister(uint32_t index) const {
        return index < kPoolRegisters ? firstPoolRegister_ + index : 0;
    }
    // Answers an index past the pool for a register that isn't part of it.
    uint32_t FindInPool(uint32_t reg) const { return reg - firstPoolRegister_; }

    // ---- The payload of each row

    // The header of a row names the channels that run, and in pixel shaders where their pixels lie.
    CRowPayload<> rowHeaders{numbering_, rows};

protected:
    // There are two rows at most, with one or two registers for each value.
    CVorn4ChannelSerialShaderSymbolTable(
        uint32_t rowCount, uint32_t registersPerValue, const SDeclaredRegisters& declared)
        : CVorn4ShaderSymbolTable(registersPerValue, declared.indexedArrays), rows(rowCount),
          declared_(declared) {}

    uint32_t Initialize() {
        const uint32_t result = CVorn4ShaderSymbolTable::Initialize();
        if (!Succeeded(result))
            return result;
        return inputs.SetCount(declared_.inputs) && outputs.SetCount(declared_.outputs)
                   ? kSuccess
                   : kOutOfMemory;
    }

private:
    SDeclaredRegisters declared_;
    uint32_t firstTemporary_ = 0;
    uint32_t temporaryCount_ = 0;
    uint32_t firstPoolRegister_ = 0;
};

} // namespace Dovr3D
