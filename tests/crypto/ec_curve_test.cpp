/*
 * Curve arithmetic is compared with OpenSSL's on the standard curves, each run twice: with the
 * operations that its selection installs and with the generic ones set from the same parameters.
 * The main test carries a pair of points along in both libraries and replaces them with their own
 * multiples from round to round, so both sides must be updated together. Coordinates are compared
 * in affine form, because one point has many internal representations. Separate tests cover
 * refused parameters and a tiny curve on which infinity needs other coordinates than usual.
 */
#include "crypto/ec_curve.h"

#include <gtest/gtest.h>

#include "support/signing/reference_curve.h"

namespace crypto {
namespace {

using reference::Number;

// Each standard curve, through its own table and, set from the same parameters, through the one
// that serves all.
class EcCurves : public testing::TestWithParam<std::tuple<EcCurveId, bool>> {
protected:
    EcCurves() : reference_(std::get<0>(GetParam())) {
        // Only EXPECT macros are possible here, since the ASSERT ones contain a return that a
        // constructor doesn't allow.
        EXPECT_EQ(EcCurveSelect(std::get<0>(GetParam()), curve_), ArithmeticStatus::Success);
        if (std::get<1>(GetParam())) {
            // The parameters are copied first, because the call writes to the curve that they are
            // part of.
            const SEcCurveParameters parameters = curve_.parameters;
            EXPECT_EQ(EcCurveSetCustom(parameters, curve_), ArithmeticStatus::Success);
            // Without this check the second half of the instances could silently test the same
            // table as the first.
            EXPECT_EQ(curve_.operations, &EcGenericOps());
        }
    }

    // A scalar as long as the order or longer, shorter, or one at which something special happens.
    void FillScalar(EcNumber& scalar) {
        const BigNum& n = curve_.parameters.n;
        random_.Fill(scalar, n.length);
        if (random_.Below(4) == 0)
            BigNumSetSmall(scalar, random_.Below(4));
        // One time in four the scalar becomes n - 1, n or n + 1: a number from 0 to 2 is added to
        // n and 1 is taken away. For multiples of the generator these give the negative point,
        // infinity and the point itself.
        if (random_.Below(4) == 0) {
            BigNumSetSmall(scalar, random_.Below(3));
            BigNumAdd(scalar, n, scalar);
            BigNumSubtract(scalar, BigNumConstOne, scalar);
        }
    }

    void Expect(const EcPoint& actual, const reference::Point& expected, const char* what) {
        SCOPED_TRACE(what);
        EcNumber x, y;
        EcPointToAffine(&x, &y, actual, curve_);
        const auto [expectedX, expectedY] = reference_.Affine(expected);
        EXPECT_EQ(Number(x), expectedX);
        EXPECT_EQ(Number(y), expectedY);
        EXPECT_EQ(EcPointIsInfinity(actual), !!EC_POINT_is_at_infinity(reference_, expected));
    }

