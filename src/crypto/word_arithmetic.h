// Loops over the magnitudes of numbers: arrays of 32-bit words, least significant word first.
//
// Counts are numbers of words. A length is a count without leading zero words, but at least 1. The
// result may be the array of an operand unless said otherwise.
#pragma once

#include <cstdint>

namespace crypto {

// The longest number: the product of two coordinates of the largest curve (17 words each), and a
// carry word.
inline constexpr int kMostWords = 35;

inline int LengthOfWords(const uint32_t* words, int count) {
    while (count > 1 && words[count - 1] == 0)
        --count;
    return count;
}
// The position above the highest set bit; 0 for zero.
int BitLengthOfWords(const uint32_t* words, int count);

inline bool IsBitSet(const uint32_t* words, int bit) {
    return words[bit / 32] >> (bit % 32) & 1;
}

// Negative when a < b, 0 when they are equal, positive when a > b.
int CompareWords(const uint32_t* a, const uint32_t* b, int count);
int CompareWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount);

// AddWords answers the carry, SubtractWords the borrow.
uint32_t AddWords(const uint32_t* a, const uint32_t* b, uint32_t* sum, int count);
uint32_t SubtractWords(const uint32_t* a, const uint32_t* b, uint32_t* difference, int count);

// Answers the length of the sum, which has at most one word more than the longer operand.
int AddWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* sum);
// Answers the length of the difference; a must not be less than b.
int SubtractWords(
    const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* difference);

// sum += a * factor and difference -= a * factor over count words; answer what is left for the next
// word.
uint32_t AddMultiple(const uint32_t* a, int count, uint32_t factor, uint32_t* sum);
uint32_t SubtractMultiple(const uint32_t* a, int count, uint32_t factor, uint32_t* difference);

// Writes aCount + bCount words, which must not overlap an operand.
void WordArrayMul(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* product);

// Shift by 0 to 31 bits and answer the word count: one more when bits spill over, one less (but at
// least 1) when the top word empties.
int ShiftWordsLeft(const uint32_t* words, int count, int bits, uint32_t* shifted);
int ShiftWordsRight(const uint32_t* words, int count, int bits, uint32_t* shifted);

// Divides a by b, neither longer than kMostWords; the top word of b must not be zero. Writes aCount
// words of quotient, unless that is null, and bCount words of remainder.
void DivideWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* quotient,
    uint32_t* remainder);

} // namespace crypto
