#include "crypto/joint_digits.h"

#include <algorithm>

namespace crypto {

namespace {

// Three bits of a number from `place` on, plus what lower places have carried over.
int LowBits(const BigNum& number, int place, int carry) {
    return carry + BigNumIsBitSet(number, place) + 2 * BigNumIsBitSet(number, place + 1) +
           4 * BigNumIsBitSet(number, place + 2);
}

// The digit makes the next place even as well, unless another choice lets the other number have its
// zero together with this one.
int ChooseDigit(int bits, int otherBits) {
    if (bits % 2 == 0)
        return 0;
    const int digit = 2 - bits % 4;
    const bool leavesOddHalf = bits % 8 == 3 || bits % 8 == 5;
    return leavesOddHalf && otherBits % 4 == 2 ? -digit : digit;
}

} // namespace

SJointDigits::SJointDigits(const BigNum& first, const BigNum& second) {
    const int bitCount = std::max(BigNumBitLength(first), BigNumBitLength(second));
    int firstCarry = 0;
    int secondCarry = 0;
    while (count < bitCount || firstCarry || secondCarry) {
        const int firstBits = LowBits(first, count, firstCarry);
        const int secondBits = LowBits(second, count, secondCarry);
        const int firstDigit = ChooseDigit(firstBits, secondBits);
        const int secondDigit = ChooseDigit(secondBits, firstBits);
        firstCarry = (firstCarry + BigNumIsBitSet(first, count) - firstDigit) / 2;
        secondCarry = (secondCarry + BigNumIsBitSet(second, count) - secondDigit) / 2;
        pairs[count++] = {static_cast<int8_t>(firstDigit), static_cast<int8_t>(secondDigit)};
    }
}

} // namespace crypto