    // The seed is fixed and each test gets its own fixture, so a failing case comes back with the
    // same numbers.
    reference::Random random_{106};
    reference::Curve reference_;
    EcCurve curve_;
};

TEST_P(EcCurves, HasTheParametersOfTheReference) {
    const SEcCurveParameters& parameters = curve_.parameters;
    Number p, a, b, n, cofactor;
    EC_GROUP_get_curve(reference_, p, a, b, reference::Context());
    EC_GROUP_get_order(reference_, n, reference::Context());
    EC_GROUP_get_cofactor(reference_, cofactor, reference::Context());
    EXPECT_EQ(Number(parameters.p), p);
    EXPECT_EQ(Number(parameters.a), a);
    EXPECT_EQ(Number(parameters.b), b);
    EXPECT_EQ(Number(parameters.n), n);
    EXPECT_EQ(EcCurveGetOrderBits(curve_), BN_num_bits(n));
    EXPECT_EQ(Number(parameters.cofactor), cofactor);
    Expect(curve_.generator, reference_.Generator(), "generator");

    EXPECT_EQ(EcValidatePoint(curve_.generator, curve_), EcPointState::OnCurve);
    EcPoint point;
    // Multiplied by its order the generator gives infinity, which confirms that n belongs to this
    // generator.
    EcMultiplyPoint(curve_.generator, parameters.n, point, curve_);
    EXPECT_EQ(EcValidatePoint(point, curve_), EcPointState::AtInfinity);
    EcNumber y = parameters.generatorY;
    // For one x only y and p - y satisfy the equation, so changing y by one takes the point off
    // the curve.
    y.digits[0] ^= 1;
    EcPointFromAffine(parameters.generatorX, y, point, curve_);
    EXPECT_EQ(EcValidatePoint(point, curve_), EcPointState::NotOnCurve);
}

TEST_P(EcCurves, CalculatesLikeTheReference) {
    const EcCurveOps& operations = *curve_.operations;
    // p always stands for first and q for second. Whatever changes one has to change the other, or
    // all later comparisons fail.
    reference::Point p(reference_.Generator()), q(p);
    // Both points start as the generator, so the first addition already meets two equal points,
    // which the usual addition formula can't handle.
    EcPoint first(curve_.generator), second(first);
    for (int i = 0; i < 25 && !HasFailure(); ++i) {
        EcNumber k1, k2;
        FillScalar(k1);
        FillScalar(k2);
        SCOPED_TRACE(
            testing::Message() << "case " << i << ": " << Number(k1) << ", " << Number(k2));

        EcPoint result;
        EcAddPoints(first, second, result, curve_);
        Expect(result, reference_.Sum(Number(1), p, Number(1), q), "sum");
        // result is operand and destination here. It held first + second, so the new sum is 2 * p
        // + q.
        EcAddPoints(first, result, result, curve_);
        Expect(result, reference_.Sum(Number(2), p, Number(1), q), "sum in place");
        operations.doublePoint(first, result, curve_, curve_.Scratch());
        Expect(result, reference_.Sum(Number(2), p, Number(0), q), "double");

        // Points whose difference or sum is the point at infinity go through the same code.
        EcNegatePoint(first, result, curve_);
        // In two of five rounds second is replaced by -first or by first. The joint multiplication
        // then meets a sum of its two points that is infinity or a doubling, which random points
        // would hardly ever give.
        if (i % 5 == 1) {
            second = result;
            q = p;
            EC_POINT_invert(reference_, q, reference::Context());
        } else if (i % 5 == 2) {
            second = first;
            q = p;
        }
        // result still holds -first, so this adds a point to its own negative and writes over an
        // operand.
        EcAddPoints(first, result, result, curve_);
        EXPECT_TRUE(EcPointIsInfinity(result));

        operations.twinScalarMul(first, k1, second, k2, result, curve_, curve_.Scratch());
        const reference::Point sum = reference_.Sum(Number(k1), p, Number(k2), q);
        Expect(result, sum, "two products");
        // EcValidatePoint reports infinity as a state of its own and not as OnCurve, and the
        // scalars can lead there, so both answers count as good.
        const bool isOnCurve =
            EcPointIsInfinity(result) || EcValidatePoint(result, curve_) == EcPointState::OnCurve;
        EXPECT_TRUE(isOnCurve);

        const reference::Point product = reference_.Sum(Number(k1), p, Number(0), q);
        // The product replaces its own operand. This has to come after the joint multiplication,
        // which still needs the old point.
        EcMultiplyPoint(first, k1, first, curve_);
        Expect(first, product, "product");
        p = product;
        second = result;
        q = sum;
        // Scalars such as 0 and n make first infinity, and then all its later multiples would be
        // infinity too. Starting again from the generator keeps the remaining rounds meaningful.
        if (EcPointIsInfinity(first)) {
            first = curve_.generator;
            p = reference_.Generator();
        }
    }
}

// The same point with all coordinates scaled is the same point.
TEST_P(EcCurves, ComparesPointsAndNotCoordinates) {
    const EcCurveOps& operations = *curve_.operations;
    const Number p(curve_.parameters.p);
    EcNumber scale, x, y, z;
    random_.FillBelow(scale, curve_.parameters.p);
    // Multiplies by scale the given number of times and reduces after each step. The product gets
    // a holder of the full capacity, as it is about twice as long as its factors.
    const auto multiply = [&](BigNum& number, int times) {
        for (; times > 0; --times) {
            BigNumHolder<kMostWords> product;
            BigNumMultiply(number, scale, product);
            BigNumMod(product, curve_.parameters.p, number);
        }
    };
    EcPoint point, scaled, other;
    operations.doublePoint(curve_.generator, point, curve_, curve_.Scratch());
    operations.getJacobian(x, y, z, point, curve_);
    // In Jacobian coordinates the affine values are x / z^2 and y / z^3. With z multiplied by s, x
    // by s^2 and y by s^3, the factors cancel and the point stays the same.
    multiply(x, 2);
    multiply(y, 3);
    multiply(z, 1);
    operations.setJacobian(x, y, z, scaled, curve_);
    EXPECT_TRUE(EcPointMatch(point, scaled, curve_));
    // The operands are equal as points but not in their coordinates, so the addition has to notice
    // this by itself and double.
    EcAddPoints(point, scaled, other, curve_);
    EcPoint quadruple;
    operations.doublePoint(point, quadruple, curve_, curve_.Scratch());
    EXPECT_TRUE(EcPointMatch(other, quadruple, curve_));

    // The negative has the same x and differs only in y, so a comparison that stopped after x
    // would be wrong here.
    EcNegatePoint(scaled, other, curve_);
    EcPoint infinity;
    EXPECT_FALSE(EcPointMatch(point, other, curve_));
    EXPECT_FALSE(EcPointMatch(point, curve_.generator, curve_));
    EXPECT_FALSE(EcPointMatch(point, infinity, curve_));
    EXPECT_FALSE(EcPointMatch(infinity, point, curve_));
    EXPECT_TRUE(EcPointMatch(infinity, infinity, curve_));
}

// Test names must be unique and may contain only letters, digits and underscores. The suffix
// separates the two instances of each curve, and at() throws for a curve that has no name in the
// table.
std::string NameOf(const testing::TestParamInfo<EcCurves::ParamType>& info) {
    using enum EcCurveId;
    static const std::map<EcCurveId, const char*> kNames = {{Secp112r1, "secp112r1"},
        {Secp112r2, "secp112r2"}, {Secp128r1, "secp128r1"}, {Secp128r2, "secp128r2"},
        {Secp160r1, "secp160r1"}, {Secp160r2, "secp160r2"}, {P192, "P192"}, {P224, "P224"},
        {P256, "P256"}, {P384, "P384"}, {P521, "P521"}};
    return kNames.at(std::get<0>(info.param)) +
           std::string(std::get<1>(info.param) ? "Generic" : "");
}

// Eleven curves with two settings each give 22 instances of every test of the fixture.
INSTANTIATE_TEST_SUITE_P(All, EcCurves,
    testing::Combine(
        testing::Values(EcCurveId::Secp112r1, EcCurveId::Secp112r2, EcCurveId::Secp128r1,
            EcCurveId::Secp128r2, EcCurveId::Secp160r1, EcCurveId::Secp160r2, EcCurveId::P192,
            EcCurveId::P224, EcCurveId::P256, EcCurveId::P384, EcCurveId::P521),
        testing::Bool()),
    NameOf);

TEST(EcCurve, RefusesWhatIsNoCurveAndStaysAsItWas) {
    EcCurve curve;
    ASSERT_EQ(EcCurveSelect(EcCurveId::P256, curve), ArithmeticStatus::Success);
    EXPECT_EQ(EcCurveSelect(EcCurveId(0x1000B), curve), ArithmeticStatus::UnknownCurve);
    EXPECT_EQ(EcCurveSelect(EcCurveId(0xFFFF), curve), ArithmeticStatus::UnknownCurve);
    // The loop goes over pointers to members, so p and n are each spoiled in turn while the other
    // stays good.
    for (EcNumber SEcCurveParameters::*number : {&SEcCurveParameters::p, &SEcCurveParameters::n}) {
        // Both numbers are odd, so flipping the lowest bit makes them even.
        SEcCurveParameters even = curve.parameters;
        (even.*number).digits[0] ^= 1;
        EXPECT_EQ(EcCurveSetCustom(even, curve), ArithmeticStatus::NoInverse);
        SEcCurveParameters large = curve.parameters;
        // The number 2^(32 * kMostModulusWords) + 1 is just too long by one bit. The added 1 keeps
        // it odd, so only its size can be the reason for the refusal.
        BigNumSetPowerOfTwo(large.*number, 32 * kMostModulusWords);
        BigNumAdd(large.*number, BigNumConstOne, large.*number);
        EXPECT_EQ(EcCurveSetCustom(large, curve), ArithmeticStatus::TooLarge);
    }
    // The refused calls all had this curve as their destination, and it must still be usable P256.
    EXPECT_EQ(curve.id, EcCurveId::P256);
    EXPECT_EQ(EcValidatePoint(curve.generator, curve), EcPointState::OnCurve);
}

// y^2 = x^3 + 2 * x modulo 7 has the point (0, 0), so that infinity needs other coordinates. Its
// points of order two are their own negatives.
TEST(EcCurve, KnowsInfinityAndPointsOfOrderTwoWithoutConstantTerm) {
    // The constant term b isn't set and is therefore zero. No point is multiplied by a scalar
    // here, so n only has to be accepted by the setup.
    SEcCurveParameters parameters;
    BigNumSetSmall(parameters.p, 7);
    BigNumSetSmall(parameters.a, 2);
    BigNumSetSmall(parameters.n, 9);
    EcCurve curve;
    ASSERT_EQ(EcCurveSetCustom(parameters, curve), ArithmeticStatus::Success);

    // The fives aren't a result that is expected below, so they show whether the conversion wrote
    // anything.
    EcNumber x(5), y(5);
    const EcNumber zero, one(1);
    EcPoint point;
    EcPointFromAffine(zero, zero, point, curve);
    EXPECT_EQ(EcValidatePoint(point, curve), EcPointState::OnCurve);
    EcPoint other;
    EcNegatePoint(point, other, curve);
    EXPECT_TRUE(EcPointMatch(point, other, curve));
    // The negative of (0, 0) is (0, 0) again, so this adds a point to itself. Its y is zero, the
    // tangent is vertical, and the sum is infinity.
    EcAddPoints(point, other, other, curve);
    EXPECT_EQ(EcValidatePoint(other, curve), EcPointState::AtInfinity);

    // (0, 1) doesn't satisfy the equation, as 1 isn't 0, so it is free to stand for infinity on
    // this curve. The conversion back gives the same pair.
    EcPointFromAffine(zero, one, point, curve);
    EXPECT_EQ(EcValidatePoint(point, curve), EcPointState::AtInfinity);
    EcPointToAffine(&x, &y, point, curve);
    EXPECT_EQ(Number(x), Number(0));
    EXPECT_EQ(Number(y), Number(1));
}

} // namespace
} // namespace crypto
