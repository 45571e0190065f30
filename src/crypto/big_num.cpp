#include "crypto/big_num.h"

#include <algorithm>
#include <utility>

namespace crypto {

namespace {

// The one place where results get their length and sign. `length` words are significant; the
// digits may be the words themselves.
ArithmeticStatus SetValue(bool isNegative, const uint32_t* words, int length, BigNum& number) {
    if (length > number.capacity)
        return ArithmeticStatus::TooLarge;
    if (words != number.digits)
        std::copy_n(words, length, number.digits);
    if (length < number.length)
        std::fill_n(number.digits + length, number.length - length, 0u);
    number.length = length;
    number.isNegative = isNegative && !BigNumIsZero(number);
    return ArithmeticStatus::Success;
}

struct SSigned {
    const uint32_t* words;
    int length;
    bool isNegative;
};

ArithmeticStatus Add(SSigned a, SSigned b, BigNum& sum) {
    uint32_t words[2 * kMostWords + 1];
    int length;
    if (a.isNegative == b.isNegative) {
        length = AddWords(a.words, a.length, b.words, b.length, words);
    } else {
        if (CompareWords(a.words, a.length, b.words, b.length) < 0)
            std::swap(a, b);
        length = SubtractWords(a.words, a.length, b.words, b.length, words);
    }
    return SetValue(a.isNegative, words, length, sum);
}

} // namespace

ArithmeticStatus BigNumSetWords(bool isNegative, std::span<const uint32_t> words, BigNum& number) {
    if (words.size() > static_cast<size_t>(number.capacity))
        return ArithmeticStatus::TooLarge;
    if (words.empty()) {
        BigNumSetZero(number);
        return ArithmeticStatus::Success;
    }
    const int length = LengthOfWords(words.data(), static_cast<int>(words.size()));
    return SetValue(isNegative, words.data(), length, number);
}

bool BigNumGetWords(const BigNum& number, std::span<uint32_t> words) {
    if (words.size() < static_cast<size_t>(number.length))
        return false;
    std::ranges::fill(words, 0u);
    std::copy_n(number.digits, number.length, words.data());
    return true;
}

ArithmeticStatus BigNumCopy(const BigNum& source, BigNum& destination) {
    return SetValue(source.isNegative, source.digits, source.length, destination);
}

void BigNumSetZero(BigNum& number) {
    BigNumSetSmall(number, 0);
}

void BigNumSetSmall(BigNum& number, uint32_t value) {
    SetValue(false, &value, 1, number);
}

ArithmeticStatus BigNumSetPowerOfTwo(BigNum& number, int exponent) {
    const int word = exponent / 32;
    if (word >= number.capacity)
        return ArithmeticStatus::TooLarge;
    BigNumSetZero(number);
    number.digits[word] = uint32_t{1} << (exponent % 32);
    number.length = word + 1;
    return ArithmeticStatus::Success;
}

int BigNumCompare(const BigNum& a, const BigNum& b) {
    if (a.isNegative != b.isNegative)
        return a.isNegative ? -1 : 1;
    const int order = CompareWords(a.digits, a.length, b.digits, b.length);
    if (order == 0)
        return 0;
    return (order < 0) != a.isNegative ? -1 : 1;
}

int BigNumSignum(const BigNum& number) {
    if (BigNumIsZero(number))
        return 0;
    return number.isNegative ? -1 : 1;
}

ArithmeticStatus BigNumAdd(const BigNum& a, const BigNum& b, BigNum& sum) {
    return Add({a.digits, a.length, a.isNegative}, {b.digits, b.length, b.isNegative}, sum);
}

ArithmeticStatus BigNumSubtract(const BigNum& a, const BigNum& b, BigNum& difference) {
    return Add({a.digits, a.length, a.isNegative}, {b.digits, b.length, !b.isNegative}, difference);
}

ArithmeticStatus BigNumMultiply(const BigNum& a, const BigNum& b, BigNum& product) {
    uint32_t words[2 * kMostWords];
    WordArrayMul(a.digits, a.length, b.digits, b.length, words);
    return SetValue(
        a.isNegative != b.isNegative, words, LengthOfWords(words, a.length + b.length), product);
}

ArithmeticStatus BigNumMultiplyAdd(const BigNum& a, const BigNum& b, BigNum& sum) {
    uint32_t words[2 * kMostWords];
    WordArrayMul(a.digits, a.length, b.digits, b.length, words);
    return Add({sum.digits, sum.length, sum.isNegative},
        {words, LengthOfWords(words, a.length + b.length), a.isNegative != b.isNegative}, sum);
}

} // namespace crypto
