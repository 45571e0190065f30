// Typed bit fields in the words that the GPU and the kernel-mode driver read. A record names each
// of its fields once and is then written and read by these names:
//
//   struct SetSampleMask : PipelineCommand<0x7818, 2> {
//     static constexpr Field<> kMask{1, 7, 0};
//   };
//   command.Set(SetSampleMask::kMask, 0xF);
//   cursor = Emit(cursor, command);
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace V6HDL {

// Bits high to low of one word, holding a number or an enumerator. What does not fit is cut off.
template <typename Value = uint32_t>
struct Field {
    uint32_t word;
    uint32_t high;
    uint32_t low;

    constexpr uint32_t Mask() const { return (~0u >> (31 - high)) & (~0u << low); }
};

// A field of one bit.
struct Flag : Field<bool> {
    constexpr Flag(uint32_t inWord, uint32_t bit) : Field<bool>{inWord, bit, bit} {}
};

// A field that fills its whole word.
template <typename Value = uint32_t>
struct Word : Field<Value> {
    constexpr explicit Word(uint32_t index) : Field<Value>{index, 31, 0} {}
};

// An aligned byte offset, which stays where it is in the word: its low bits belong to other fields.
struct Offset {
    uint32_t word;
    uint32_t high;
    uint32_t low;

    constexpr uint32_t Mask() const { return Field<>{word, high, low}.Mask(); }
};

// The words of a command or record, and nothing else. Commands and records derive from it and add
// only names and defaults.
template <size_t WordCount>
struct Record {
    static constexpr uint32_t kWordCount = WordCount;
    static constexpr uint32_t kBytes = WordCount * sizeof(uint32_t);

    template <typename Value>
    constexpr void Set(Field<Value> field, std::type_identity_t<Value> value) {
        if constexpr (std::is_floating_point_v<Value>) {
            words[field.word] = std::bit_cast<uint32_t>(value);
        } else {
            Merge(field.word, field.Mask(), static_cast<uint32_t>(value) << field.low);
        }
    }

    template <typename Value>
    constexpr Value Get(Field<Value> field) const {
        if constexpr (std::is_floating_point_v<Value>) {
            return std::bit_cast<Value>(words[field.word]);
        } else {
            return static_cast<Value>((words[field.word] & field.Mask()) >> field.low);
        }
    }

    constexpr void Set(Offset field, uint32_t offset) { Merge(field.word, field.Mask(), offset); }
    constexpr uint32_t Get(Offset field) const { return words[field.word] & field.Mask(); }

    constexpr bool operator==(const Record&) const = default;

    uint32_t words[WordCount] = {};

private:
    constexpr void Merge(uint32_t word, uint32_t mask, uint32_t bits) {
        words[word] = (words[word] & ~mask) | (bits & mask);
    }
};

// The first word of a command of so many words; `opening` is that word without the length.
constexpr uint32_t HeaderWord(uint32_t opening, uint32_t wordCount) {
    return wordCount < 2 ? opening : opening + (wordCount - 2);
}

// A record whose first word says what it is and how long. Idle words follow it up to SlotWords.
template <uint32_t Opening, size_t WordCount, size_t SlotWords = WordCount>
struct Command : Record<SlotWords> {
    static constexpr uint32_t kHeader = HeaderWord(Opening, WordCount);

    constexpr Command() { this->words[0] = kHeader; }
};

template <uint32_t Number, size_t WordCount, size_t SlotWords = WordCount>
using PipelineCommand = Command<Number << 16, WordCount, SlotWords>;

// Copies a record to the cursor and answers the place behind it.
template <typename Packet>
uint8_t* Emit(uint8_t* cursor, const Packet& packet) {
    static_assert(std::is_trivially_copyable_v<Packet> && sizeof(Packet) % sizeof(uint32_t) == 0);
    std::memcpy(cursor, &packet, sizeof(Packet));
    return cursor + sizeof(Packet);
}

} // namespace V6HDL
