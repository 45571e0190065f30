// Conversions between big-endian byte strings, in which keys, signatures and digests travel, and
// words, least significant first, with which the arithmetic works.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

namespace crypto {

static_assert(std::endian::native == std::endian::little);

// Reads a word at any address.
inline uint32_t LoadBigEndian(const uint8_t* bytes) {
    uint32_t word;
    std::memcpy(&word, bytes, sizeof(word));
    return __builtin_bswap32(word);
}

inline void StoreBigEndian(uint32_t word, uint8_t* bytes) {
    word = __builtin_bswap32(word);
    std::memcpy(bytes, &word, sizeof(word));
}

// Answers the number of words written: one for each four bytes or part of them, and a single zero
// word for an empty string. Answers 0, with nothing written, when there is no room for them.
int WordsFromBytesBE(std::span<uint32_t> words, std::span<const uint8_t> bytes);

// Writes the number right-aligned, with zeros before it. Answers false, with nothing written, when
// it does not fit.
[[nodiscard]] bool WordsToBytesBE(std::span<uint8_t> bytes, std::span<const uint32_t> words);

} // namespace crypto
