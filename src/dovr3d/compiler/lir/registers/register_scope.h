// What the temporaries of one translated instruction belong to.
//
// A channel-serial translator makes a scope when it begins an instruction of the shader, and after
// it the temporaries that the instruction needs. The scope tells them for which part of the
// dispatch code is being made, hands out their registers and takes the low-level instructions that
// they add. It remembers the first failure: from then on nothing is taken any more, and every walk
// ends.
//
// Code for all channels is made in a walk over the rows of the dispatch, and within it over the
// components that the instruction writes:
//
//     for (scope.BeginRows(isSplit); scope.IsRowValid(); scope.NextRow()) {
//         for (scope.BeginColumns(writeMask); scope.IsColumnValid(); scope.NextColumn()) {
//             // ... GetCurrentRow(), GetCurrentHalf(), GetCurrentColumn()
//         }
//     }
//
// A walk runs to its end: it must not be left by a break. Walks within walks make one pass, for the
// place at which the outer one stands.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/lir/registers/translator_registers.h"
#include "services/result.h"

namespace Dovr3D {

class CShaderInstruction;
class CTemporaryRegister;

class CChannelSerialRegisterScope {
public:
    CChannelSerialRegisterScope(CTranslatorRegisters& registers, CVorn4LIRInstructionList& list,
        const CShaderInstruction& instruction)
        : registers_(registers), list_(list), instruction_(instruction) {
        registers_.SetActiveScope(*this);
    }
    ~CChannelSerialRegisterScope() { registers_.ClearActiveScope(*this); }
    CChannelSerialRegisterScope(const CChannelSerialRegisterScope&) = delete;
    CChannelSerialRegisterScope& operator=(const CChannelSerialRegisterScope&) = delete;

    CTranslatorRegisters& GetRegisters() const { return registers_; }
    const CVorn4ChannelSerialShaderSymbolTable& GetSymbols() const {
        return registers_.GetSymbols();
    }
    CVorn4LIRInstructionList& GetList() const { return list_; }
    const CShaderInstruction& GetInstruction() const { return instruction_; }

    // ---- The result of the translation so far

    uint32_t GetResult() const { return result_; }
    bool HasSucceeded() const { return Succeeded(result_); }
    // Takes over a result; answers whether nothing has failed so far.
    bool Report(uint32_t result) {
        if (HasSucceeded())
            result_ = result;
        return HasSucceeded();
    }
    // Appends an instruction to the list and takes over its first reference.
    bool Append(CVorn4LIRInstruction* instruction);
    // Makes a builder that appends to the scope's list and reports to it.
    CLirBuilder MakeBuilder(const SLirForm& form) {
        return {list_, registers_.GetPlatformDescriptor(), form, result_};
    }

    // ---- Rows. In split mode each instruction covers eight channels, and the walk stops twice at
    // each row: once for each half. No caller reaches this: CSerialEmitter::InHalves splits by
    // itself.

    void BeginRows(bool isSplit);
    // Walks over row 0 alone when the temporary has no other. No caller reaches this, nor the next
    // function.
    void BeginRowsFor(const CTemporaryRegister& temporary, bool isSplit);
    // Visits one row alone. Within another walk it makes a pass unless that walk stands at this
    // very row: what joins the rows comes after the last of them.
    void BeginAtRow(uint32_t row, bool isSplit);
    bool IsRowValid();
    void NextRow();

    bool IsSplit() const { return splitDepth_ != 0; }
    uint32_t GetCurrentRow() const { return row_; }
    uint32_t GetCurrentHalf() const { return half_; }
    // The number of the eight channels with which an instruction made here begins.
    uint32_t GetQuarter() const { return half_ + 2 * row_; }

    // ---- Columns: the components whose bit is set in the mask

    void BeginColumns(uint32_t mask);
    bool IsColumnValid();
    void NextColumn();
    uint32_t GetCurrentColumn() const { return column_; }

    // ---- Registers and slots, for the temporaries alone. These answer CTranslatorRegisters::kNone
    // after a failure.

    uint32_t TakeRegister() {
        return HasSucceeded() ? Check(registers_.TakeRegister()) : CTranslatorRegisters::kNone;
    }
    uint32_t TakeHighRegister() {
        return HasSucceeded() ? Check(registers_.TakeHighRegister()) : CTranslatorRegisters::kNone;
    }
    uint32_t TakeSymbolSlot() {
        return HasSucceeded() ? Check(registers_.TakeSymbolSlot()) : CTranslatorRegisters::kNone;
    }

private:
    static constexpr uint32_t kColumns = 4;

    uint32_t Check(uint32_t taken) {
        if (taken == CTranslatorRegisters::kNone)
            Report(kInvalidRequest);
        return taken;
    }
    void OpenRows(bool isSplit);
    // Answers the first column of the mask from `first` on, or a number past the last column when
    // there is none.
    uint32_t FindColumn(uint32_t first) const;

    CTranslatorRegisters& registers_;
    CVorn4LIRInstructionList& list_;
    const CShaderInstruction& instruction_;
    uint32_t result_ = kSuccess;

    uint32_t rowDepth_ = 0;   // walks that were begun and have not ended
    uint32_t splitDepth_ = 0; // how many of them are in split mode
    uint32_t row_ = 0;
    uint32_t half_ = 0;
    uint32_t rowMask_ = 0;
    bool endsRowWalk_ = false;

    uint32_t columnDepth_ = 0;
    uint32_t column_ = 0;
    uint32_t columnMask_ = 0;
    bool endsColumnWalk_ = false;
};

} // namespace Dovr3D
