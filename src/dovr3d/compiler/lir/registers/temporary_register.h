// Stands for one register of a shader while its instructions are translated for the channels of a
// pixel or compute kernel: four components, each in one or two hardware registers for each row of
// the dispatch.
//
// The registers themselves stand in a slot of the translator's; this object names the slot, takes
// registers through its owner, the register scope, when it is written first, and gives them back
// when it ends. A component lives either joined, as one value of all channels, or split into two
// halves; the object notes which, and emits the instructions that change one form into the other.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_operand.h"

namespace Dovr3D {

class CChannelSerialRegisterScope;

class CTemporaryRegister {
public:
    static constexpr uint32_t kNoRegister = 0xFFFFFFFF;

    struct SShape {
        uint8_t rows = 1;
        uint8_t columns = 1;
        uint8_t halves = 1;
    };

    // Makes four components, in the owner's rows and halves.
    explicit CTemporaryRegister(CChannelSerialRegisterScope& owner);
    CTemporaryRegister(CChannelSerialRegisterScope& owner, const SShape& shape);
    // Makes one component, in the owner's rows and halves. No caller reaches this.
    struct SScalar {};
    CTemporaryRegister(CChannelSerialRegisterScope& owner, SScalar);
    // Makes four components, each a flag for every row.
    struct SFlags {};
    CTemporaryRegister(CChannelSerialRegisterScope& owner, SFlags);
    // Makes one register a row, of which every channel reads the same element.
    // No caller reaches this.
    struct SScalarOneHalf {};
    CTemporaryRegister(CChannelSerialRegisterScope& owner, SScalarOneHalf);
    // Makes a temporary of registers that somebody else owns: SetRegister names them.
    struct SPreassigned {
        uint8_t halves = 1;
    };
    CTemporaryRegister(CChannelSerialRegisterScope& owner, const SPreassigned& preassigned);
    ~CTemporaryRegister();
    CTemporaryRegister(const CTemporaryRegister&) = delete;
    CTemporaryRegister& operator=(const CTemporaryRegister&) = delete;

    CChannelSerialRegisterScope& GetOwner() const { return owner_; }
    uint32_t GetRows() const { return shape_.rows; }
    uint32_t GetColumns() const { return shape_.columns; }
    uint32_t GetHalves() const { return shape_.halves; }

    // ---- Taking and giving back registers

    // Allocate and AllocateHigh take fresh registers for the temporary. AllocateHigh takes them
    // from the end of the pool, where flags are.
    void Allocate();
    void AllocateHigh();
    // Gives back the registers that the temporary owns, and leaves those of others in their joined
    // form.
    void Release();
    bool IsAssigned() const { return assignment_ != EAssignment::None; }
    bool IsAllocatedHigh() const { return assignment_ == EAssignment::High; }

    // ---- A constant in place of registers

    void SetConstant(const uint32_t (&values)[4]);
    // Sets a component of the constant. Ignores a fifth component.
    void SetComponentValue(uint32_t column, uint32_t value);
    bool IsConstant() const { return isConstant_; }
    // A component of the constant; 0 for a fifth one.
    uint32_t GetComponentValue(uint32_t column) const {
        return column < 4 ? componentValues_[column] : 0;
    }

    // ---- One element for all channels

    bool IsScalar() const { return isScalar_; }
    uint32_t GetElementOffset() const { return elementOffset_; }
    void SetElementOffset(uint32_t element) { elementOffset_ = element; }

    // ---- Registers. Indices past the shape mean its last row, column or half.

    uint32_t GetRegister(uint32_t row, uint32_t column, uint32_t half) const;
    // Names a register that somebody else owns. Ignores indices past the shape.
    void SetRegister(uint32_t row, uint32_t column, uint32_t half, uint32_t reg);
    // The row and column at which the owner's walks stand now.
    uint32_t GetCurrentRow() const;
    uint32_t GetCurrentColumn() const;
    uint32_t GetRegisterAtCurrentRow(uint32_t column, uint32_t halfOffset = 0) const;
    uint32_t GetRegisterAtCurrent(uint32_t halfOffset = 0) const;
    // How many registers a component has for one instruction: 1 while it is split.
    uint32_t GetEffectiveHalves(uint32_t row, uint32_t column) const;
    uint32_t GetEffectiveHalvesAtCurrent() const;

    // ---- Operands for the builder: a component in the owner's current row

    // Names the operand's registers, which somebody else owns.
    void Bind(uint32_t column, const SLirOperand& registers);
    // Answers the component's constant, registers or flag, inverted where that is meant, and
    // kNoOperand if it has none of them.
    SLirOperand GetOperand(uint32_t column) const;

    // ---- Joined and split form. No caller reaches this: CSerialEmitter::InHalves splits by
    // itself.

    bool IsNeverSplit() const { return isNeverSplit_; }
    bool IsSplit(uint32_t row, uint32_t column) const;
    bool IsSplitAtCurrent() const { return IsSplit(GetCurrentRow(), GetCurrentColumn()); }
    // Notes that an instruction writes the component in the form in which the owner works now.
    void UpdateSplit(uint32_t row, uint32_t column);
    // Has split halves take registers of their own, so that the joined ones keep their value.
    void UseAlternateSymbol() { usesAlternateSlot_ = true; }
    bool HasAlternateSymbol() const { return usesAlternateSlot_; }
    // Brings the component into the form in which the owner works now. Takes registers first if
    // there are none.
    void EnsureForm(uint32_t column);
    void JoinAll();

    // Whether the flag held here is meant inverted.
    bool IsInverted() const { return isInverted_; }
    void SetInverted(bool isInverted) { isInverted_ = isInverted; }

    // ---- Use as the result of a shader's instruction

    // Names the destination that takes the result, and the predicate under which it is written, if
    // any.
    void TieToDestination(uint32_t destination, const CTemporaryRegister* predicate) {
        destination_ = destination;
        predicate_ = predicate;
    }
    uint32_t GetDestination() const { return destination_; }
    const CTemporaryRegister* GetPredicate() const { return predicate_; }
    // The components that hold a value for the destination.
    uint32_t GetWrittenMask() const { return writtenMask_; }
    void MarkWritten(uint32_t column) { writtenMask_ |= 1u << column; }

private:
    enum class EAssignment : uint8_t { None, Low, High };

    void Assign(EAssignment assignment);
    bool CanSplit() const { return !isNeverSplit_ && shape_.halves > 1; }
    void Split(uint32_t row, uint32_t column);
    void Join(uint32_t row, uint32_t column);
    uint32_t GetSplitBit(uint32_t row, uint32_t column) const;
    void GiveBackRegisters(uint32_t slot);

    CChannelSerialRegisterScope& owner_;
    SShape shape_;
    uint32_t slot_;
    // The slot of the registers that UseAlternateSymbol asks for, taken with the first split.
    uint32_t alternateSlot_ = kNoRegister;
    uint8_t splitMask_ = 0; // bit row * 4 + column
    EAssignment assignment_ = EAssignment::None;
    bool ownsRegisters_ = false;
    bool usesAlternateSlot_ = false;
    bool isConstant_ = false;
    bool isScalar_ = false;
    bool isNeverSplit_ = false;
    bool isInverted_ = false;
    uint32_t elementOffset_ = 0;
    uint32_t componentValues_[4] = {};
    uint32_t destination_ = 0;
    uint32_t writtenMask_ = 0;
    const CTemporaryRegister* predicate_ = nullptr;
};

} // namespace Dovr3D
