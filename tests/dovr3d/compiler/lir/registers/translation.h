// A translator's surroundings while it works on one instruction: symbol table, registers, scope and
// the list that the low-level instructions go to.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_pool.h"
#include "dovr3d/compiler/lir/registers/register_scope.h"
#include "dovr3d/compiler/lir/registers/temporary_register.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

// Builds its parts in the order in which they depend on each other: the symbol table comes first,
// the registers refer to it, and the scope refers to the registers, the list and the instruction.
class CTranslation {
public:
    // Numbers below this one are payload, so a test can use them, such as 20, for values that the
    // pool does not own.
    static constexpr uint32_t kFirstPoolRegister = 30;

    explicit CTranslation(uint32_t rows, uint32_t halves) {
        EXPECT_EQ(CVorn4PixelShaderSymbolTable::Create(rows, halves, {}, symbols_), kSuccess);
        // Must come before the pool is taken, as it makes the pool's first register number 30.
        symbols_->TakePayloadRegisters(kFirstPoolRegister);
        symbols_->SetPool(symbols_->TakeVirtualRegisters(256));
        EXPECT_EQ(CVorn4LIRInstructionList::Create(pool_, list_), kSuccess);
        // A half is 8 channels, so two halves give a width of 16.
        registers_.emplace(
            *symbols_, SPlatformDescriptor{.renderCoreGeneration = kGeneration7}, halves * 8);
        scope_.emplace(*registers_, *list_, instruction_);
    }
    ~CTranslation() {
        SafeRelease(list_);
        SafeRelease(symbols_);
    }
    // A copy would release the same list and symbol table a second time.
    CTranslation(const CTranslation&) = delete;

    CTranslatorRegisters& GetRegisters() { return *registers_; }
    CVorn4LIRInstructionList& GetList() { return *list_; }
    CChannelSerialRegisterScope& GetScope() { return *scope_; }

private:
    // Declared first and so destroyed last, after the list that was created from it.
    CLIRPool pool_;
    CVorn4PixelShaderSymbolTable* symbols_ = nullptr;
    CVorn4LIRInstructionList* list_ = nullptr;
    CShaderInstruction instruction_;
    std::optional<CTranslatorRegisters> registers_;
    std::optional<CChannelSerialRegisterScope> scope_;
};

} // namespace Dovr3D
