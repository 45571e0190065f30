/*
 * Random operands of many lengths go through the BigNum arithmetic and through OpenSSL's BN
 * functions, and each result must agree in value as well as in form. Further tests let
 * destinations share storage with operands, and check refused operations and the handling of zero.
 * Results go into holders of fixed capacity, so an operation can fail for lack of room, and then
 * the destination has to keep its old value. Several operations also read their destination or
 * must leave it alone, which is why it is often preset before a call.
 */
#include "crypto/big_num_holder.h"

#include <gtest/gtest.h>

#include <array>

#include "support/signing/reference.h"

namespace crypto {
namespace {

using reference::Number;
using Status = ArithmeticStatus;

// What fixed-size code relies on: nothing but zeros above the length, and one kind of zero.
void ExpectNormalised(const BigNum& number) {
    // Zero also has a length of one, with a single zero digit. The assertion leaves this helper
    // early, so that the index length - 1 below can't become negative.
    ASSERT_GE(number.length, 1);
    if (number.length > 1) {
        EXPECT_NE(number.digits[number.length - 1], 0u);
    }
    // Digits above the length are compared too, because code that works on a fixed number of words
    // reads them without looking at the length.
    for (int i = number.length; i < number.capacity; ++i)
        EXPECT_EQ(number.digits[i], 0u) << i;
    EXPECT_FALSE(BigNumIsZero(number) && number.isNegative);
}

class BigNumArithmetic : public testing::Test {
protected:
    // The operation is called while the arguments are evaluated, and its destination is passed as
    // a reference. The body therefore sees the finished result, whatever order the arguments are
    // evaluated in.
    void Expect(Status status, const BigNum& actual, const Number& expected, const char* what) {
        SCOPED_TRACE(what);
        EXPECT_EQ(status, Status::Success);
        EXPECT_EQ(Number(actual), expected);
        ExpectNormalised(actual);
    }
};

TEST_F(BigNumArithmetic, AgreesWithTheReference) {
    // A product of two operands of half the capacity needs at most kMostWords words. The third
    // operand is one word short of the capacity, which leaves room for the carry of a sum.
    constexpr int kMostOperandWords = kMostWords / 2;
    reference::Random random(103);
    // The fixed seed repeats the same cases in each run, and the loop ends at the first case that
    // fails, so the trace names just that one.
    for (int i = 0; i < 20000 && !HasFailure(); ++i) {
        BigNumHolder<kMostWords> a, b, c, result, rest;
        random.Fill(a, kMostOperandWords);
        random.Fill(b, kMostOperandWords);
        random.Fill(c, kMostWords - 1);
        const Number x(a), y(b), z(c);
        SCOPED_TRACE(testing::Message() << "case " << i << ": " << x << ", " << y << ", " << z);
        Number expected, expectedRest;

        BN_add(expected, x, z);
        Expect(BigNumAdd(a, c, result), result, expected, "add");
        BN_sub(expected, x, z);
        Expect(BigNumSubtract(a, c, result), result, expected, "subtract");
        EXPECT_EQ(BigNumCompare(a, c), BN_cmp(x, z));
        BN_mul(expected, x, y, reference::Context());
        Expect(BigNumMultiply(a, b, result), result, expected, "multiply");
        // expected still holds x * y from the multiplication above, so adding z gives the product
        // and sum. The tested function adds to its destination, which therefore has to start as c.
        BN_add(expected, expected, z);
        result = c;
        Expect(BigNumMultiplyAdd(a, b, result), result, expected, "multiply and add");

        BN_gcd(expected, x, y, reference::Context());
        // The divisor of two zeros is refused with a status of its own, which another test checks.
        if (!BigNumIsZero(a) || !BigNumIsZero(b))
            Expect(BigNumGcd(a, b, result), result, expected, "greatest common divisor");
        if (BigNumIsZero(b))
            continue;
        // BN_div rounds towards zero and gives the remainder the sign of the dividend: -7 / 2 is
        // -3 with remainder -1. BN_nnmod below never gives a negative result, so there -7 modulo 2
        // is 1.
        BN_div(expected, expectedRest, z, y, reference::Context());
        Expect(BigNumDivide(c, b, result, rest), result, expected, "quotient");
        Expect(Status::Success, rest, expectedRest, "remainder");
        BN_nnmod(expected, z, y, reference::Context());
        Expect(BigNumMod(c, b, result), result, expected, "modulo");

        // The inverse is checked for positive moduli. y was made while b could still be negative,
        // so the reference gets a new number made from b.
        b.isNegative = false;
        // BN_mod_inverse returns null when the operands have a common factor, and that becomes
        // false here.
        const bool hasInverse = BN_mod_inverse(expected, x, Number(b), reference::Context());
        // The destination starts as c, so that a call without an inverse can be seen to leave it
        // unchanged.
        result = c;
        const Status status = BigNumModInverse(a, b, result);
        if (hasInverse) {
            Expect(status, result, expected, "inverse");
        } else {
            // Success is passed only to satisfy the helper, which then compares value and form.
            // The status that was really returned is checked in the next statement.
            Expect(Status::Success, result, z, "kept without an inverse");
            EXPECT_EQ(status, Status::NoInverse);
        }
    }
}

// Each operation first writes to a separate number, which gives the expected value, and then over
// its first operand, its second operand, and both at once. A function that writes a digit before
// it has read all it needs would differ.
TEST_F(BigNumArithmetic, ResultsMayReplaceOperands) {
    using Operation = Status (*)(const BigNum&, const BigNum&, BigNum&);
    const Operation operations[] = {BigNumAdd, BigNumSubtract, BigNumMultiply, BigNumMultiplyAdd,
        BigNumMod, BigNumGcd, BigNumModInverse};
    reference::Random random(104);
    for (int i = 0; i < 2000 && !HasFailure(); ++i) {
        SCOPED_TRACE(i);
        BigNumHolder<kMostWords> a, b;
        random.Fill(a, 10);
        random.Fill(b, 10);
        BigNumAdd(a, BigNumConstOne, a);
        // Setting the lowest bit makes b odd and thus never zero, so the divisions below have a
        // valid divisor.
        BigNumSetWords(false, std::array{random.Word() | 1}, b);
        for (size_t k = 0; k < std::size(operations); ++k) {
            SCOPED_TRACE(k);
            // The sum of a product starts with what the destination holds.
            BigNumHolder<kMostWords> expected(a), first(a), second(b), square(a), squared(a);
            const Status status = operations[k](a, b, expected);
            EXPECT_EQ(operations[k](first, b, first), status);
            EXPECT_EQ(Number(first), Number(expected));
            // The destination now replaces the second operand, so the separate one has to start as
            // b too. For the product and sum both calls then give a * b + b, where the calls above
            // gave a * b + a.
            expected = b;
            operations[k](a, b, expected);
            operations[k](a, second, second);
            EXPECT_EQ(Number(second), Number(expected));
            // square and squared both start as a, so the product and sum gives a * a + a in either
            // of them.
            operations[k](a, a, squared);
            operations[k](square, square, square);
            EXPECT_EQ(Number(square), Number(squared));
        }
        BigNumHolder<kMostWords> quotient, remainder, first(a), second(b);
        BigNumDivide(a, b, quotient, remainder);
        // The results go crosswise over the operands: the quotient replaces the divisor and the
        // remainder replaces the dividend.
        BigNumDivide(first, second, second, first);
        EXPECT_EQ(Number(second), Number(quotient));
        EXPECT_EQ(Number(first), Number(remainder));
    }
}

TEST(BigNum, RefusesWhatDoesNotFitAndKeepsItsValue) {
    BigNumHolder<1> small(7);
    const BigNumHolder<1> most(UINT32_MAX);
    // 2^32 is the smallest number that needs two words, with the digits 0 and 1.
    const BigNumHolder<2> large = [] {
        BigNumHolder<2> number;
        EXPECT_EQ(BigNumSetPowerOfTwo(number, 32), Status::Success);
        return number;
    }();
    BigNumHolder<2> rest;
    EXPECT_EQ(BigNumAdd(most, BigNumConstOne, small), Status::TooLarge);
    EXPECT_EQ(BigNumMultiply(most, BigNumConstTwo, small), Status::TooLarge);
    EXPECT_EQ(BigNumMultiplyAdd(most, BigNumConstTwo, small), Status::TooLarge);
    // The quotient 2^32 needs two words and small has one. The remainder would fit, but that
    // doesn't help.
    EXPECT_EQ(BigNumDivide(large, BigNumConstOne, small, rest), Status::TooLarge);
    EXPECT_EQ(BigNumCopy(large, small), Status::TooLarge);
    EXPECT_EQ(BigNumSetPowerOfTwo(small, 32), Status::TooLarge);
    // The number of words given counts here and not the value: 1 with a zero word above it is
    // refused by a destination of one word.
    EXPECT_EQ(BigNumSetWords(false, std::array{1u, 0u}, small), Status::TooLarge);
    EXPECT_EQ(Number(small), Number(7));

    // The sum that was refused above is 2^32, and it fits as soon as the destination has two
    // words.
    EXPECT_EQ(BigNumAdd(most, BigNumConstOne, rest), Status::Success);
    EXPECT_EQ(Number(rest), Number(large));
    std::array<uint32_t, 1> words;
    EXPECT_FALSE(BigNumGetWords(large, words));
}

TEST(BigNum, ZeroHasNoInverseAndDividesNothing) {
    const BigNumHolder<1> zero, two(2), four(4);
    BigNumHolder<1> result(7), rest(7);
    EXPECT_EQ(BigNumModInverse(zero, four, result), Status::NoInverse);
    // 2 and 4 share the factor 2, so no multiple of 2 leaves 1 modulo 4.
    EXPECT_EQ(BigNumModInverse(two, four, result), Status::NoInverse);
    EXPECT_EQ(BigNumModInverse(two, zero, result), Status::NoInverse);
    EXPECT_EQ(BigNumMod(two, zero, result), Status::NoInverse);
    EXPECT_EQ(BigNumDivide(two, zero, result, rest), Status::NoInverse);
    EXPECT_EQ(BigNumGcd(zero, zero, result), Status::GcdOfZeros);
    // One comparison covers all refused calls above, since any of them could have overwritten the
    // 7.
    EXPECT_EQ(Number(result), Number(7));
    EXPECT_EQ(BigNumGcd(zero, four, result), Status::Success);
    EXPECT_EQ(Number(result), Number(4));
}

TEST(BigNum, ZeroIsNeverNegative) {
    BigNumHolder<3> number(5);
    // The sign is asked for but has to be dropped, as all words are zero. An empty list of words
    // below also means zero.
    EXPECT_EQ(BigNumSetWords(true, std::array{0u, 0u, 0u}, number), Status::Success);
    ExpectNormalised(number);
    EXPECT_EQ(BigNumSignum(number), 0);
    EXPECT_EQ(BigNumSetWords(true, {}, number), Status::Success);
    ExpectNormalised(number);

    EXPECT_EQ(BigNumSetWords(true, std::array{1u, 0u}, number), Status::Success);
    EXPECT_EQ(BigNumSignum(number), -1);
    // BigNumIsOne looks at the magnitude only and accepts -1, while the comparison below respects
    // the sign.
    EXPECT_TRUE(BigNumIsOne(number));
    EXPECT_LT(BigNumCompare(number, BigNumConstOne), 0);
    std::array<uint32_t, 3> words = {9, 9, 9};
    // The words receive the magnitude without the sign, and those above the number are cleared,
    // which the nines make visible.
    EXPECT_TRUE(BigNumGetWords(number, words));
    EXPECT_EQ(words, (std::array{1u, 0u, 0u}));
}

} // namespace
} // namespace crypto
