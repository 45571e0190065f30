// Signed integers of a fixed capacity and their arithmetic. Nothing here allocates.
#pragma once

#include <cstdint>
#include <span>

#include "crypto/word_arithmetic.h"

namespace crypto {

enum class ArithmeticStatus : int32_t {
    Success = 0,
    GcdOfZeros = -5,
    // The destination's capacity does not hold the result; it keeps its value.
    TooLarge = -11,
    // A number has no inverse. Divisions by zero and Montgomery contexts with an even modulus
    // answer this, too.
    NoInverse = -118,
    UnknownCurve = -172,
};

// A number, without the memory of its digits: BigNumHolder owns both. Functions take numbers of any
// capacity through this record.
//
// The digits are words, least significant first. Those from `length` up to the capacity are zero,
// so that code for one size of number reads all its words without a look at the length. Zero has
// length 1 and is not negative.
struct BigNum {
    uint32_t* const digits;
    const int capacity;
    int length = 1;
    bool isNegative = false;

    constexpr BigNum(uint32_t* digits, int capacity) : digits(digits), capacity(capacity) {}
    BigNum(const BigNum&) = delete;
    BigNum& operator=(const BigNum&) = delete;
};

// Sets the number to the value of the words, normalised. More words than the capacity are refused,
// even when they are zero.
ArithmeticStatus BigNumSetWords(bool isNegative, std::span<const uint32_t> words, BigNum& number);
// Writes the words of the magnitude and zeros behind them. Answers false, with nothing written,
// when there is no room.
// No caller reaches this.
[[nodiscard]] bool BigNumGetWords(const BigNum& number, std::span<uint32_t> words);

ArithmeticStatus BigNumCopy(const BigNum& source, BigNum& destination);
void BigNumSetZero(BigNum& number);
void BigNumSetSmall(BigNum& number, uint32_t value);
ArithmeticStatus BigNumSetPowerOfTwo(BigNum& number, int exponent);

inline bool BigNumIsZero(const BigNum& number) {
    return number.length == 1 && number.digits[0] == 0;
}
// Whether the magnitude is 1.
inline bool BigNumIsOne(const BigNum& number) {
    return number.length == 1 && number.digits[0] == 1;
}
inline bool BigNumIsOdd(const BigNum& number) {
    return number.digits[0] & 1;
}
// Whether a bit of the magnitude is set. Bits above the number's length are 0.
inline bool BigNumIsBitSet(const BigNum& number, int bit) {
    return bit < 32 * number.length && IsBitSet(number.digits, bit);
}
inline int BigNumBitLength(const BigNum& number) {
    return BitLengthOfWords(number.digits, number.length);
}
// BigNumCompare answers the sign of a - b, BigNumSignum that of the number: -1, 0 or 1.
int BigNumCompare(const BigNum& a, const BigNum& b);
int BigNumSignum(const BigNum& number);

// A destination may be any of the operands, but two destinations must differ.
ArithmeticStatus BigNumAdd(const BigNum& a, const BigNum& b, BigNum& sum);
ArithmeticStatus BigNumSubtract(const BigNum& a, const BigNum& b, BigNum& difference);
// No caller reaches this.
ArithmeticStatus BigNumMultiply(const BigNum& a, const BigNum& b, BigNum& product);
// sum += a * b
// No caller reaches this.
ArithmeticStatus BigNumMultiplyAdd(const BigNum& a, const BigNum& b, BigNum& sum);

// The quotient is rounded towards zero; the remainder has the sign of a. No caller reaches this.
ArithmeticStatus BigNumDivide(
    const BigNum& a, const BigNum& b, BigNum& quotient, BigNum& remainder);
// The remainder from 0 to |modulus| - 1.
ArithmeticStatus BigNumMod(const BigNum& a, const BigNum& modulus, BigNum& remainder);
// No caller reaches this.
ArithmeticStatus BigNumGcd(const BigNum& a, const BigNum& b, BigNum& divisor);
ArithmeticStatus BigNumModInverse(const BigNum& a, const BigNum& modulus, BigNum& inverse);

} // namespace crypto
