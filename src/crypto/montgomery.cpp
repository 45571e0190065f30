#include "crypto/montgomery.h"

namespace crypto {

namespace {

// Newton's method: each step doubles the number of correct low bits. The first three are correct
// from the start, since any odd number is its own inverse modulo 8.
uint32_t InvertWord(uint32_t odd) {
    uint32_t inverse = odd;
    for (int correctBits = 3; correctBits < 32; correctBits *= 2)
        inverse *= 2 - odd * inverse;
    return inverse;
}

// Copies the first words when the bit is 1, else the second ones. A mask chooses them, so that the
// time taken does not give the bit away.
void ChooseWords(
    uint32_t bit, const uint32_t* first, const uint32_t* second, uint32_t* chosen, int count) {
    const uint32_t mask = 0u - bit;
    for (int i = 0; i < count; ++i)
        chosen[i] = (first[i] & mask) | (second[i] & ~mask);
}

// Divides the 2 * k words of the product by R; they must hold less than m * R.
void MontgomeryReduce(uint32_t* product, const MontgomeryContext& context, uint32_t* reduced) {
    const uint32_t* modulus = context.modulus.digits;
    const int count = context.modulus.length;
    uint32_t top = 0;
    for (int i = 0; i < count; ++i) {
        const uint32_t factor = product[i] * context.clearingFactor;
        const uint64_t sum =
            uint64_t{AddMultiple(modulus, count, factor, product + i)} + product[i + count] + top;
        product[i + count] = static_cast<uint32_t>(sum);
        top = static_cast<uint32_t>(sum >> 32);
    }
    const uint32_t* high = product + count;
    uint32_t difference[kMostModulusWords];
    const uint32_t borrow = SubtractWords(high, modulus, difference, count);
    ChooseWords(top | (borrow ^ 1), difference, high, reduced, count);
}

} // namespace

ArithmeticStatus MontgomerySetModulus(
    std::span<const uint32_t> modulus, MontgomeryContext& context) {
    if (modulus.empty() || modulus[0] % 2 == 0)
        return ArithmeticStatus::NoInverse;
    const ArithmeticStatus status = BigNumSetWords(false, modulus, context.modulus);
    if (status != ArithmeticStatus::Success)
        return status;
    context.clearingFactor = -InvertWord(modulus[0]);

    BigNumHolder<2 * kMostModulusWords + 1> power;
    BigNumSetPowerOfTwo(power, 2 * 32 * context.modulus.length);
    BigNumMod(power, context.modulus, context.rSquared);
    MontgomeryMultiply(context.rSquared, BigNumConstOne, context, context.one);
    MontgomeryMultiply(context.rSquared, context.rSquared, context, context.rCubed);
    return ArithmeticStatus::Success;
}

void MontgomeryToForm(const BigNum& a, const MontgomeryContext& context, BigNum& form) {
    MontgomeryContext::Number reduced;
    BigNumMod(a, context.modulus, reduced);
    MontgomeryMultiply(reduced, context.rSquared, context, form);
}

void MontgomeryMultiply(
    const BigNum& a, const BigNum& b, const MontgomeryContext& context, BigNum& product) {
    const int count = context.modulus.length;
    uint32_t words[2 * kMostModulusWords] = {};
    WordArrayMul(a.digits, a.length, b.digits, b.length, words);
    MontgomeryReduce(words, context, words);
    BigNumSetWords(false, {words, static_cast<size_t>(count)}, product);
}

void MontgomeryPower(
    const BigNum& base, const BigNum& exponent, const MontgomeryContext& context, BigNum& power) {
    MontgomeryContext::Number result(context.one);
    for (int bit = BigNumBitLength(exponent) - 1; bit >= 0; --bit) {
        MontgomeryMultiply(result, result, context, result);
        if (IsBitSet(exponent.digits, bit))
            MontgomeryMultiply(result, base, context, result);
    }
    BigNumCopy(result, power);
}

} // namespace crypto
