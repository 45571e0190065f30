#include "dovr3d/compiler/lir/registers/translator_registers.h"

#include <algorithm>

namespace Dovr3D {

CTranslatorRegisters::CTranslatorRegisters(const CVorn4ChannelSerialShaderSymbolTable& symbols,
    const SPlatformDescriptor& descriptor, uint32_t simdWidth)
    : symbols_(symbols), descriptor_(descriptor), simdWidth_(simdWidth) {
    isFree_.set();
    isSlotFree_.set();
    slotRegisters_.fill(kNone);
}

uint32_t CTranslatorRegisters::TakeRegister() {
    for (uint32_t index = 0; index < kPoolSize - kKeptForFlags; ++index) {
        if (isFree_[index])
            return Take(index);
    }
    return kNone;
}

uint32_t CTranslatorRegisters::TakeHighRegister() {
    for (uint32_t index = kPoolSize; index-- > 0;) {
        if (isFree_[index])
            return Take(index);
    }
    return kNone;
}

void CTranslatorRegisters::GiveBackRegister(uint32_t reg) {
    const uint32_t index = symbols_.FindInPool(reg);
    if (index < kPoolSize)
        isFree_[index] = true;
}

uint32_t CTranslatorRegisters::TakeSymbolSlot() {
    for (uint32_t slot = 0; slot < kSlots; ++slot) {
        if (!isSlotFree_[slot])
            continue;
        isSlotFree_[slot] = false;
        std::fill_n(&slotRegisters_[slot * kSlotSize], kSlotSize, kNone);
        return slot;
    }
    return kNone;
}

void CTranslatorRegisters::GiveBackSymbolSlot(uint32_t slot) {
    if (slot < kSlots)
        isSlotFree_[slot] = true;
}

uint32_t CTranslatorRegisters::FindEntry(
    uint32_t slot, uint32_t row, uint32_t column, uint32_t half) {
    const uint32_t position = (row * kColumns + column) * kHalves + half;
    const bool exists =
        slot < kSlots && column < kColumns && half < kHalves && position < kSlotSize;
    return exists ? slot * kSlotSize + position : kSlots * kSlotSize;
}

uint32_t CTranslatorRegisters::GetSlotRegister(
    uint32_t slot, uint32_t row, uint32_t column, uint32_t half) const {
    const uint32_t entry = FindEntry(slot, row, column, half);
    return entry < slotRegisters_.size() ? slotRegisters_[entry] : kNone;
}

void CTranslatorRegisters::SetSlotRegister(
    uint32_t slot, uint32_t row, uint32_t column, uint32_t half, uint32_t reg) {
    const uint32_t entry = FindEntry(slot, row, column, half);
    if (entry < slotRegisters_.size())
        slotRegisters_[entry] = reg;
}

} // namespace Dovr3D
