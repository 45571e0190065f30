// The registers that a symbol table keeps for one purpose, found by index:
//
//     CRegisterBlock<9, 4, 2, 2> sources; // by source, component, row, half
//     table.sources.Set(table.TakeVirtualRegisters(), source, component, row, half);
//     const uint32_t reg = table.sources.Get(source, component, row, half);
//
// An entry that was never set, one outside the block and a register that doesn't exist read as
// register 0.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"

namespace Dovr3D {

// Tells which registers exist: those of the payload and behind them the virtual ones.
struct SRegisterNumbering {
    uint32_t payloadCount = 0;
    uint32_t virtualCount = 0;

    uint32_t GetEnd() const { return payloadCount + virtualCount; }
    uint32_t GetValid(uint32_t reg) const { return reg < GetEnd() ? reg : 0; }
};

template <uint32_t... Extents>
class CRegisterBlock {
public:
    // The numbering belongs to the table that the block is part of.
    explicit CRegisterBlock(const SRegisterNumbering& numbering) : numbering_(numbering) {}

    template <class... Indices>
    uint32_t Get(Indices... indices) const {
        const uint32_t position = FindPosition(indices...);
        return position < kSize ? numbering_.GetValid(registers_[position]) : 0;
    }
    // Does nothing outside the block.
    template <class... Indices>
    void Set(uint32_t reg, Indices... indices) {
        const uint32_t position = FindPosition(indices...);
        if (position < kSize)
            registers_[position] = reg;
    }

    // Gives every entry a fresh virtual register of the table, the last index counting fastest.
    template <class Table>
    void TakeAll(Table& table) {
        table.TakeVirtualRegisters(registers_);
    }

private:
    static constexpr uint32_t kSize = (1 * ... * Extents);

    template <class... Indices>
    static constexpr uint32_t FindPosition(Indices... indices) {
        static_assert(sizeof...(Indices) == sizeof...(Extents));
        uint32_t position = 0;
        const bool isInside = (... && (static_cast<uint32_t>(indices) < Extents));
        ((position = position * Extents + static_cast<uint32_t>(indices)), ...);
        return isInside ? position : kSize;
    }

    template <uint32_t...>
    friend class CRegisterMap;

    const SRegisterNumbering& numbering_;
    std::array<uint32_t, kSize> registers_{};
};

// A single register.
using CRegister = CRegisterBlock<>;

// A block with as many entries as a shader declares; the first index counts them.
template <uint32_t... Extents>
class CRegisterMap {
public:
    explicit CRegisterMap(const SRegisterNumbering& numbering) : numbering_(numbering) {}

    // Answers false when memory ran out.
    bool SetCount(uint32_t count) {
        return uint64_t{count} * kEntrySize <= UINT32_MAX && registers_.Resize(count * kEntrySize);
    }
    uint32_t GetCount() const { return registers_.GetSize() / kEntrySize; }

    template <class... Indices>
    uint32_t Get(uint32_t index, Indices... indices) const {
        return numbering_.GetValid(registers_.GetElement(FindPosition(index, indices...)));
    }
    template <class... Indices>
    void Set(uint32_t reg, uint32_t index, Indices... indices) {
        const uint32_t position = FindPosition(index, indices...);
        if (registers_.IsValidIndex(position))
            registers_.GetElement(position) = reg;
    }

private:
    using CEntry = CRegisterBlock<Extents...>;
    static constexpr uint32_t kEntrySize = CEntry::kSize;

    template <class... Indices>
    uint32_t FindPosition(uint32_t index, Indices... indices) const {
        const uint32_t position = CEntry::FindPosition(indices...);
        return index < GetCount() && position < kEntrySize ? index * kEntrySize + position
                                                           : UINT32_MAX;
    }

    const SRegisterNumbering& numbering_;
    Ktl::CDynamicArray<uint32_t, CAllocator> registers_;
};

} // namespace Dovr3D
