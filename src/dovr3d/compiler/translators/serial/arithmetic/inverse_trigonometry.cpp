// Arc sine, arc cosine and arc tangent. Each brings its argument into a short range, where a
// quotient of two polynomials comes close to it, and takes that step back at the end.

#include <numbers>
#include <span>

#include "dovr3d/compiler/translators/serial/serial_handlers.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EComparison;
using Operand = const SLirOperand&;

constexpr SLirOperand kPi = Float(std::numbers::pi_v<float>);
constexpr SLirOperand kHalfOfPi = Float(std::numbers::pi_v<float> / 2);

// The bits of two polynomials' coefficients, the highest power first. The denominator's first one
// is 1 and left out.
struct SApproximation {
    std::span<const uint32_t> numerator;
    std::span<const uint32_t> denominator;
};

constexpr uint32_t kArcSineNumerator[] = {0xBF004C2C, 0x3F6A4AA5};
constexpr uint32_t kArcSineDenominator[] = {0xC0AF5123, 0x40AFB829};
constexpr SApproximation kArcSine = {kArcSineNumerator, kArcSineDenominator};
constexpr SLirOperand kEndOfArcSineRange = Float(0.575f);

// This approximation holds from 0 to 1.
constexpr uint32_t kArcTangentNumerator[] = {0xBF52C7EA, 0xC0B59883, 0xC0D21907};
constexpr uint32_t kArcTangentDenominator[] = {0x41355DC0, 0x41E6BD60, 0x419D92C8};
constexpr SApproximation kArcTangent = {kArcTangentNumerator, kArcTangentDenominator};

// t + t * u * P(u) / Q(u), where u = t * t
SLirOperand Approximate(CSerialEmitter& e, const SApproximation& function, Operand t) {
    const auto u = e.Alu(FMUL, t, t);
    auto p = e.Alu(FMUL, u, FloatBits(function.numerator[0]));
    for (const uint32_t coefficient : function.numerator.subspan(1))
        p = e.Alu(FMUL, u, e.Alu(FADD, p, FloatBits(coefficient)));
    auto q = e.Alu(FADD, u, FloatBits(function.denominator[0]));
    for (const uint32_t coefficient : function.denominator.subspan(1))
        q = e.Alu(FADD, e.Alu(FMUL, u, q), FloatBits(coefficient));
    const auto reciprocal = e.Alu(FRCP, q);
    return e.Alu(FADD, t, e.Alu(FMUL, reciprocal, e.Alu(FMUL, t, p)));
}

void WriteBySign(CSerialEmitter& e, Operand x, Operand ifPositive, Operand ifNegative) {
    e.WriteSelected(FSEL, e.Compare(FCMP, GreaterEqual, x, Float(0)), ifPositive, ifNegative);
}

// For a large x: acos(x) = 2 * asin(sqrt((1 - x) / 2))
void TranslateArcSineCosine(CSerialEmitter& e) {
    const auto x = e.InRegisters(e.Source(0), true);
    const auto root = e.Alu(FSQRT, e.Alu(FMUL, e.Alu(FADD, -Abs(x), Float(1)), Float(0.5f)));
    const auto isLarge = e.Compare(FCMP, Greater, Abs(x), kEndOfArcSineRange);
    const auto angle = Approximate(e, kArcSine, e.Select(FSEL, isLarge, root, Abs(x)));
    const auto doubled = e.Alu(FMUL, angle, Float(2));
    if (e.GetOpcode() == EShaderOpcode::ArcSine) {
        const auto result = e.Select(FSEL, isLarge, e.Alu(FADD, -doubled, kHalfOfPi), angle);
        WriteBySign(e, x, result, -result);
    } else {
        const auto result = e.Select(FSEL, isLarge, doubled, e.Alu(FADD, -angle, kHalfOfPi));
        WriteBySign(e, x, result, e.Alu(FADD, -result, kPi));
    }
}

// For a large x: atan(x) = pi / 2 - atan(1 / x)
void TranslateArcTangent(CSerialEmitter& e) {
    const auto x = e.InRegisters(e.Source(0), true);
    const auto reciprocal = e.Alu(FRCP, Abs(x));
    const auto isLarge = e.Compare(FCMP, Greater, Abs(x), Float(1));
    const auto angle = Approximate(e, kArcTangent, e.Select(FSEL, isLarge, reciprocal, Abs(x)));
    const auto result = e.Select(FSEL, isLarge, e.Alu(FADD, -angle, kHalfOfPi), angle);
    WriteBySign(e, x, result, -result);
}

} // namespace

CSerialHandler FindInverseTrigonometryHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    static constexpr SSerialHandler kHandlers[] = {
        {ArcSine, EachComponent<TranslateArcSineCosine>},
        {ArcCosine, EachComponent<TranslateArcSineCosine>},
        {ArcTangent, EachComponent<TranslateArcTangent>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
