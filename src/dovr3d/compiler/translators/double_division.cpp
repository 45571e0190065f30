/*
 * Emits a division without branches: both operands are split into signed mantissa and biased
 * exponent, the mantissas are divided by refining an estimate, and a power of two scales the
 * quotient back. Zeros, infinities and NaNs run through the same steps, and selects put them right
 * at the end, with the sign that the mantissas gave.
 */
#include "dovr3d/compiler/translators/double_division.h"

#include <bit>

namespace Dovr3D {

namespace {

using enum EComparison;
using enum IDoubleArithmetic::EWordOperation;
using Operand = IDoubleArithmetic::Operand;

constexpr uint64_t kOne = std::bit_cast<uint64_t>(1.0);
constexpr uint64_t kTwo = std::bit_cast<uint64_t>(2.0);
constexpr uint64_t kInfinity = 0x7FF0000000000000;
constexpr uint64_t kSmallestNormal = std::bit_cast<uint64_t>(0x1p-1022);
constexpr uint64_t kHalfOfSmallestNormal = 0x0008000000000000;
constexpr int32_t kMantissaBits = 52;
// Lifts even the smallest subnormal, 2^-1074, to the smallest normal number, 2^-1022.
constexpr uint64_t kSubnormalScale = std::bit_cast<uint64_t>(0x1p52);
// The one mantissa for whose reciprocal the estimate is not good enough.
constexpr uint64_t kAlmostTwo = kTwo - 1;
// The exact reciprocal lies just above 0.5 + 2^-54, the middle between 0.5 and the next double, so
// it rounds up.
constexpr uint64_t kReciprocalOfAlmostTwo = std::bit_cast<uint64_t>(0.5) + 1;

constexpr uint32_t kExponentShift = 20;
constexpr uint32_t kExponentField = 0x7FF00000;
constexpr int32_t kBias = 1023;
constexpr int32_t kExponentOfInfinity = 2047;

struct SParts {
    // The value's mantissa, with its sign and a magnitude from 1 to below 2.
    SLirOperand mantissa;
    SLirOperand biasedExponent;
};

// For 6.0 the exponent is 1025 and the mantissa 1.5. Zero gives a mantissa of 1 and the exponent
// -52, so the refinement never sees a zero divisor.
SParts TakeApart(IDoubleArithmetic& d, Operand value) {
    const auto isSubnormal = d.Compare(Less, Abs(value), d.Constant(kSmallestNormal));
    const auto scaled = d.Multiply(value, d.Constant(kSubnormalScale));
    const auto normal = d.Select(isSubnormal, scaled, value);
    const auto high = d.GetHighWord(normal);

    const auto field =
        d.Compute(ShiftRight, d.Compute(And, high, Bits(kExponentField)), Int(kExponentShift));
    // Takes the scaling back: 2^-1074 has the field 1 after it and ends at -51. The integers sit
    // in high words because Select chooses between doubles.
    const auto lowered = d.WithHighWord(kNoOperand, d.Compute(Add, field, Int(-kMantissaBits)));
    const auto exponent = d.Select(isSubnormal, lowered, d.WithHighWord(kNoOperand, field));

    const auto rest = d.Compute(And, high, Bits(~kExponentField));
    return {d.WithHighWord(normal, d.Compute(Or, rest, Int(kBias << kExponentShift))),
        d.GetHighWord(exponent)};
}

SLirOperand MendAlmostTwo(IDoubleArithmetic& d, Operand value, Operand reciprocal) {
    const auto hard = d.Constant(kAlmostTwo);
    const auto better = d.Constant(kReciprocalOfAlmostTwo);
    const auto ifPositive = d.Select(d.Compare(Equal, value, hard), better, reciprocal);
    return d.Select(d.Compare(Equal, value, -hard), -better, ifPositive);
}

// If the estimate has the relative error e, x1 is off by e^2, x2 by e^3 and x3 by e^5, rounding
// aside. A quotient is corrected twice by its remainder, a - b * q.
SLirOperand DivideMantissas(IDoubleArithmetic& d, Operand a, Operand b, Operand one) {
    const auto x0 = d.EstimateReciprocal(b);
    const auto e0 = d.MultiplyAdd(-b, x0, one);
    const auto x1 = d.MultiplyAdd(e0, x0, x0);
    const auto e1 = d.MultiplyAdd(-b, x1, one);
    const auto x2 = d.MultiplyAdd(e0, x1, x0);
    const auto x3 = d.MultiplyAdd(e1, x2, x1);
    if (a.IsNone())
        return MendAlmostTwo(d, b, x3);

    const auto q0 = d.Multiply(a, MendAlmostTwo(d, b, x0));
    const auto q1 = d.MultiplyAdd(d.MultiplyAdd(-b, q0, a), x1, q0);
    return d.MultiplyAdd(d.MultiplyAdd(-b, q1, a), x3, q1);
}

SLirOperand MakePowerOfTwo(IDoubleArithmetic& d, Operand biasedExponent) {
    return d.WithHighWord(kNoOperand, d.Compute(ShiftLeft, biasedExponent, Int(kExponentShift)));
}

} // namespace

SLirOperand DivideDoubles(IDoubleArithmetic& d, Operand dividend, Operand divisor) {
    const bool isReciprocal = dividend.IsNone();
    const auto zero = d.Constant(0);
    const auto one = d.Constant(kOne);
    const SParts a = isReciprocal ? SParts{kNoOperand, Int(kBias)} : TakeApart(d, dividend);
    const SParts b = TakeApart(d, divisor);

    // The quotient of the mantissas is doubled, so it is at least 1. Where the power of two that it
    // is multiplied by overflows, so does the result.
    const auto ofMantissas = DivideMantissas(d, a.mantissa, b.mantissa, one);
    auto quotient = d.Multiply(d.Constant(kTwo), ofMantissas);
    // A reciprocal's dividend has an immediate as exponent, which must stand second. For 6 / 4 the
    // final exponent is 1022, or 2^-1, and the doubled quotient 3 becomes 1.5.
    auto exponent = d.Compute(Add, -b.biasedExponent, a.biasedExponent);
    exponent = d.Compute(Add, exponent, Int(kBias - 1));
    // 2047 makes an infinity; anything larger would shift into the sign bit.
    exponent = d.Compute(Minimum, exponent, Int(kExponentOfInfinity));
    auto scale = MakePowerOfTwo(d, exponent);

    // A power of two below the normal numbers is applied in two steps.
    const auto isTiny = d.Compare(LessEqual, scale, zero);
    // At exponent -1 the quotient is multiplied by 2^-1023 and then by 2^-1. From -1023 down the
    // limit makes the scale, and so the result, zero.
    const auto raised = d.Compute(Maximum, d.Compute(Add, exponent, Int(kBias)), Int(0));
    scale = d.Select(isTiny, MakePowerOfTwo(d, raised), scale);
    quotient = d.Select(isTiny, d.Multiply(d.Constant(kHalfOfSmallestNormal), quotient), quotient);

    const auto infinity = d.Constant(kInfinity);
    auto factor = d.Select(d.Compare(Equal, Abs(divisor), zero), infinity, one);
    if (!isReciprocal) {
        scale = d.Select(d.Compare(Equal, Abs(dividend), zero), zero, scale);
        factor = d.Select(d.Compare(Greater, infinity, Abs(dividend)), factor, Abs(dividend));
    }
    // Leaves only a NaN divisor in the scale, as the next line turns infinity into zero. Zero by
    // zero and infinity by infinity both end as infinity times zero, which is NaN.
    scale = d.Select(d.Compare(Greater, infinity, Abs(divisor)), scale, divisor);
    scale = d.Select(d.Compare(Equal, infinity, Abs(divisor)), zero, scale);
    return d.Multiply(factor, d.Multiply(scale, quotient));
}

} // namespace Dovr3D
