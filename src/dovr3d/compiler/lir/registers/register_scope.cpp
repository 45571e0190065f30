/*
 * Keeps the place at which the code for one shader instruction is being made: row, half and
 * column. The outermost walk moves that place and the walks inside it borrow it, so depth counters
 * tell the two apart. A walk is closed by the validity check that answers false, not by the step
 * before it, which is why leaving a walk early would spoil the counters for the next one.
 */
#include "dovr3d/compiler/lir/registers/register_scope.h"

#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/registers/temporary_register.h"

namespace Dovr3D {

bool CChannelSerialRegisterScope::Append(CVorn4LIRInstruction* instruction) {
    return Report(list_.Append(instruction));
}

void CChannelSerialRegisterScope::BeginRows(bool isSplit) {
    if (rowDepth_ == 0) {
        rowMask_ = (1u << CDispatchRows::kMostRows) - 1;
        row_ = 0;
    }
    OpenRows(isSplit);
}

void CChannelSerialRegisterScope::BeginRowsFor(const CTemporaryRegister& temporary, bool isSplit) {
    if (rowDepth_ == 0 && temporary.GetRows() == 1)
        BeginAtRow(0, isSplit);
    else
        BeginRows(isSplit);
}

void CChannelSerialRegisterScope::BeginAtRow(uint32_t row, bool isSplit) {
    const bool isNested = rowDepth_ != 0;
    if (!isNested) {
        rowMask_ = 1u << row;
        row_ = row;
    }
    OpenRows(isSplit);
    endsRowWalk_ = isNested && row_ == row;
}

void CChannelSerialRegisterScope::OpenRows(bool isSplit) {
    if (rowDepth_++ == 0)
        half_ = splitDepth_ = 0;
    endsRowWalk_ = endsColumnWalk_ = false;
    // A walk within a split walk is split already, whatever it asks for.
    if ((splitDepth_ || isSplit) && GetSymbols().GetHalfCount() > 1)
        ++splitDepth_;
}

bool CChannelSerialRegisterScope::IsRowValid() {
    const bool isValid = HasSucceeded() && !endsRowWalk_ && row_ < GetSymbols().rows.GetCount();
    // The flag is cleared here so that it ends the inner walk alone and the outer one goes on.
    endsRowWalk_ = false;
    if (!isValid) {
        --rowDepth_;
        if (splitDepth_)
            --splitDepth_;
    }
    return isValid;
}

void CChannelSerialRegisterScope::NextRow() {
    // The walk that began the split visits both halves.
    if (splitDepth_ == 1) {
        // The half goes 0, 1 and back to 0, and only the return to 0 lets the row advance or a
        // nested walk end.
        half_ ^= 1;
        if (half_)
            return;
    }
    if (rowDepth_ > 1) {
        endsRowWalk_ = true;
        return;
    }
    do {
        ++row_;
    } while (row_ < CDispatchRows::kMostRows && !(rowMask_ >> row_ & 1));
}

// A nested walk keeps the outer column and makes its pass only if its own mask has that column.
// For an outermost walk, mask 0b1010 visits columns 1 and 3, and an empty mask none.
void CChannelSerialRegisterScope::BeginColumns(uint32_t mask) {
    endsColumnWalk_ = false;
    if (columnDepth_++ == 0) {
        columnMask_ = mask;
        column_ = FindColumn(0);
    } else {
        endsColumnWalk_ = !(mask >> column_ & 1);
    }
}

bool CChannelSerialRegisterScope::IsColumnValid() {
    const bool isValid = HasSucceeded() && !endsColumnWalk_ && column_ < kColumns;
    endsColumnWalk_ = false;
    if (!isValid)
        --columnDepth_;
    return isValid;
}

void CChannelSerialRegisterScope::NextColumn() {
    if (columnDepth_ > 1)
        endsColumnWalk_ = true;
    else
        column_ = FindColumn(column_ + 1);
}

uint32_t CChannelSerialRegisterScope::FindColumn(uint32_t first) const {
    uint32_t column = first;
    while (column < kColumns && !(columnMask_ >> column & 1))
        ++column;
    return column;
}

} // namespace Dovr3D
