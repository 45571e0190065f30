// How a command of the video engine comes by its addresses. The driver leaves the address words
// empty but for their low bits, and names an entry of the allocation list for each.
#pragma once

#include <array>

#include "commands/batch_records.h"
#include "commands/field.h"

namespace V6HDL {

// Entry 0 of the list stands for no address.
struct SAddress {
    uint32_t allocation = 0;
    uint32_t offset = 0;
    bool isWritten = false;
};

// What a command does with its addresses; generation 7.5 tells the kernel-mode driver.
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

// A command with addresses has one of these as its kAddresses. They follow each other from
// `firstWord` on; one whose bit is set in `bounded` has the word of its upper bound behind it.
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

// Before generation 7.5 a block stands before the command: a word made of the command's first, then
// one of these for each address.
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

// A command while it is being put together: buffers[PipeBuffers::kReferences + i] = address.
template <class CommandType>
struct WithAddresses : CommandType {
    static constexpr SAddressLayout kLayout = CommandType::kAddresses;

    SAddress& operator[](uint32_t address) { return addresses[address]; }
    void SetCacheControl(uint32_t address, uint32_t setting) {
        this->Set(Field<>{kLayout.WordOf(address), 1, 0}, setting);
    }
    // The engine touches nothing from so many bytes behind the address on.
    void SetBound(uint32_t address, uint32_t size) {
        this->Set(Offset{kLayout.WordOf(address) + 1, 31, 12}, size + 0xFFF);
    }

    std::array<SAddress, kLayout.count> addresses{};
};

} // namespace V6HDL
