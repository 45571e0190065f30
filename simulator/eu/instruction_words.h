// A native instruction as its four words, and where each field lies in them.
//
// This table is the machine's own, written apart from the product's encoder: a field that one of
// the two has in the wrong place shows as a wrong result.
#pragma once

#include <array>
#include <cstdint>

namespace eu {

// Names a run of bits among the 128 of an instruction, counted from bit 0 of word 0, so that bit
// 48 is bit 16 of word 1. SWords reads and writes through such fields, and the functions below
// work out the ones whose place depends on the source. Several fields share the same bits. The
// opcode, the access mode and the addressing decide which of them holds, so these have to be read
// first.
struct SField {
    uint32_t firstBit; // 0 to 127
    uint32_t width;
};

// Both ends are inclusive and counted within the word: Bits(1, 16, 20) begins at bit 48 and is 5
// wide.
constexpr SField Bits(uint32_t word, uint32_t first, uint32_t last) {
    return {32 * word + first, last - first + 1};
}
constexpr SField Bit(uint32_t word, uint32_t bit) {
    return Bits(word, bit, bit);
}

struct SWords {
    std::array<uint32_t, 4> word{};

    // Joins the word with the one after it, so that a field may cross from one into the other:
    // bits 94 to 96 are the top two of word 2 and the lowest of word 3. The last word has no
    // neighbour and gets zeros. The mask is made in 64 bits because a width of 32 would overflow a
    // 32-bit shift. The result is unsigned, so signed fields need a cast.
    constexpr uint32_t operator[](SField field) const {
        const uint32_t at = field.firstBit / 32;
        const uint64_t pair = word[at] | (at < 3 ? uint64_t{word[at + 1]} << 32 : 0);
        return uint32_t(pair >> (field.firstBit % 32) & ((uint64_t{1} << field.width) - 1));
    }
    // Goes bit by bit, which also works across two words. Bits of the value beyond the field's
    // width are dropped, and the bits around the field stay as they were.
    constexpr void Set(SField field, uint32_t value) {
        for (uint32_t bit = 0; bit < field.width; ++bit) {
            const uint32_t at = field.firstBit + bit;
            word[at / 32] &= ~(1u << at % 32);
            word[at / 32] |= (value >> bit & 1) << at % 32;
        }
    }
    bool operator==(const SWords&) const = default;
};

namespace field {

inline constexpr SField kOpcode = Bits(0, 0, 6);
inline constexpr SField kIsAlign16 = Bit(0, 8);
inline constexpr SField kIgnoresMask = Bit(0, 9);
inline constexpr SField kQuarter = Bits(0, 12, 13);
inline constexpr SField kPredicate = Bits(0, 16, 19);
inline constexpr SField kPredicateInverse = Bit(0, 20);
inline constexpr SField kExecutionSize = Bits(0, 21, 23);
// This field has three meanings: a condition, a mathematical function, or where a message goes.
inline constexpr SField kCondition = Bits(0, 24, 27);
inline constexpr SField kWritesAccumulator = Bit(0, 28);
inline constexpr SField kIsCompact = Bit(0, 29);
inline constexpr SField kBreakpoint = Bit(0, 30);
inline constexpr SField kSaturate = Bit(0, 31);

inline constexpr SField kDestinationFile = Bits(1, 0, 1);
inline constexpr SField kDestinationType = Bits(1, 2, 4);
inline constexpr SField kNibble = Bit(1, 15);
inline constexpr SField kDestinationSubRegister = Bits(1, 16, 20);
inline constexpr SField kDestinationRegister = Bits(1, 21, 28);
inline constexpr SField kDestinationStride = Bits(1, 29, 30);
inline constexpr SField kDestinationIsIndirect = Bit(1, 31);
// Takes the bits of the sub-register and the low bits of the register number, so it holds only if
// kDestinationIsIndirect is set.
inline constexpr SField kDestinationAddressOffset = Bits(1, 16, 25);
inline constexpr SField kDestinationAddress = Bits(1, 26, 28);
inline constexpr SField kWriteMask = Bits(1, 16, 19);
// The top bit of the sub-register, worth 16 bytes. With Align16 the four bits below it are the
// write mask.
inline constexpr SField kDestinationHalf = Bit(1, 20);
inline constexpr SField kJumpCount = Bits(1, 16, 31);

// File and type take five bits per source, so source 0 has bits 5 to 9 and source 1 bits 10 to 14.
// A source 2 would run into kNibble.
constexpr SField SourceFile(uint32_t source) {
    return Bits(1, 5 + 5 * source, 6 + 5 * source);
}
constexpr SField SourceType(uint32_t source) {
    return Bits(1, 7 + 5 * source, 9 + 5 * source);
}

// Answers where a field lies that the words of sources 0 and 1 both have.
constexpr SField Source(uint32_t source, uint32_t first, uint32_t last) {
    return Bits(2 + source, first, last);
}
constexpr SField SourceSubRegister(uint32_t source) {
    return Source(source, 0, 4);
}
constexpr SField SourceRegister(uint32_t source) {
    return Source(source, 5, 12);
}
constexpr SField SourceAddressOffset(uint32_t source) {
    return Source(source, 0, 9);
}
constexpr SField SourceAddress(uint32_t source) {
    return Source(source, 10, 12);
}
constexpr SField SourceAbsolute(uint32_t source) {
    return Source(source, 13, 13);
}
constexpr SField SourceNegate(uint32_t source) {
    return Source(source, 14, 14);
}
constexpr SField SourceIsIndirect(uint32_t source) {
    return Source(source, 15, 15);
}
constexpr SField SourceHorizontalStride(uint32_t source) {
    return Source(source, 16, 17);
}
constexpr SField SourceWidth(uint32_t source) {
    return Source(source, 18, 20);
}
constexpr SField SourceVerticalStride(uint32_t source) {
    return Source(source, 21, 24);
}
constexpr SField SourceHalf(uint32_t source) {
    return Source(source, 4, 4);
}
// The first two components lie in bits 0 to 3 and the other two in bits 16 to 19, over the
// sub-register, horizontal stride and width that Align1 has there.
constexpr SField SourceSwizzle(uint32_t source, uint32_t component) {
    const uint32_t first = component < 2 ? 2 * component : 12 + 2 * component;
    return Source(source, first, first + 1);
}

inline constexpr SField kFlagSubRegister = Bit(2, 25);
inline constexpr SField kFlagRegister = Bit(2, 26);

// Fills the whole word that otherwise describes source 1. The branch targets and kEndsThread lie
// in the same word.
inline constexpr SField kImmediate = Bits(3, 0, 31);
inline constexpr SField kNearTarget = Bits(3, 0, 15);
inline constexpr SField kFarTarget = Bits(3, 16, 31);
inline constexpr SField kEndsThread = Bit(3, 31);

// The fields of instructions with three sources.
inline constexpr SField kThreeToMessage = Bit(1, 0); // generation 6
inline constexpr SField kThreeFlagSubRegister = Bit(1, 1);
inline constexpr SField kThreeFlagRegister = Bit(1, 2); // from generation 7
inline constexpr SField kThreeSourceType = Bits(1, 10, 11);
inline constexpr SField kThreeDestinationType = Bits(1, 12, 13);
inline constexpr SField kThreeWriteMask = Bits(1, 17, 20);
inline constexpr SField kThreeDestinationSubRegister = Bits(1, 21, 23);
inline constexpr SField kThreeDestinationRegister = Bits(1, 24, 31);
constexpr SField ThreeAbsolute(uint32_t source) {
    return Bit(1, 4 + 2 * source);
}
constexpr SField ThreeNegate(uint32_t source) {
    return Bit(1, 5 + 2 * source);
}
// In an instruction with three sources, each of them takes 21 bits from the third word on.
constexpr SField Three(uint32_t source, uint32_t first, uint32_t width) {
    // Counts from bit 64 without regard to words: the sources begin at bits 64, 85 and 106, and
    // the sub-register of source 1 lies across words 2 and 3.
    return {64 + 21 * source + first, width};
}
constexpr SField ThreeReplicate(uint32_t source) {
    return Three(source, 0, 1);
}
constexpr SField ThreeSwizzle(uint32_t source, uint32_t component) {
    return Three(source, 1 + 2 * component, 2);
}
constexpr SField ThreeSubRegister(uint32_t source) {
    return Three(source, 9, 3);
}
constexpr SField ThreeRegister(uint32_t source) {
    return Three(source, 12, 8);
}

} // namespace field
} // namespace eu
