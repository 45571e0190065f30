/*
 * Checks Montgomery arithmetic against OpenSSL, with Fermat's test on curve primes, and on moduli
 * that must be refused. The order is the same throughout: set the modulus, bring a factor into
 * Montgomery form, multiply or raise it, then leave the form where a plain number is wanted.
 * Results often replace an operand, so the functions must allow that.
 */
#include "crypto/montgomery.h"

#include <gtest/gtest.h>

#include <array>

#include "support/signing/reference.h"

namespace crypto {
namespace {

using reference::Number;

TEST(Montgomery, AgreesWithTheReference) {
    reference::Random random(104);
    for (int i = 0; i < 3000 && !HasFailure(); ++i) {
        std::vector<uint32_t> words = random.Words(1 + random.Below(kMostModulusWords));
        // Montgomery reduction needs the inverse of the modulus modulo a power of two, which only
        // odd numbers have.
        words[0] |= 1;
        const Number modulus(words);
        // Modulo 1 every number is 0, so there is nothing to compare.
        if (BN_is_one(modulus))
            continue;
        MontgomeryContext context;
        ASSERT_EQ(MontgomerySetModulus(words, context), ArithmeticStatus::Success);

        EcNumber a, b, exponent, any, form, result;
        random.FillBelow(a, context.modulus);
        random.FillBelow(b, context.modulus);
        // Not held below the modulus, unlike a and b: turning it into a form has to reduce it as
        // well.
        random.Fill(any, kMostModulusWords);
        random.Fill(exponent, 2);
        const Number x(a), y(b);
        SCOPED_TRACE(
            testing::Message() << "case " << i << ": " << modulus << ", " << x << ", " << y);

        Number expected;
        BN_mod_mul(expected, x, y, modulus, reference::Context());
        MontgomeryToForm(a, context, form);
        // With form = a * R, the product is a * R * b / R = a * b. One factor in form and one
        // plain therefore give a plain result.
        MontgomeryMultiply(form, b, context, result);
        EXPECT_EQ(Number(result), expected);

        // A form turns into a plain number when it is multiplied with 1.
        BN_nnmod(expected, Number(any), modulus, reference::Context());
        MontgomeryToForm(any, context, result);
        MontgomeryMultiply(result, BigNumConstOne, context, result);
        EXPECT_EQ(Number(result), expected);

        exponent.isNegative = false;
        BN_mod_exp(expected, x, Number(exponent), modulus, reference::Context());
        // Base and result are the same number here. The power is still in form, which the
        // multiplication with 1 then removes.
        MontgomeryPower(form, exponent, context, form);
        MontgomeryMultiply(form, BigNumConstOne, context, result);
        EXPECT_EQ(Number(result), expected);
    }
}

// Fermat's test, which any prime passes; it takes exponents as long as the modulus.
TEST(Montgomery, TellsPrimesFromOtherNumbers) {
    PrimeRecord record;
    for (EcCurveId id : {EcCurveId::Secp112r1, EcCurveId::P256, EcCurveId::P521}) {
        EcCurve curve;
        ASSERT_EQ(EcCurveSelect(id, curve), ArithmeticStatus::Success);
        for (bool isPrime : {true, false}) {
            BigNum& candidate = record.first;
            BigNumCopy(curve.parameters.p, candidate);
            if (!isPrime)
                BigNumSubtract(candidate, BigNumConstTwo, candidate);
            ASSERT_EQ(
                MontgomerySetModulus(
                    {candidate.digits, static_cast<size_t>(candidate.length)}, record.context),
                ArithmeticStatus::Success);
            // The modulus is already set, so the candidate can now become the exponent, one less
            // than the modulus.
            BigNumSubtract(candidate, BigNumConstOne, candidate);
            MontgomeryToForm(BigNumConstTwo, record.context, record.second);
            MontgomeryPower(record.second, candidate, record.context, record.second);
            // The power is still in form, so it is compared with the form of 1 and not with 1
            // itself.
            EXPECT_EQ(BigNumCompare(record.second, record.context.one) == 0, isPrime);
        }
    }
}

TEST(Montgomery, RefusesAnEvenModulusAndKeepsTheOldOne) {
    MontgomeryContext context;
    ASSERT_EQ(MontgomerySetModulus(std::array{7u}, context), ArithmeticStatus::Success);
    // The low word comes first, so this is 2^32, an even number. The next modulus is odd, and only
    // its count of words rules it out.
    EXPECT_EQ(MontgomerySetModulus(std::array{0u, 1u}, context), ArithmeticStatus::NoInverse);
    EXPECT_EQ(MontgomerySetModulus(std::array<uint32_t, kMostModulusWords + 1>{1}, context),
        ArithmeticStatus::TooLarge);
    BigNumHolder<1> result;
    const BigNumHolder<1> three(3), five(5);
    MontgomeryToForm(three, context, result);
    MontgomeryMultiply(result, five, context, result);
    // 3 * 5 = 15, which is 1 modulo 7: the first modulus is still in place after both refusals.
    EXPECT_EQ(Number(result), Number(1));
}

} // namespace
} // namespace crypto
