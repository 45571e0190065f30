// The groups of fields that the compact form of an instruction stores as an index of five bits: the
// hardware knows the same tables.
#pragma once

#include <array>
#include <cstdint>

namespace Dovr3D {

using CompactionTable = std::array<uint32_t, 32>;

// What an entry holds, lowest bits first:
struct SCompactionTables {
    // DW0 bits 8-23 and 31; from generation 7 on also DW2 bits 25-26.
    CompactionTable control;
    // DW1 bits 0-14 and 29-31.
    CompactionTable dataType;
    // DW1 bits 16-20, DW2 bits 0-4, DW3 bits 0-4.
    CompactionTable subRegister;
    // Bits 13-24 of DW2 or DW3.
    CompactionTable source;
};

// An entry's place is the index that the compact form stores, so the order must not change. The
// value 0x0F7BD stands at both 23 and 25 of dataType; a search answers 23, and either index
// expands to the same bits.
inline constexpr SCompactionTables kVorn6CompactionTables = {
    // control
    {
        0x00000,
        0x08000,
        0x06000,
        0x00100,
        0x02000,
        0x01100,
        0x00102,
        0x00002,
        0x08100,
        0x0A000,
        0x16000,
        0x04000,
        0x1A000,
        0x18000,
        0x09100,
        0x08008,
        0x08004,
        0x00008,
        0x00004,
        0x07100,
        0x01102,
        0x06100,
        0x06001,
        0x04001,
        0x06002,
        0x06005,
        0x06009,
        0x06010,
        0x06003,
        0x06004,
        0x06108,
        0x04009,
    },
    // dataType
    {
        0x09C00,
        0x08C20,
        0x09C01,
        0x08060,
        0x0AD29,
        0x081AD,
        0x0C62C,
        0x0BDAD,
        0x081EC,
        0x08061,
        0x08CA5,
        0x08041,
        0x08231,
        0x08229,
        0x08020,
        0x08232,
        0x0A529,
        0x0B4A5,
        0x081A5,
        0x0C629,
        0x0B62C,
        0x0B5A5,
        0x0BDA5,
        0x0F7BD,
        0x0F7BC,
        0x0F7BD,
        0x0F79D,
        0x0F7BE,
        0x08021,
        0x08022,
        0x09FDD,
        0x083BE,
    },
    // subRegister
    {
        0x0000,
        0x0004,
        0x0180,
        0x7000,
        0x3C08,
        0x0400,
        0x0010,
        0x0C0C,
        0x1000,
        0x0200,
        0x0294,
        0x0056,
        0x2000,
        0x6000,
        0x0800,
        0x0080,
        0x0008,
        0x4000,
        0x0280,
        0x1400,
        0x1800,
        0x0054,
        0x5A94,
        0x2800,
        0x008F,
        0x3000,
        0x7C00,
        0x5000,
        0x000F,
        0x088F,
        0x108F,
        0x0C00,
    },
    // source
    {
        0x000,
        0x588,
        0x468,
        0x228,
        0x690,
        0x120,
        0x46C,
        0x570,
        0x678,
        0x328,
        0x58C,
        0x220,
        0x58A,
        0x002,
        0x550,
        0x568,
        0xF4C,
        0xF2C,
        0x670,
        0x589,
        0x558,
        0x348,
        0x42C,
        0x400,
        0x370,
        0x310,
        0x300,
        0x46A,
        0x378,
        0x070,
        0x320,
        0x350,
    },
};

// Control entries are two bits wider here than for generation 6: in 0x28000, bit 17 stands for DW2
// bit 25.
inline constexpr SCompactionTables kVorn7CompactionTables = {
    // control
    {
        0x00002,
        0x04000,
        0x04001,
        0x04002,
        0x04003,
        0x04004,
        0x04005,
        0x04007,
        0x04008,
        0x04009,
        0x0400D,
        0x06000,
        0x06001,
        0x06002,
        0x06003,
        0x06004,
        0x06005,
        0x06007,
        0x06009,
        0x0600D,
        0x06010,
        0x06100,
        0x08000,
        0x08002,
        0x08004,
        0x08100,
        0x16000,
        0x16010,
        0x18000,
        0x18100,
        0x28000,
        0x28100,
    },
    // dataType
    {
        0x08001,
        0x08020,
        0x08021,
        0x08061,
        0x080BD,
        0x082FD,
        0x083A1,
        0x083A5,
        0x083BD,
        0x08421,
        0x08C20,
        0x08C21,
        0x094A5,
        0x09CA4,
        0x09CA5,
        0x0F3BD,
        0x0F79D,
        0x0F7BC,
        0x0F7BD,
        0x0FFBC,
        0x0020C,
        0x0803D,
        0x080A5,
        0x08420,
        0x094A4,
        0x09C84,
        0x0A509,
        0x0DFBD,
        0x0FFBD,
        0x0BDAC,
        0x0A528,
        0x0AD28,
    },
    // subRegister
    {
        0x0000,
        0x0001,
        0x0008,
        0x000F,
        0x0010,
        0x0080,
        0x0100,
        0x0180,
        0x0200,
        0x0210,
        0x0280,
        0x1000,
        0x1001,
        0x1081,
        0x1082,
        0x1083,
        0x1084,
        0x1087,
        0x1088,
        0x108E,
        0x108F,
        0x1180,
        0x11E8,
        0x2000,
        0x2180,
        0x3000,
        0x3C87,
        0x4000,
        0x5000,
        0x6000,
        0x7000,
        0x701C,
    },
    // source
    {
        0x000,
        0x002,
        0x010,
        0x012,
        0x018,
        0x020,
        0x028,
        0x048,
        0x050,
        0x070,
        0x078,
        0x300,
        0x302,
        0x308,
        0x310,
        0x312,
        0x320,
        0x328,
        0x338,
        0x340,
        0x342,
        0x348,
        0x350,
        0x360,
        0x368,
        0x370,
        0x371,
        0x378,
        0x468,
        0x469,
        0x46A,
        0x588,
    },
};

// Finds the position of a value in a table, the first where it stands twice, by one look into a
// table of hashes without collisions. Only the bits of the mask count.
class CCompactionIndex {
public:
    // Can't be mistaken for a position, since those end at 31.
    static constexpr uint32_t kNotFound = ~0u;

