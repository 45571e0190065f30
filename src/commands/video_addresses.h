// How a command of the video engine comes by its addresses. The driver leaves the address words
// empty but for their low bits, and names an entry of the allocation list for each.
#pragma once

#include <array>

#include "commands/batch_records.h"
#include "commands/field.h"

namespace V6HDL {

// An address as the driver knows it. Entry 0 of the allocation list stands for no address.
struct SAddress {
    uint32_t allocation = 0;
    uint32_t offset = 0;
    bool isWritten = false;
};

// What a command uses its addresses for. The kernel-mode driver wants to know that on generation
// 7.5.
enum class EAddressUse {
    BatchStart,
    ConditionalEnd,
    Flush,
    Store,
    RegisterStore,
    Copy,
    Buffers,
    PackedDirectVectors,
    Untold,
};

// Where a command has its addresses; each command with addresses has such a layout as its
// kAddresses. The address words follow each other from `firstWord` on. Behind an address whose bit
// is set in `bounded` comes a word with its upper bound.
struct SAddressLayout {
    EAddressUse use;
    uint32_t firstWord;
    uint32_t count;
    uint32_t keptBits;
    uint32_t bounded = 0;

    constexpr bool IsBounded(uint32_t address) const {
        return address < 32 && bounded >> address & 1;
    }
    constexpr uint32_t WordOf(uint32_t address) const {
        return firstWord + address +
               std::popcount(address < 32 ? bounded & ~(~0u << address) : bounded);
    }
};

// Before generation 7.5 a block of records stands before the command: a header made of the
// command's first word, then one of these for each address.
struct AddressPair : Record<2> {
    static constexpr Flag kIsUsed{0, 31};
    static constexpr Flag kIsWritten{0, 30};
    static constexpr Flag kIsBounded{0, 29};
    static constexpr Field<> kAllocation{0, 15, 0};
    static constexpr Word<> kOffset{1};

    static constexpr uint32_t BlockHeader(uint32_t commandHeader, uint32_t count) {
        return AddressRecord::MarkerOf(commandHeader) + 2 * count - 2;
    }
};

// A command together with its addresses, whose numbers it names:
// buffers[PipeBuffers::kIntraRowStore] = address.
template <class CommandType>
struct WithAddresses : CommandType {
    static constexpr SAddressLayout kLayout = CommandType::kAddresses;

    SAddress& operator[](uint32_t address) { return addresses[address]; }
    void SetCacheControl(uint32_t address, uint32_t setting) {
        this->Set(Field<>{kLayout.WordOf(address), 1, 0}, setting);
    }
    // The engine reads and writes nothing beyond `size` bytes from the address, rounded up to whole
    // pages.
    void SetBound(uint32_t address, uint32_t size) {
        this->Set(Offset{kLayout.WordOf(address) + 1, 31, 12}, size + 0xFFF);
    }

    std::array<SAddress, kLayout.count> addresses{};
};

} // namespace V6HDL
