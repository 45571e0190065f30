/*
 * Points and scalars bound to a curve are checked against OpenSSL, and the pool that lends out
 * temporary numbers is checked by itself. The holders use the curve that they were built with, so
 * the fixture selects P256 before any of them is made. Random scalars are predicted by drawing
 * from a copy of the generator.
 */
#include <gtest/gtest.h>

#include "crypto/ec_point_holder.h"
#include "crypto/ec_scalar_holder.h"
#include "support/signing/reference_curve.h"

namespace crypto {
namespace {

using reference::Number;

class EcHolders : public testing::Test {
protected:
    EcHolders() { EcCurveSelect(EcCurveId::P256, curve_); }

    EcCurve curve_;
};

TEST_F(EcHolders, PointsMultiplyOnTheirCurve) {
    const EcPointHolder generator(
        curve_.parameters.generatorX, curve_.parameters.generatorY, curve_);
    EXPECT_EQ(generator.Validate(), EcPointState::OnCurve);
    // A point holder that gets only a curve starts at infinity.
    EXPECT_EQ(EcPointHolder(curve_).Validate(), EcPointState::AtInfinity);

    const reference::Curve reference(EcCurveId::P256);
    const BigNumHolder<1> k(77777);
    // Eight words of 32 bits are just enough for a coordinate of 256 bits.
    BigNumHolder<8> x, y;
    generator.Multiply(k).GetAffine(x, y);
    EXPECT_EQ(std::pair(Number(x), Number(y)), reference.Affine(reference.Multiple(Number(k))));
}

TEST_F(EcHolders, ScalarsStayBelowTheOrder) {
    EcNumber value;
    // n + 2 is above the order, so the holder has to reduce it to 2.
    BigNumAdd(curve_.parameters.n, BigNumConstTwo, value);
    EXPECT_EQ(Number(EcScalarHolder(value, curve_).Value()), Number(2));

    EcScalarHolder scalar(curve_);
    EXPECT_TRUE(BigNumIsZero(scalar.Value()));
    RandomGenerator generator;
    // A generator that was never set up can't draw, and the scalar must then keep its zero.
    EXPECT_FALSE(scalar.SetRandom(generator));
    EXPECT_TRUE(BigNumIsZero(scalar.Value()));

    generator.keyBits = 160;
    generator.modulus.fill(UINT32_MAX);
    // The copy has to be taken before the draw, since drawing changes the state.
    RandomGenerator twin = generator;
    BigNumHolder<11> drawn;
    Number expected;
    ASSERT_TRUE(scalar.SetRandom(generator));
    // 336 bits are 80 more than the order has, so reducing them leaves hardly any preference for
    // small values. They fill ten and a half words, hence the holder of eleven.
    ASSERT_TRUE(RandomGenerateBigNum(drawn, 336, twin));
    BN_nnmod(expected, Number(drawn), Number(curve_.parameters.n), reference::Context());
    EXPECT_EQ(Number(scalar.Value()), expected);
}

// A function that was given a pool keeps its numbers from those that it calls, and all are free
// again when it returns.
TEST(ScratchPool, CopiesGoOnWhereTheyWereTaken) {
    std::array<BigNumHolder<1>, 3> numbers;
    ScratchPool<1> pool(numbers);
    BigNum* const first = pool.Take();
    ScratchPool<1> copy = pool;
    // The copy continues after the first number. Its own progress isn't seen by the original,
    // which therefore hands out the same second number in the check below.
    BigNum* const second = copy.Take();
    EXPECT_NE(first, second);
    EXPECT_EQ(pool.Take(), second);
    EXPECT_NE(copy.Take(), nullptr);
    // The copy has passed all three numbers by now, and an exhausted pool returns null.
    EXPECT_EQ(copy.Take(), nullptr);
}

} // namespace
} // namespace crypto
