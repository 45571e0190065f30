/*
 * Runs the same tests over six prime fields that have their own reduction code and compares each
 * result with OpenSSL. The type list joins a field with the curve that supplies its prime, and the
 * fixture loads that prime for each test. One test feeds pairs of residues to the arithmetic
 * operations; the other feeds numbers of double width straight to the reduction.
 */
#include "crypto/special_prime_fields.h"

#include <gtest/gtest.h>

#include "support/signing/reference.h"

namespace crypto {
namespace {

using reference::Number;

// Carries the curve's id along with the field type, because a typed test receives nothing but a
// type.
template <class FieldType, EcCurveId kCurve>
struct FieldOf {
    using Field = FieldType;
    static constexpr EcCurveId kId = kCurve;
};

template <class Case>
class SpecialPrimeFields : public testing::Test {
protected:
    SpecialPrimeFields() {
        EcCurveSelect(Case::kId, curve_);
        prime_ = Number(curve_.parameters.p);
    }

    // Compares all operations on two residues, also when the result replaces an operand.
    void Check(const BigNum& a, const BigNum& b) {
        const Number x(a), y(b);
        SCOPED_TRACE(testing::Message() << x << ", " << y);
        Number expected;
        EcNumber result;

        BN_mod_add(expected, x, y, prime_, reference::Context());
        Field::Add(a, b, result);
        EXPECT_EQ(Number(result), expected);
        BN_mod_sub(expected, x, y, prime_, reference::Context());
        Field::Sub(a, b, result);
        EXPECT_EQ(Number(result), expected);
        // Halving is checked by doubling the result again. The half of 1 is (p + 1) / 2, and twice
        // that is p + 1, which is 1 again.
        Field::Halve(a, result);
        Field::Add(result, result, result);
        EXPECT_EQ(Number(result), x);

        BN_mod_mul(expected, x, y, prime_, reference::Context());
        // The operand is copied into the result first, so that the multiplication overwrites what
        // it reads. The second product does the same with the other operand.
        BigNumCopy(a, result);
        Field::Mul(result, b, result);
        EXPECT_EQ(Number(result), expected);
        BigNumCopy(b, result);
        Field::Mul(a, result, result);
        EXPECT_EQ(Number(result), expected);
        BN_mod_sqr(expected, x, prime_, reference::Context());
        BigNumCopy(a, result);
        Field::Sqr(result, result);
        EXPECT_EQ(Number(result), expected);
        // The highest word in use must not be zero, or the length would be too large; zero itself
        // may keep a length of 1.
        EXPECT_FALSE(result.length > 1 && result.digits[result.length - 1] == 0);
    }

    using Field = typename Case::Field;
    EcCurve curve_;
    Number prime_;
};

using Cases =
    testing::Types<FieldOf<P521Field, EcCurveId::P521>, FieldOf<P384Field, EcCurveId::P384>,
        FieldOf<P256Field, EcCurveId::P256>, FieldOf<P224Field, EcCurveId::P224>,
        FieldOf<P192Field, EcCurveId::P192>, FieldOf<Secp128Field, EcCurveId::Secp128r1>>;
TYPED_TEST_SUITE(SpecialPrimeFields, Cases);

TYPED_TEST(SpecialPrimeFields, AgreesWithTheReference) {
    const BigNum& prime = this->curve_.parameters.p;
    // They become 0, 1, p - 1, p - 2 and half of p: the places where a sum, difference or half
    // just does or does not need a correction.
    EcNumber edges[5];
    BigNumSetSmall(edges[1], 1);
    BigNumSubtract(prime, BigNumConstOne, edges[2]);
    BigNumSubtract(edges[2], BigNumConstOne, edges[3]);
    BigNumDivide(prime, BigNumConstTwo, edges[4], edges[0]);
    // Set last, because the division above used it for its other result.
    BigNumSetZero(edges[0]);
    // All 25 ordered pairs, among them each number with itself.
    for (const EcNumber& a : edges) {
        for (const EcNumber& b : edges)
            this->Check(a, b);
    }
    reference::Random random(121);
    for (int i = 0; i < 5000 && !this->HasFailure(); ++i) {
        SCOPED_TRACE(i);
        EcNumber a, b;
        random.FillBelow(a, prime);
        random.FillBelow(b, prime);
        this->Check(a, b);
    }
}

// Beyond what products of residues reach: every fold and every correction.
TYPED_TEST(SpecialPrimeFields, ReducesAnyDoubleWidthNumber) {
    using Field = typename TestFixture::Field;
    const BigNum& prime = this->curve_.parameters.p;
    // As many words as a product of two residues can take. Random words may exceed the largest
    // product, (p - 1)^2.
    const size_t count = 2 * prime.length;
    reference::Random random(122);
    EcNumber result;
    for (int i = 0; i < 20000 && !this->HasFailure(); ++i) {
        std::vector<uint32_t> words = random.Words(count);
        if (i == 0)
            std::ranges::fill(words, UINT32_MAX);
        if (i == 1)
            std::ranges::fill(words, 0u);
        // Just around the prime and its multiples by powers of two.
        if (i % 8 == 2) {
            BigNumHolder<kMostWords> number;
            // Makes p * 2^k - 1, p * 2^k or p * 2^k + 1. Since k is below the bit length of p, the
            // number fits the double width. Adding 0 to 2 before taking 1 away keeps it from going
            // below the multiple by more than one.
            BigNumSetPowerOfTwo(number, random.Below(BigNumBitLength(prime)));
            BigNumMultiply(number, prime, number);
            BigNumAdd(number, BigNumHolder<1>(random.Below(3)), number);
            BigNumSubtract(number, BigNumConstOne, number);
            ASSERT_TRUE(BigNumGetWords(number, words));
        }
        // Few terms, whose sum is small or negative.
        if (i % 8 == 3) {
            std::ranges::fill(words, 0u);
            // Sets two to four words to 1; fewer remain if the same place is drawn twice.
            for (uint32_t terms = 2 + random.Below(3); terms > 0; --terms)
                words[random.Below(count)] = 1;
        }
        SCOPED_TRACE(testing::Message() << "case " << i << ": " << Number(words));
        Number expected;
        BN_nnmod(expected, Number(words), this->prime_, reference::Context());
        // Leaves old digits in the result, so a reduction that fails to set some part of it is
        // noticed.
        BigNumSetWords(true, random.Words(kEcWords), result);
        Field::Reduce(words, result);
        EXPECT_EQ(Number(result), expected);
    }
}

} // namespace
} // namespace crypto
