// Arithmetic modulo the primes of the larger standard curves. Each lies so close to a power of two
// that a product is reduced by adding up its own words, without a division.
//
// Operands are residues from 0 to p - 1 in plain form, and so is the result, which may be an
// operand. Numbers need a capacity of as many words as the prime has.
#pragma once

#include <cstdint>
#include <span>

#include "crypto/big_num.h"

namespace crypto {

template <class Prime>
class CSpecialPrimeField {
public:
    static void Add(const BigNum& a, const BigNum& b, BigNum& sum);
    static void Sub(const BigNum& a, const BigNum& b, BigNum& difference);
    static void Sqr(const BigNum& a, BigNum& square);
    static void Mul(const BigNum& a, const BigNum& b, BigNum& product);
    // half * 2 = a
    static void Halve(const BigNum& a, BigNum& half);
    // Takes any number of twice the prime's words.
    static void Reduce(std::span<const uint32_t> number, BigNum& remainder);
};

using P521Field = CSpecialPrimeField<struct P521Prime>;
using P384Field = CSpecialPrimeField<struct P384Prime>;
using P256Field = CSpecialPrimeField<struct P256Prime>;
using P224Field = CSpecialPrimeField<struct P224Prime>;
using P192Field = CSpecialPrimeField<struct P192Prime>;
using Secp128Field = CSpecialPrimeField<struct Secp128Prime>;

extern template class CSpecialPrimeField<P521Prime>;
extern template class CSpecialPrimeField<P384Prime>;
extern template class CSpecialPrimeField<P256Prime>;
extern template class CSpecialPrimeField<P224Prime>;
extern template class CSpecialPrimeField<P192Prime>;
extern template class CSpecialPrimeField<Secp128Prime>;

} // namespace crypto
