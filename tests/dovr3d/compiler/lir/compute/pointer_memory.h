// The memory behind a compute shader's pointers: a send handler that does what the messages of each
// generation say.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <vector>

#include "services/platform_descriptor.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {

// In the order of the opcodes.
inline uint32_t ComputeAtomic(uint32_t operation, uint32_t old, uint32_t value, uint32_t compared) {
    // Operands arrive unsigned; the casts make cases 2 and 3 signed. With old 0xFFFFFFFF and value
    // 1, case 2 gives 1, because old counts as -1, while case 4 keeps 0xFFFFFFFF.
    const auto isLess = [](uint32_t a, uint32_t b) { return int32_t(a) < int32_t(b); };
    switch (operation) {
    case 0:
        return old + value;
    case 1:
        return old - value;
    case 2:
        return isLess(old, value) ? value : old;
    case 3:
        return isLess(value, old) ? value : old;
    case 4:
        return std::max(old, value);
    case 5:
        return std::min(old, value);
    case 6:
        return old & value;
    case 7:
        return old | value;
    case 8:
        return old ^ value;
    case 9:
        return value;
    // The compare-exchange, the only operation that looks at compared. When the two differ, the
    // old value is written back unchanged.
    default:
        return old == compared ? value : old;
    }
}
// Ten numbered cases and the default. The last index, 10, is the compare-exchange; callers
// recognize it by operation + 1 == kAtomicOperations.
inline constexpr uint32_t kAtomicOperations = 11;

// Plays the memory side of a send: it splits the descriptor into surface, control and type, looks
// up the kind of message, and then moves data for each running lane between the payload, the
// surface and the response. Surfaces must be filled before the run, and an access beyond their end
// is refused. It keeps the surfaces and the count of messages from one message to the next.
class CPointerMemory {
public:
    explicit CPointerMemory(uint32_t generation) : generation_(generation) {}

    std::map<uint32_t, std::vector<uint8_t>> surfaces; // by entry of the binding table
    uint32_t messages = 0;

    // Copies bytes, so the address needs no alignment. Tests use it as well, to learn old values
    // before a run.
    template <class T = uint32_t>
    T Read(uint32_t surface, uint32_t address) {
        T value;
        std::memcpy(&value, &At(surface, address, sizeof value), sizeof value);
        return value;
    }

    void operator()(const eu::SMessage& message) {
        ++messages;
        const bool isVorn6 = generation_ == kGeneration6;
        const uint32_t descriptor = message.descriptor;
        const uint32_t surface = descriptor & 0xFF;
        // Control has five bits on generation 6 and six later, which puts the type at bit 13 or
        // 14.
        const uint32_t control = descriptor >> 8 & (isVorn6 ? 0x1F : 0x3F);
        const SKind kind = FindKind(message.function, descriptor >> (isVorn6 ? 13 : 14) & 0xF);
        const bool hasHeader = descriptor >> 19 & 1;
        // Leaves before the lanes are worked out: a block read answers all of its elements,
        // whichever channels run.
        if (kind.action == EAction::ReadBlock)
            return ReadBlock(message, surface, control, kind.unit == EUnit::Bytes);

        const uint32_t width = GetWidth(kind, control);
        const uint32_t registers = width / 8;
        // The division and multiplication come before the shift and round down to a whole group of
        // channels. At width 8, channels 0xB700 begin at bit 8 and become lanes 0xB7; at width 16
        // nothing is shifted.
        const uint32_t lanes =
            message.channels >> std::countr_zero(message.channels) / width * width;
        // A header takes one register in front of the parameters. With a header and width 16,
        // parameter 1 starts at register 3.
        const auto get = [&](uint32_t parameter, uint32_t lane) {
            return message.Get<uint32_t>(hasHeader + parameter * registers, lane);
        };
        for (uint32_t lane = 0; lane < width; ++lane) {
            if (!(lanes >> lane & 1))
                continue;
            // Messages that count in dwords carry a quarter of the byte address: 7 means byte 28.
            const uint32_t address = get(0, lane) * (kind.unit == EUnit::DWords ? 4 : 1);
            if (kind.action == EAction::Change) {
                const uint32_t operation = FindOperation(control);
                const bool isComparing = operation + 1 == kAtomicOperations;
                // Read before the write, since the response is the old value. In the payload of a
                // compare-exchange the compared value comes first and the new one second, on every
                // generation.
                const uint32_t old = Read(surface, address);
                Write(surface, address, 4,
                    ComputeAtomic(operation, old, get(isComparing ? 2 : 1, lane), get(1, lane)));
                if (!message.response.empty())
                    message.Respond(0, lane, old);
                continue;
            }
            // For byte messages control holds the width in bit 0 and the size from bit 2 on:
            // 0b0101 is width 16 with 2 bytes.
            const uint32_t size = kind.unit == EUnit::Bytes ? 1 << (control >> 2) : 4;
            // A set bit means that the component is absent. 0b1010 leaves components 0 and 2; the
            // constant 0xE leaves just component 0 for messages without a mask.
            const uint32_t missing = kind.unit == EUnit::Components ? control & 0xF : 0xE;
            for (uint32_t component = 0, index = 0; component < 4; ++component) {
                if (missing >> component & 1)
                    continue;
                const uint32_t place = address + 4 * component;
                if (kind.action == EAction::Write) {
                    Write(surface, place, size, get(1 + index, lane));
                } else {
                    uint32_t value = 0;
                    std::memcpy(&value, &At(surface, place, size), size);
                    message.Respond(index * registers, lane, value);
                }
                ++index;
            }
        }
    }

private:
    enum class EAction { Read, Write, Change, ReadBlock };
    // How a message measures: DWords has addresses in dwords, Bytes has byte addresses and a size
    // in control, Components has byte addresses and dwords chosen by a mask.
    enum class EUnit { DWords, Bytes, Components };
    struct SKind {
        uint32_t generation, function, type;
        EAction action;
        EUnit unit;
    };

