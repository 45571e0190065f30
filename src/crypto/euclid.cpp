#include "crypto/euclid.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "crypto/word_arithmetic.h"

namespace crypto {

namespace {

struct SMagnitude {
    uint32_t words[kMostWords + 1] = {};
    int length = 1;

    SMagnitude() = default;
    SMagnitude(const uint32_t* source, int count) : length(LengthOfWords(source, count)) {
        std::copy_n(source, count, words);
    }
    bool IsZero() const { return length == 1 && words[0] == 0; }
};

// What several steps of the algorithm do at once: (larger, smaller) becomes
// (a * larger + b * smaller, c * larger + d * smaller). Factors of one row have opposite signs.
struct SSteps {
    int64_t a = 1, b = 0;
    int64_t c = 0, d = 1;
    bool isCountOdd = false;
};

// Leading bits that decide the quotients. The factors that they can prove have at most half as
// many, so that products of a factor and a word, and their sums below, stay within 64 bits.
constexpr int kLeadingBits = 62;

int64_t LeadingBits(const SMagnitude& number, int lowestBit) {
    unsigned __int128 bits = 0;
    for (int i = lowestBit / 32 + 2; i >= lowestBit / 32; --i)
        bits = bits << 32 | (i < number.length ? number.words[i] : 0);
    return static_cast<int64_t>(bits >> (lowestBit % 32));
}

// Divides on as long as the leading bits prove the quotient (Lehmer's method, with Knuth's test).
SSteps TakeSteps(const SMagnitude& larger, const SMagnitude& smaller) {
    const int lowestBit = std::max(BitLengthOfWords(larger.words, larger.length) - kLeadingBits, 0);
    int64_t high = LeadingBits(larger, lowestBit);
    int64_t low = LeadingBits(smaller, lowestBit);
    SSteps steps;
    while (low + steps.c != 0 && low + steps.d != 0) {
        const int64_t quotient = (high + steps.a) / (low + steps.c);
        if (quotient != (high + steps.b) / (low + steps.d))
            break;
        steps = {steps.c, steps.d, steps.a - quotient * steps.c, steps.b - quotient * steps.d,
            !steps.isCountOdd};
        high = std::exchange(low, high - quotient * low);
    }
    return steps;
}

// The pair that the algorithm reduces, and how the number that began as the smaller one enters each
// of the two: by what factor, modulo the number that began as the larger one. The signs of these
// factors alternate with the steps, so that magnitudes are enough.
class CEuclid {
public:
    CEuclid(const SMagnitude& larger, const SMagnitude& smaller)
        : larger_(larger), smaller_(smaller) {
        smallerFactor_.words[0] = 1;
    }

    void Run() {
        while (!smaller_.IsZero()) {
            const SSteps steps = TakeSteps(larger_, smaller_);
            if (steps.b == 0)
                Divide();
            else
                Apply(steps);
        }
    }

    const SMagnitude& Divisor() const { return larger_; }
    const SMagnitude& Factor() const { return largerFactor_; }
    bool IsFactorNegative() const { return !isCountOdd_; }

private:
    void Divide() {
        uint32_t quotient[kMostWords + 1];
        SMagnitude rest;
        DivideWords(
            larger_.words, larger_.length, smaller_.words, smaller_.length, quotient, rest.words);
        const int quotientLength = LengthOfWords(quotient, larger_.length);
        rest.length = LengthOfWords(rest.words, smaller_.length);

        uint32_t product[2 * kMostWords + 2];
        const int productCount = quotientLength + smallerFactor_.length;
        WordArrayMul(
            quotient, quotientLength, smallerFactor_.words, smallerFactor_.length, product);
        SMagnitude factor;
        factor.length = AddWords(product, LengthOfWords(product, productCount), largerFactor_.words,
            largerFactor_.length, factor.words);

        larger_ = std::exchange(smaller_, rest);
        largerFactor_ = std::exchange(smallerFactor_, factor);
        isCountOdd_ = !isCountOdd_;
    }

    void Apply(const SSteps& steps) {
        const SMagnitude larger = larger_;
        Combine(steps.a, larger, steps.b, smaller_, larger_);
        Combine(steps.c, larger, steps.d, smaller_, smaller_);
        const SMagnitude largerFactor = largerFactor_;
        CombineMagnitudes(steps.a, largerFactor, steps.b, smallerFactor_, largerFactor_);
        CombineMagnitudes(steps.c, largerFactor, steps.d, smallerFactor_, smallerFactor_);
        isCountOdd_ ^= steps.isCountOdd;
    }

    // result = a * x + b * y, which is not negative and no longer than x.
    static void Combine(
        int64_t a, const SMagnitude& x, int64_t b, const SMagnitude& y, SMagnitude& result) {
        const int count = x.length;
        int64_t carry = 0;
        for (int i = 0; i < count; ++i) {
            carry += a * x.words[i] + b * y.words[i];
            result.words[i] = static_cast<uint32_t>(carry);
            carry >>= 32;
        }
        result.length = LengthOfWords(result.words, count);
    }

    // result = |a| * x + |b| * y.
    static void CombineMagnitudes(
        int64_t a, const SMagnitude& x, int64_t b, const SMagnitude& y, SMagnitude& result) {
        const uint64_t xFactor = std::abs(a);
        const uint64_t yFactor = std::abs(b);
        const int count = std::max(x.length, y.length);
        uint64_t carry = 0;
        for (int i = 0; i < count; ++i) {
            carry += xFactor * x.words[i] + yFactor * y.words[i];
            result.words[i] = static_cast<uint32_t>(carry);
            carry >>= 32;
        }
        result.words[count] = static_cast<uint32_t>(carry);
        result.length = LengthOfWords(result.words, count + 1);
    }

    SMagnitude larger_;
    SMagnitude smaller_;
    SMagnitude largerFactor_;
    SMagnitude smallerFactor_;
    bool isCountOdd_ = false;
};

} // namespace

void GcdOfWords(const uint32_t* a, int aCount, const uint32_t* b, int bCount, uint32_t* divisor) {
    SMagnitude larger(a, aCount);
    SMagnitude smaller(b, bCount);
    if (CompareWords(a, aCount, b, bCount) < 0)
        std::swap(larger, smaller);
    CEuclid euclid(larger, smaller);
    euclid.Run();
    std::copy_n(euclid.Divisor().words, std::max(aCount, bCount), divisor);
}

bool InvertWords(const uint32_t* a, const uint32_t* modulus, int count, uint32_t* inverse) {
    const SMagnitude number(a, count);
    if (number.IsZero())
        return false;
    CEuclid euclid(SMagnitude(modulus, count), number);
    euclid.Run();
    const SMagnitude& divisor = euclid.Divisor();
    if (divisor.length != 1 || divisor.words[0] != 1)
        return false;
    if (euclid.IsFactorNegative())
        SubtractWords(modulus, euclid.Factor().words, inverse, count);
    else
        std::copy_n(euclid.Factor().words, count, inverse);
    return true;
}

} // namespace crypto
