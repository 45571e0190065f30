// The functions of floats, and the products of vectors, that take several instructions.

#include <numbers>

#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EComparison;

// ---- Component by component

void TranslateClamp(CSerialEmitter& e) {
    const auto [x, low, high] = std::array{e.Source(0), e.Source(1), e.Source(2)};
    // The upper limit is applied last and so wins if the limits are crossed: with low 3 and high 1
    // the result is 1 for every number x.
    e.Write(FMIN, e.Alu(FMAX, x, low), high);
}

void TranslateSign(CSerialEmitter& e) {
    const auto x = e.Source(0);
    // Settles the cases that are not positive: -3 gives -1 and 0 gives 0. The second selection
    // then replaces this by 1 where x is greater than 0.
    const auto below = e.Select(FSEL, e.Compare(FCMP, Less, x, Float(0)), Float(-1), Float(0));
    e.WriteSelected(FSEL, !e.Compare(FCMP, Greater, x, Float(0)), below, Float(1));
}

void TranslateFraction(CSerialEmitter& e) {
    // The largest float below 1.
    constexpr SLirOperand kAlmostOne = FloatBits(0x3F7FFFFF);
    const bool clamps = e.IsSet(EAdapterFlag::ClampFraction);
    const bool dropsSign = e.IsSet(EAdapterFlag::AbsoluteFraction);
    if (!clamps && !dropsSign)
        return e.Write(FFRC, e.Source(0));
    auto fraction = e.Alu(FFRC, e.Source(0));
    // A tiny negative source can give exactly 1: for -2^-30 the fraction is 1 - 2^-30, which
    // rounds to 1 as a float. A fraction has to stay below 1, so the next lower float takes its
    // place. The comparison is of bits, which is enough to find that single value.
    if (clamps)
        fraction =
            e.Select(USEL, e.Compare(UCMP, NotEqual, fraction, Float(1)), fraction, kAlmostOne);
    e.WriteFloat(fraction.AbsoluteIf(dropsSign));
}

void TranslateExponentE(CSerialEmitter& e) {
    // e^x is 2^(x * log2 e). For x = 1 the product is about 1.4427, and 2 to that power is about
    // 2.718.
    e.Write(FEXP2, e.Alu(FMUL, e.Source(0), Float(std::numbers::log2e_v<float>)));
}

void TranslateLogarithmE(CSerialEmitter& e) {
    // ln x is log2 x * ln 2. For x = 8 that is 3 * 0.6931, about 2.079.
    e.Write(FMUL, e.Alu(FLOG2, e.Source(0)), Float(std::numbers::ln2_v<float>));
}

void TranslatePower(CSerialEmitter& e) {
    const auto [base, exponent] = std::array{e.Source(0), e.Source(1)};
    // The expanded form uses x^y = 2^(y * log2 x): for 2 to the power of 3 the logarithm is 1, the
    // product 3 and the result 8.
    if (e.IsSet(EAdapterFlag::ExpandPower))
        e.Write(FEXP2, e.Alu(FMUL, e.Alu(FLOG2, base), exponent));
    else
        e.Write(FPOW, base, exponent);
}

void TranslateTangent(CSerialEmitter& e) {
    const auto sine = e.Alu(FSIN, e.Source(0));
    e.Write(FMUL, sine, e.Alu(FRCP, e.Alu(FCOS, e.Source(0))));
}

void TranslateSinCosVector(CSerialEmitter& e) {
    // Each component reads the angle from x of the source: x gets the cosine, y the sine, z is 0
    // and w is 1.
    if (e.GetComponent() <= kY)
        e.Write(e.GetComponent() == kX ? FCOS : FSIN, e.Source(0, kX));
    else
        e.WriteFloat(Float(e.GetComponent() == kW ? 1 : 0));
}

void TranslateSinCosPair(CSerialEmitter& e) {
    // The cosine is about 1 - x * x / 2. Below 2^-12 it differs from 1 by less than 2^-25, which
    // is under half a step between floats there, so 1 is the correctly rounded result.
    constexpr SLirOperand kSmallAngle = Float(0x1p-12f);
    const auto angle = e.Source(0);
    e.WriteTo(0, FSIN, {angle});
    if (!e.IsSet(EAdapterFlag::ExactCosineOfSmallAngles) || !e.IsWritten(1))
        return e.WriteTo(1, FCOS, {angle});
    const auto cosine = e.Alu(FCOS, angle);
    e.WriteSelected(FSEL, !e.Compare(FCMP, Less, Abs(angle), kSmallAngle), cosine, Float(1), 1);
}

