// The registers that a channel-serial translator has for its own temporaries: which of them are
// free, and which of them each temporary holds.
//
// The translator keeps one such object for its whole life. The register scope of the instruction
// being translated takes registers and slots from it for the temporaries; they come back when the
// temporaries end.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>

#include "dovr3d/compiler/backend/symbols/channel_serial_symbol_table.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CChannelSerialRegisterScope;

class CTranslatorRegisters {
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    CTranslatorRegisters(const CVorn4ChannelSerialShaderSymbolTable& symbols,
        const SPlatformDescriptor& descriptor, uint32_t simdWidth);

    const CVorn4ChannelSerialShaderSymbolTable& GetSymbols() const { return symbols_; }
    const SPlatformDescriptor& GetPlatformDescriptor() const { return descriptor_; }
    uint32_t GetSimdWidth() const { return simdWidth_; }

    // The scope of the instruction being translated, or null. A scope that begins while another is
    // active doesn't replace it. No caller reaches this but to set it.
    CChannelSerialRegisterScope* GetActiveScope() const { return activeScope_; }
    void SetActiveScope(CChannelSerialRegisterScope& scope) {
        if (!activeScope_)
            activeScope_ = &scope;
    }
    void ClearActiveScope(const CChannelSerialRegisterScope& scope) {
        if (activeScope_ == &scope)
            activeScope_ = nullptr;
    }

    // ---- Registers. The functions answer kNone when there is none left.

    // Takes the lowest free register. The last ones of the pool stay for flags.
    uint32_t TakeRegister();
    // Takes the highest free register. Flags come from there, so that a number hardly ever means a
    // flag at one time and a value at another.
    uint32_t TakeHighRegister();
    // Ignores a register that isn't part of the pool.
    void GiveBackRegister(uint32_t reg);

    // ---- Slots, each with a register for every row, column and half of a temporary

    static constexpr uint32_t kSlots = 32;
    // Takes an empty slot; answers kNone when there is none left.
    uint32_t TakeSymbolSlot();
    // Frees the slot, whose registers must have been given back before.
    void GiveBackSymbolSlot(uint32_t slot);
    // Answers kNone for an empty entry and outside the slots.
    uint32_t GetSlotRegister(uint32_t slot, uint32_t row, uint32_t column, uint32_t half) const;
    // Does nothing outside the slots.
    void SetSlotRegister(uint32_t slot, uint32_t row, uint32_t column, uint32_t half, uint32_t reg);

private:
    static constexpr uint32_t kPoolSize = CVorn4ChannelSerialShaderSymbolTable::kPoolRegisters;
    static constexpr uint32_t kKeptForFlags = 14;
    static constexpr uint32_t kColumns = CVorn4ChannelSerialShaderSymbolTable::kComponents;
    static constexpr uint32_t kHalves = CVorn4ChannelSerialShaderSymbolTable::kHalves;
    static constexpr uint32_t kSlotSize =
        CVorn4ChannelSerialShaderSymbolTable::kRows * kColumns * kHalves;

    uint32_t Take(uint32_t index) {
        isFree_[index] = false;
        return symbols_.GetPoolRegister(index);
    }
    // Answers an index past the slots for an entry that doesn't exist.
    static uint32_t FindEntry(uint32_t slot, uint32_t row, uint32_t column, uint32_t half);

    const CVorn4ChannelSerialShaderSymbolTable& symbols_;
    const SPlatformDescriptor descriptor_;
    const uint32_t simdWidth_;
    CChannelSerialRegisterScope* activeScope_ = nullptr;

    std::bitset<kPoolSize> isFree_;
    std::bitset<kSlots> isSlotFree_;
    std::array<uint32_t, kSlots * kSlotSize> slotRegisters_;
};

} // namespace Dovr3D