    // Being consteval, this leaves the whole search for a multiplier to the compiler, and a lookup
    // at run time needs no loop.
    consteval CCompactionIndex(const CompactionTable& table, uint32_t mask) : mask_(mask) {
        // Entries that differ only outside the mask become equal here. With a mask of 0x1FFFF, the
        // generation 7 control entries 22 (0x08000) and 30 (0x28000) count as one value, found at
        // 22.
        for (uint32_t entry = 0; entry < table.size(); ++entry)
            values_[entry] = table[entry] & mask;
        // Each failed try may leave slots behind. They do no harm: the next try starts with no
        // slot marked as used and overwrites each one that it needs.
        while (!FillSlots())
            multiplier_ = multiplier_ * 1664525 + 1013904223; // any other number
    }

    // The comparison is what rejects values that aren't in the table, because every value hashes
    // to some slot. The value must be masked first, as the stored ones were.
    constexpr uint32_t Find(uint32_t value) const {
        value &= mask_;
        const uint32_t position = slots_[GetSlot(value)];
        return values_[position] == value ? position : kNotFound;
    }

private:
    // With 256 slots for at most 32 different values, a multiplier without collisions is much
    // easier to find than in a tighter table.
    static constexpr uint32_t kSlotBits = 8;

    // Takes the top 8 bits of the product, which wraps at 32 bits. With the first multiplier,
    // value 1 gives slot 0x9E, value 2 gives 0x3C, and 0 always gives slot 0.
    constexpr uint32_t GetSlot(uint32_t value) const {
        return value * multiplier_ >> (32 - kSlotBits);
    }

    // False when two values meet in one slot. An empty slot names any entry, which won't match.
    constexpr bool FillSlots() {
        // Needed beside slots_, where 0 means entry 0 and can't also mean an empty slot.
        std::array<bool, 1 << kSlotBits> isUsed = {};
        for (uint32_t entry = 0; entry < values_.size(); ++entry) {
            const uint32_t slot = GetSlot(values_[entry]);
            // Equal values always share a slot, so a duplicate entry is no collision; treating it
            // as one would keep the constructor searching for ever.
            if (isUsed[slot] && values_[slots_[slot]] != values_[entry])
                return false;
            // Keeps the first of equal entries, which is the position that Find promises.
            if (!isUsed[slot])
                slots_[slot] = entry;
            isUsed[slot] = true;
        }
        return true;
    }

    // The entries after masking, in table order, so that a position here is also the index to
    // store.
    CompactionTable values_ = {};
    // Holds positions up to 31, so a byte is enough.
    std::array<uint8_t, 1 << kSlotBits> slots_ = {};
    uint32_t mask_;
    // Must stay the number with which FillSlots last succeeded, because GetSlot uses it for
    // filling and for finding.
    uint32_t multiplier_ = 0x9E3779B1;
};

} // namespace Dovr3D
