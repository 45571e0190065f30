/*
 * Computes sums, differences, products and halves modulo six primes, with code generated from each
 * prime's kBits and kTerms. Operands are loaded from 32-bit words into 64-bit limbs, worked on
 * there and stored back, after which Finish sets length and sign. Add, Sub and Halve need at most
 * one masked addition of the prime, while Mul, Sqr and Reduce pass a number of double length
 * through ReduceWords. Load takes as many words as the prime has, whatever the operand's length,
 * so the words above that length must be zero.
 */
#include "crypto/special_prime_fields.h"

#include <immintrin.h>

#include <algorithm>
#include <array>

#include "crypto/word_arithmetic.h"

namespace crypto {

// Each prime is 2^kBits less a few powers of two. kTerms lists those powers: for each word of 32
// bits, the factor with which its lowest bit counts.

struct P521Prime { // 2^521 - 1
    static constexpr int kBits = 521;
    static constexpr std::array<int, 17> kTerms = {1};
};

struct P384Prime { // 2^384 - 2^128 - 2^96 + 2^32 - 1
    static constexpr int kBits = 384;
    static constexpr std::array<int, 12> kTerms = {1, -1, 0, 1, 1};
};

// Modulo this prime, 2^256 equals 2^224 - 2^192 - 2^96 + 1, so words 7, 6, 3 and 0 have the
// factors 1, -1, -1 and 1: the reverse of the signs in the prime itself.
struct P256Prime { // 2^256 - 2^224 + 2^192 + 2^96 - 1
    static constexpr int kBits = 256;
    static constexpr std::array<int, 8> kTerms = {1, 0, 0, -1, 0, 0, -1, 1};
};

struct P224Prime { // 2^224 - 2^96 + 1
    static constexpr int kBits = 224;
    static constexpr std::array<int, 7> kTerms = {-1, 0, 0, 1};
};

struct P192Prime { // 2^192 - 2^64 - 1
    static constexpr int kBits = 192;
    static constexpr std::array<int, 6> kTerms = {1, 0, 1};
};

struct Secp128Prime { // 2^128 - 2^97 - 1
    static constexpr int kBits = 128;
    static constexpr std::array<int, 4> kTerms = {1, 0, 0, 2};
};

namespace {

template <class Prime>
constexpr int kWords = Prime::kTerms.size();

// The prime itself, as 2^kBits less its terms. For 521 bits, word 16 gets the borrow of -1 from
// below plus 2^9, which is 0x1FF. For the other primes 2^kBits lies just above the last word, so
// it is not added and the borrow left at the end is dropped.
template <class Prime>
constexpr std::array<uint32_t, kWords<Prime>> kValue = [] {
    std::array<uint32_t, kWords<Prime>> value{};
    int64_t carry = 0;
    for (int i = 0; i < kWords<Prime>; ++i) {
        carry -= Prime::kTerms[i];
        if (i == Prime::kBits / 32)
            carry += int64_t{1} << (Prime::kBits % 32);
        value[i] = static_cast<uint32_t>(carry);
        carry >>= 32;
    }
    return value;
}();

// The arithmetic runs on pairs of words, with a quarter of the multiplications. An odd word stands
// alone in the last limb.
using Limb = unsigned long long;
template <class Prime>
constexpr int kLimbs = (kWords<Prime> + 1) / 2;
template <class Prime>
using Limbs = std::array<Limb, kLimbs<Prime>>;

template <class Prime>
constexpr Limbs<Prime> Load(const uint32_t* words) {
    Limbs<Prime> limbs{};
#pragma GCC unroll 17
    for (int i = 0; i < kWords<Prime>; ++i)
        limbs[i / 2] |= Limb{words[i]} << (i % 2 * 32);
    return limbs;
}

// Gives the number the length that goes with its new words.
template <class Prime>
void Finish(BigNum& number) {
    // Words of an older, longer value would otherwise stay behind above the new length.
    if (number.length > kWords<Prime>) [[unlikely]]
        std::fill_n(number.digits + kWords<Prime>, number.length - kWords<Prime>, 0u);
    number.length = LengthOfWords(number.digits, kWords<Prime>);
    number.isNegative = false;
}

template <class Prime>
[[gnu::always_inline]] inline void Store(const Limbs<Prime>& limbs, BigNum& number) {
#pragma GCC unroll 17
    for (int i = 0; i < kWords<Prime>; ++i)
        number.digits[i] = static_cast<uint32_t>(limbs[i / 2] >> (i % 2 * 32));
    Finish<Prime>(number);
}

// AddLimbs answers the carry, SubtractLimbs the borrow.
template <class Prime>
bool AddLimbs(const Limbs<Prime>& a, const Limbs<Prime>& b, Limbs<Prime>& sum) {
    unsigned char carry = 0;
#pragma GCC unroll 9
    for (int i = 0; i < kLimbs<Prime>; ++i)
        carry = _addcarry_u64(carry, a[i], b[i], &sum[i]);
    return carry;
}

template <class Prime>
bool SubtractLimbs(const Limbs<Prime>& a, const Limbs<Prime>& b, Limbs<Prime>& difference) {
    unsigned char borrow = 0;
#pragma GCC unroll 9
    for (int i = 0; i < kLimbs<Prime>; ++i)
        borrow = _subborrow_u64(borrow, a[i], b[i], &difference[i]);
    return borrow;
}

// Adds the prime or nothing. Residues are random: a branch would be predicted wrongly half the
// time.
template <class Prime>
bool AddPrimeIf(bool condition, Limbs<Prime>& limbs) {
    const Limb mask = 0 - Limb{condition};
    Limbs<Prime> addend = Load<Prime>(kValue<Prime>.data());
#pragma GCC unroll 9
    for (Limb& limb : addend)
        limb &= mask;
    return AddLimbs<Prime>(limbs, addend, limbs);
}

// Reduces a number of twice the prime's words, which word(i) answers. They are added up by what
// 2^(32 * i) leaves modulo the prime, from the highest i down. The sums are signed and stay far
// below 64 bits.
template <class Prime, class Word>
void ReduceWords(Word word, BigNum& remainder) {
    constexpr int kCount = kWords<Prime>;
    // The bit of the top word that stands for 2^kBits.
    constexpr int kTopBit = Prime::kBits - 32 * (kCount - 1);
    // All words are read before the remainder is written, so they may come from the remainder's
    // own digits.
    std::array<int64_t, 2 * kCount> sums;
#pragma GCC unroll 34
    for (int i = 0; i < 2 * kCount; ++i)
        sums[i] = word(i);
#pragma GCC unroll 17
    // Word i counts as 2^kBits * 2^(32 - kTopBit) at word i - kCount; the extra factor is 2^23 for
    // 521 bits and 1 for the others. Terms can land on words that must still be folded themselves,
    // hence the way down: with 192 bits, word 11 goes to words 5 and 7, and word 7 later to 1 and
    // 3.
    for (int i = 2 * kCount - 1; i >= kCount; --i) {
#pragma GCC unroll 17
        for (int j = 0; j < kCount; ++j)
            sums[i - kCount + j] += sums[i] * Prime::kTerms[j] * (int64_t{1} << (32 - kTopBit));
    }

    // How often 2^kBits fits, as far as the two top sums tell. Carries from below them hardly ever
    // change it.
    const int64_t multiple = (sums[kCount - 1] + (sums[kCount - 2] >> 32)) >> kTopBit;
    // Taking multiple * 2^kBits away here and adding multiple times the terms below leaves the
    // residue as it was. The shift rounds down, so negative sums work the same way.
    sums[kCount - 1] -= multiple * (int64_t{1} << kTopBit);
    int64_t carry = 0;
    std::array<uint32_t, kCount> words;
#pragma GCC unroll 17
    for (int i = 0; i < kCount; ++i) {
        carry += sums[i] + multiple * Prime::kTerms[i];
        words[i] = static_cast<uint32_t>(carry);
        carry >>= 32;
    }
    Store<Prime>(Load<Prime>(words.data()), remainder);

    // Comparing the top word alone misses no number that needs correcting, though it also catches
    // some that do not; the loops then decide exactly. The length is worked out again because the
    // correction can shorten the number.
    if (carry != 0 || words[kCount - 1] >= kValue<Prime>[kCount - 1]) [[unlikely]] {
        const uint32_t* prime = kValue<Prime>.data();
        uint32_t* digits = remainder.digits;
        while (carry < 0)
            carry += AddWords(digits, prime, digits, kCount);
        while (carry > 0 || CompareWords(digits, prime, kCount) >= 0)
            carry -= SubtractWords(digits, prime, digits, kCount);
        Finish<Prime>(remainder);
    }
}

} // namespace

template <class Prime>
void CSpecialPrimeField<Prime>::Add(const BigNum& a, const BigNum& b, BigNum& sum) {
    Limbs<Prime> limbs;
    const bool carry = AddLimbs<Prime>(Load<Prime>(a.digits), Load<Prime>(b.digits), limbs);
    const bool borrow = SubtractLimbs<Prime>(limbs, Load<Prime>(kValue<Prime>.data()), limbs);
    // The true sum is below the prime only when the subtraction borrows and the addition had no
    // carry; the prime is then added back. With both, the borrow uses up the carry and the
    // difference stands.
    AddPrimeIf<Prime>(borrow > carry, limbs);
    Store<Prime>(limbs, sum);
}

template <class Prime>
void CSpecialPrimeField<Prime>::Sub(const BigNum& a, const BigNum& b, BigNum& difference) {
    Limbs<Prime> limbs;
    const bool borrow = SubtractLimbs<Prime>(Load<Prime>(a.digits), Load<Prime>(b.digits), limbs);
    // A borrow means that the limbs wrapped below zero; adding the prime wraps them back, so 2 - 5
    // gives p - 3.
    AddPrimeIf<Prime>(borrow, limbs);
    Store<Prime>(limbs, difference);
}

template <class Prime>
void CSpecialPrimeField<Prime>::Mul(const BigNum& a, const BigNum& b, BigNum& product) {
    constexpr int kCount = kLimbs<Prime>;
    const Limbs<Prime> x = Load<Prime>(a.digits);
    const Limbs<Prime> y = Load<Prime>(b.digits);
    std::array<Limb, 2 * kCount> limbs{};
#pragma GCC unroll 9
    // Each limb of y adds one row. Low and high halves have carry chains of their own, because a
    // high half belongs one limb further up. limbs[i + kCount] is still zero when the first chain
    // ends, so its carry is simply assigned; the second chain leaves none, as the rows so far fit
    // in the limbs up to there.
    for (int i = 0; i < kCount; ++i) {
        Limbs<Prime> low, high;
#pragma GCC unroll 9
        for (int j = 0; j < kCount; ++j) {
            const auto whole = static_cast<unsigned __int128>(x[j]) * y[i];
            low[j] = static_cast<Limb>(whole);
            high[j] = static_cast<Limb>(whole >> 64);
        }
        unsigned char carry = 0;
#pragma GCC unroll 9
        for (int j = 0; j < kCount; ++j)
            carry = _addcarry_u64(carry, limbs[i + j], low[j], &limbs[i + j]);
        limbs[i + kCount] = carry;
        carry = 0;
#pragma GCC unroll 9
        for (int j = 0; j < kCount; ++j)
            carry = _addcarry_u64(carry, limbs[i + j + 1], high[j], &limbs[i + j + 1]);
    }
    ReduceWords<Prime>(
        [&](int i) { return static_cast<uint32_t>(limbs[i / 2] >> (i % 2 * 32)); }, product);
}

template <class Prime>
void CSpecialPrimeField<Prime>::Sqr(const BigNum& a, BigNum& square) {
    Mul(a, a, square);
}

template <class Prime>
void CSpecialPrimeField<Prime>::Halve(const BigNum& a, BigNum& half) {
    Limbs<Prime> limbs = Load<Prime>(a.digits);
    // An odd number plus the odd prime is even, so the shift loses nothing: half of 1 modulo 2^521
    // - 1 is 2^520. A carry out of the limbs becomes the bit shifted in at the top.
    const Limb carry = AddPrimeIf<Prime>(limbs[0] & 1, limbs);
#pragma GCC unroll 9
    for (int i = 0; i < kLimbs<Prime>; ++i) {
        const Limb above = i + 1 < kLimbs<Prime> ? limbs[i + 1] : carry;
        limbs[i] = static_cast<Limb>((static_cast<unsigned __int128>(above) << 64 | limbs[i]) >> 1);
    }
    Store<Prime>(limbs, half);
}

template <class Prime>
void CSpecialPrimeField<Prime>::Reduce(std::span<const uint32_t> number, BigNum& remainder) {
    ReduceWords<Prime>([&](int i) { return number[i]; }, remainder);
}

template class CSpecialPrimeField<P521Prime>;
template class CSpecialPrimeField<P384Prime>;
template class CSpecialPrimeField<P256Prime>;
template class CSpecialPrimeField<P224Prime>;
template class CSpecialPrimeField<P192Prime>;
template class CSpecialPrimeField<Secp128Prime>;

} // namespace crypto
