// Division, and what rests on it.
#include <algorithm>

#include "crypto/big_num.h"
#include "crypto/euclid.h"

namespace crypto {

namespace {

std::span<const uint32_t> Significant(const uint32_t* words, int count) {
    return {words, static_cast<size_t>(LengthOfWords(words, count))};
}

// Writes the remainder from 0 to |modulus| - 1, in as many words as the modulus has.
void Reduce(const BigNum& a, const BigNum& modulus, uint32_t* remainder) {
    const int count = modulus.length;
    DivideWords(a.digits, a.length, modulus.digits, count, nullptr, remainder);
    if (a.isNegative && BitLengthOfWords(remainder, count) != 0)
        SubtractWords(modulus.digits, remainder, remainder, count);
}

} // namespace

ArithmeticStatus BigNumDivide(
    const BigNum& a, const BigNum& b, BigNum& quotient, BigNum& remainder) {
    if (BigNumIsZero(b))
        return ArithmeticStatus::NoInverse;
    uint32_t quotientWords[kMostWords];
    uint32_t remainderWords[kMostWords];
    DivideWords(a.digits, a.length, b.digits, b.length, quotientWords, remainderWords);
    const auto quotientValue = Significant(quotientWords, a.length);
    const auto remainderValue = Significant(remainderWords, b.length);
    if (remainderValue.size() > static_cast<size_t>(remainder.capacity))
        return ArithmeticStatus::TooLarge;
    // Either destination may be an operand, so the sign of a is read before they are written.
    const bool isRemainderNegative = a.isNegative;
    const ArithmeticStatus status =
        BigNumSetWords(a.isNegative != b.isNegative, quotientValue, quotient);
    if (status != ArithmeticStatus::Success)
        return status;
    return BigNumSetWords(isRemainderNegative, remainderValue, remainder);
}

ArithmeticStatus BigNumMod(const BigNum& a, const BigNum& modulus, BigNum& remainder) {
    if (BigNumIsZero(modulus))
        return ArithmeticStatus::NoInverse;
    uint32_t words[kMostWords];
    Reduce(a, modulus, words);
    return BigNumSetWords(false, Significant(words, modulus.length), remainder);
}

ArithmeticStatus BigNumGcd(const BigNum& a, const BigNum& b, BigNum& divisor) {
    if (BigNumIsZero(a) && BigNumIsZero(b))
        return ArithmeticStatus::GcdOfZeros;
    uint32_t words[kMostWords];
    GcdOfWords(a.digits, a.length, b.digits, b.length, words);
    return BigNumSetWords(false, Significant(words, std::max(a.length, b.length)), divisor);
}

ArithmeticStatus BigNumModInverse(const BigNum& a, const BigNum& modulus, BigNum& inverse) {
    if (BigNumIsZero(modulus))
        return ArithmeticStatus::NoInverse;
    uint32_t words[kMostWords];
    Reduce(a, modulus, words);
    if (!InvertWords(words, modulus.digits, modulus.length, words))
        return ArithmeticStatus::NoInverse;
    return BigNumSetWords(false, Significant(words, modulus.length), inverse);
}

} // namespace crypto
