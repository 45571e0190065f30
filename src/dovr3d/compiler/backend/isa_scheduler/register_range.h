// The registers that an operand touches, and the numbering under which the scheduler remembers who
// touched them last: every register of every kind has one slot.
#pragma once

#include <algorithm>
#include <cstdint>

namespace Dovr3D::ISAScheduler {

enum class ERegisterClass : uint8_t {
    General,
    Message,
    Accumulator,
    Flag, // counted in bytes, each for eight channels
    OtherArchitecture,
    // Stands for what messages read and write, not for registers.
    Memory,
};

// The kinds of memory through which messages depend on each other.
inline constexpr uint32_t kDataMemory = 0;
inline constexpr uint32_t kUrbMemory = 1;

struct SSlotsOfClass {
    uint16_t first;
    uint16_t count;
};
// The slots of each register class. Accumulators and the other architecture registers share one
// row, by kind.
inline constexpr SSlotsOfClass kSlots[] = {
    {0, 128}, {128, 136}, {264, 16}, {280, 8}, {264, 16}, {288, 2}};
inline constexpr uint32_t kSlotCount = 290;

constexpr const SSlotsOfClass& GetSlots(ERegisterClass registerClass) {
    return kSlots[static_cast<uint32_t>(registerClass)];
}

struct SRegisterRange {
    uint16_t firstSlot = 0;
    uint8_t count = 0;
    uint8_t step = 1;
    ERegisterClass registerClass = ERegisterClass::General;
};

// Answers the slots of registers in a row. Registers that don't exist are left out.
constexpr SRegisterRange MakeRange(
    ERegisterClass registerClass, uint32_t first, uint32_t count, uint32_t step = 1) {
    const SSlotsOfClass& slots = GetSlots(registerClass);
    const uint32_t room = first < slots.count ? (slots.count - first + step - 1) / step : 0;
    return {.firstSlot = static_cast<uint16_t>(slots.first + first),
        .count = static_cast<uint8_t>(std::min(count, room)),
        .step = static_cast<uint8_t>(step),
        .registerClass = registerClass};
}

} // namespace Dovr3D::ISAScheduler