    // All three numbers form the key, because the same type can mean different things: type 5 is a
    // block read in one row and a scattered read in another.
    SKind FindKind(uint32_t function, uint32_t type) const {
        using enum EAction;
        using enum EUnit;
        static constexpr SKind kKinds[] = {{8, 5, 0, ReadBlock, DWords},
            {8, 5, 5, ReadBlock, Bytes}, {8, 5, 6, Read, DWords}, {8, 5, 11, Write, DWords},
            {8, 5, 7, Change, DWords}, {9, 10, 0, ReadBlock, DWords}, {9, 10, 1, ReadBlock, Bytes},
            {9, 10, 3, Read, DWords}, {9, 10, 4, Read, Bytes}, {9, 10, 5, Read, Components},
            {9, 10, 11, Write, DWords}, {9, 10, 12, Write, Bytes}, {9, 10, 13, Write, Components},
            {9, 10, 6, Change, Components}, {10, 10, 0, ReadBlock, DWords},
            {10, 10, 1, ReadBlock, Bytes}, {10, 10, 3, Read, DWords}, {10, 10, 4, Read, Bytes},
            {10, 10, 11, Write, DWords}, {10, 10, 12, Write, Bytes}, {10, 12, 1, Read, Components},
            {10, 12, 9, Write, Components}, {10, 12, 2, Change, Components}};
        const auto kind = std::find_if(std::begin(kKinds), std::end(kKinds), [&](const SKind& one) {
            return one.generation == generation_ && one.function == function && one.type == type;
        });
        // The result is dereferenced next, so Refuse must not come back.
        if (kind == std::end(kKinds))
            eu::Refuse("message ", type, " to function ", function);
        return *kind;
    }
    static uint32_t GetWidth(const SKind& kind, uint32_t control) {
        // The condition covers the whole "or": atomics in dwords have eight lanes, others have
        // eight when bit 4 is set and sixteen when it is clear.
        if (kind.action == EAction::Change)
            return kind.unit == EUnit::DWords || control & 0x10 ? 8 : 16;
        const bool isWide = kind.unit == EUnit::Components ? control >> 4 == 1 : control & 1;
        return isWide ? 16 : 8;
    }
    // The position in a table is the operation for ComputeAtomic, the entry is the code in the
    // message. Code 12 is operation 2 on generation 6 but operation 4 later. Generation 6 needs
    // all five bits for 23; later, bit 4 is the width and is masked off.
    uint32_t FindOperation(uint32_t control) const {
        constexpr uint32_t kVorn6[kAtomicOperations] = {0, 1, 12, 11, 5, 4, 8, 9, 10, 6, 23};
        constexpr uint32_t kLater[kAtomicOperations] = {7, 8, 10, 11, 12, 13, 1, 2, 3, 4, 14};
        const auto& codes = generation_ == kGeneration6 ? kVorn6 : kLater;
        const uint32_t code = generation_ == kGeneration6 ? control : control & 0xF;
        return uint32_t(std::find(std::begin(codes), std::end(codes), code) - std::begin(codes));
    }

    void ReadBlock(
        const eu::SMessage& message, uint32_t surface, uint32_t control, bool countsBytes) {
        // Rows of four dwords, chosen by control: 2 gives 8 dwords and 3 gives 16.
        constexpr uint32_t kRows[] = {1, 1, 2, 4};
        const uint32_t offset = message.Get<uint32_t>(0, 2) * (countsBytes ? 1 : 16);
        for (uint32_t i = 0; i < 4 * kRows[control]; ++i)
            message.Respond(0, i, Read(surface, offset + 4 * i));
    }
    // Naming an unknown surface creates an empty one, so the check then refuses any access to it.
    // With 1024 bytes, four bytes at 1020 pass and at 1021 don't.
    uint8_t& At(uint32_t surface, uint32_t address, size_t size) {
        std::vector<uint8_t>& bytes = surfaces[surface];
        if (address + size > bytes.size())
            eu::Refuse("address ", address, " of surface ", surface);
        return bytes[address];
    }
    // Takes the low bytes of the value, which a little-endian host stores first: two bytes of
    // 0x11223344 become 44 33.
    void Write(uint32_t surface, uint32_t address, uint32_t size, uint32_t value) {
        std::memcpy(&At(surface, address, size), &value, size);
    }

    const uint32_t generation_;
};

} // namespace Dovr3D
