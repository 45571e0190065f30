// Multiplication modulo an odd number without divisions.
//
// A number a is kept as a * R modulo m, its Montgomery form, with R the power of two just above the
// words of m. The product of two such forms is reduced by a multiplication with 1 / R, which only
// takes additions, and is a form again.
#pragma once

#include <cstdint>
#include <span>

#include "crypto/big_num_holder.h"

namespace crypto {

// The words of the largest modulus, the prime of the largest curve.
inline constexpr int kMostModulusWords = 17;

// A modulus and what is computed from it once; read-only afterwards.
struct MontgomeryContext {
    using Number = BigNumHolder<kMostModulusWords>;

    Number modulus;
    // R, R^2 and R^3, each modulo m.
    Number one;
    Number rSquared;
    Number rCubed;
    // -1 / m modulo 2^32: what clears a word when that multiple of m is added.
    uint32_t clearingFactor = 0;
};

// What checking or generating a prime works on.
struct PrimeRecord {
    MontgomeryContext::Number first;
    MontgomeryContext::Number second;
    MontgomeryContext context;
};

// In all functions below, a result needs room for as many words as the modulus has, and may be an
// operand.

// Answers NoInverse for an even modulus and leaves the context as it was.
ArithmeticStatus MontgomerySetModulus(
    std::span<const uint32_t> modulus, MontgomeryContext& context);

// form = a * R, for any a.
void MontgomeryToForm(const BigNum& a, const MontgomeryContext& context, BigNum& form);
// product = a * b / R. Both must lie between 0 and R, and one of them below the modulus: of two
// forms the result is their product's form, of a form and a plain number it is a plain number.
void MontgomeryMultiply(
    const BigNum& a, const BigNum& b, const MontgomeryContext& context, BigNum& product);
// The base and the power are forms, the exponent is a plain number whose sign is not looked at.
// No caller reaches this.
void MontgomeryPower(
    const BigNum& base, const BigNum& exponent, const MontgomeryContext& context, BigNum& power);

} // namespace crypto