// ---- Vectors

void TranslateCrossProduct(CSerialEmitter& e) {
    if (e.GetComponent() == kW)
        return e.WriteFloat(Float(1));
    // Steps through x, y and z in a circle. For x, next is y and last is z, which makes a.y * b.z
    // - a.z * b.y.
    const uint32_t next = (e.GetComponent() + 1) % 3;
    const uint32_t last = (e.GetComponent() + 2) % 3;
    const CLirVector s = {
        e.Source(0, last), e.Source(1, next), e.Source(0, next), e.Source(1, last)};
    e.Write(FMAD, s[2], s[3], e.Alu(FMUL, s[0], -s[1]));
}

// The dot product of the first `count` components of source 0 and source `second`.
SLirOperand SumProducts(CSerialEmitter& e, uint32_t second, uint32_t count, bool saturates) {
    COperandList factors;
    for (uint32_t c = 0; c < count; ++c) {
        factors.Add(e.Source(0, c));
        factors.Add(e.Source(second, c));
    }
    const SLirOperand result = e.NewValue();
    // Generation 6 is quicker with the sum in the accumulator.
    if (e.IsGeneration6() && count > 2) {
        e.Compute(count == 3 ? FDP3 : FDP4, {result.Saturated(saturates)}, factors);
        return result;
    }
    // Begins with the product of x, adds those of the components above y, and leaves y for the
    // last instruction. That one alone writes the result and saturates, so partial sums are never
    // clamped. With two components the loop does not run.
    auto sum = e.Alu(FMUL, factors[0], factors[1]);
    for (uint32_t c = count - 1; c > kY; --c)
        sum = e.Alu(FMAD, factors[2 * c], factors[2 * c + 1], sum);
    e.Compute(FMAD, {result.Saturated(saturates)}, {factors[2], factors[3], sum});
    return result;
}

template <uint32_t kComponents>
void TranslateDotProduct(CSerialEmitter& e) {
    const auto sum = SumProducts(e, 1, kComponents, e.IsSaturated(0));
    e.ForEachWritten([&](uint32_t) { e.WriteBits(sum); });
}

void TranslateHomogeneousDotProduct(CSerialEmitter& e) {
    // The sum is left unsaturated because w is still to be added: 3 and a w of -2.5 make 0.5, but
    // a sum clamped to 1 would end below 0.
    const auto sum = SumProducts(e, 1, 3, false);
    e.ForEachWritten([&](uint32_t) { e.Write(FADD, sum, e.Source(1, kW)); });
}

template <uint32_t kComponents>
void TranslateNormalize(CSerialEmitter& e) {
    // Source 0 times itself is the squared length, so the scale is 1 / length. For (3, 4) the sum
    // is 25, the scale 0.2 and the result (0.6, 0.8).
    const auto scale = e.Alu(FRSQ, SumProducts(e, 0, kComponents, false));
    // Every written component is scaled, including one past kComponents that had no part in the
    // length.
    e.ForEachWritten([&](uint32_t) { e.Write(FMUL, e.Source(0), scale); });
}

} // namespace

CSerialHandler FindFloatHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // Handlers that need one sum for all components run once for a row, so the sum is computed a
    // single time; the others run for each component.
    static constexpr SSerialHandler kHandlers[] = {
        {Clamp, EachComponent<TranslateClamp>},
        {Sign, EachComponent<TranslateSign>},
        {Fraction, EachComponent<TranslateFraction>},
        {ExponentE, EachComponent<TranslateExponentE>},
        {LogarithmE, EachComponent<TranslateLogarithmE>},
        {Power, EachComponent<TranslatePower>},
        {Tangent, EachComponent<TranslateTangent>},
        {SineCosineVector, EachComponent<TranslateSinCosVector>},
        {SineCosine, EachComponent<TranslateSinCosPair>},
        {CrossProduct, EachComponent<TranslateCrossProduct>},
        {DotProduct2, EachRow<TranslateDotProduct<2>>},
        {DotProduct3, EachRow<TranslateDotProduct<3>>},
        {DotProduct4, EachRow<TranslateDotProduct<4>>},
        {HomogeneousDotProduct, EachRow<TranslateHomogeneousDotProduct>},
        {Normalize2, EachRow<TranslateNormalize<2>>},
        {Normalize3, EachRow<TranslateNormalize<3>>},
        {Normalize4, EachRow<TranslateNormalize<4>>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
