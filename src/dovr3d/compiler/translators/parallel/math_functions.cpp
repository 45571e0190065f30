/*
 * Emits exponentials, logarithms, powers, trigonometry and integer division. What has no operation
 * of its own is put together by an identity from those that exist. Handlers with two results
 * compute both before they deliver either, since a destination may be the register that a source
 * is read from.
 */
#include <numbers>

#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "services/adapter_flag.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;

void TranslateExponential(CVectorTranslation& t, EParallelOpcode) {
    // e^x = 2^(x * log2 e): for x = 2 the product is about 2.885, and 2 to that power about 7.389.
    t.Result(FEXP2, t.Value(FMUL_I, t.Source(0), Float(std::numbers::log2e_v<float>)));
}

void TranslateLogarithm(CVectorTranslation& t, EParallelOpcode) {
    // ln x = log2 x * ln 2: for x = 8 that is 3 * 0.6931, about 2.079.
    t.Result(FMUL_I, t.Value(FLOG2, t.Source(0)), Float(std::numbers::ln2_v<float>));
}

void TranslatePower(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand base = t.Source(0), exponent = t.Source(1);
    // b^e = 2^(e * log2 b): 3 squared becomes 2^(2 * 1.585), about 9. A negative base has no real
    // logarithm, so this way yields no number for it, even with a whole exponent.
    if (t.Has(EAdapterFlag::ExpandPower))
        t.Result(FEXP2, t.Value(FMUL, t.Value(FLOG2, base), exponent));
    else
        t.Result(FPOW, base, exponent);
}

void TranslateTangent(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand x = t.Source(0);
    const SLirOperand sine = t.Value(FSIN, x), cosine = t.Value(FCOS, x);
    if (t.IsGeneration6())
        t.Result(FMUL, sine, t.Value(FRCP, cosine));
    else
        t.Result(FDIV, sine, cosine);
}

void TranslateSinCosPair(CVectorTranslation& t, EParallelOpcode) {
    constexpr SLirOperand kSmallAngle = Float(0x1p-12f);
    const SLirOperand x = t.Source(0);
    const SLirOperand sine = t.Value(FSIN, x), cosine = t.Value(FCOS, x);
    // The cosine is about 1 - x * x / 2. Below 2^-12 it is less than 2^-25 away from 1, which is
    // half a step of the floats under 1, so 1 is the nearest float.
    if (t.IsGeneration6() && t.Has(EAdapterFlag::ExactCosineOfSmallAngles))
        t.If(t.Test(FCMP, EComparison::Less, Abs(x), kSmallAngle)).Alu(MOV_I, cosine, Float(1));
    t.Deliver(sine, 0);
    t.Deliver(cosine, 1);
}

// Computes sine and cosine by the one function that answers both, each in a whole register.
// No caller reaches this: no generation's table of handlers names it.
void TranslateSinCos(CVectorTranslation& t, EParallelOpcode) {
    const uint32_t count = t.GetWholeCount();
    const SLirOperand x = t.Value(FMOV, t.Source(0));
    const SLirOperand both = Reg(t.GetSymbols().TakeVirtualRegisters(2 * count));
    t.RegisterCount(2 * count).Alu(FSINCOS, both, x);
    std::array<SLirOperand, 4> parts;
    for (SLirOperand& part : parts)
        part = t.Temporary();
    t.Split(ECommonOpcode::SIMDSPLITREG, {parts.data(), 2 * count}, both);
    t.Deliver(parts[0], 0);
    t.Deliver(parts[count], 1);
}

// The cosine in x, the sine in y, then 0 and 1.
void TranslateSinCosVector(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand x = t.Source(0);
    const SLirOperand vector = t.Constant({0, 0, 0, std::bit_cast<uint32_t>(1.0f)});
    // A component outside the write mask is not delivered, so its function is not computed.
    if (t.GetMask() & MaskOf(kX))
        t.Alu(FMOV, vector.Masked(MaskOf(kX)), t.Value(FCOS, x));
    if (t.GetMask() & MaskOf(kY))
        t.Alu(FMOV, vector.Masked(MaskOf(kY)), t.Value(FSIN, x));
    t.Deliver(vector);
}

void TranslateInverseTrigonometric(CVectorTranslation& t, EParallelOpcode function) {
    const SLirOperand x = t.Value(FMOV, t.Source(0));
    const SLirOperand flag = t.Temporary(), angle = t.Temporary();
    t.Compute(function, {flag, angle}, {x});
    // The table passes FACOS for the arc sine too, so the opcode decides. asin x = pi / 2 - acos
    // x: for 0.5 that is 1.5708 - 1.0472 = 0.5236.
    if (t.GetOpcode() == EShaderOpcode::ArcSine)
        t.Result(FADD_I, -angle, Float(std::numbers::pi_v<float> / 2));
    else
        t.Deliver(angle);
}

void TranslateIntegerDivide(CVectorTranslation& t, EParallelOpcode divide) {
    const SLirOperand dividend = t.Source(0), divisor = t.Source(1);
    const SLirOperand quotient = t.ValueIn(t.TemporaryFor(0), divide, {dividend, divisor});
    // Quotient and remainder are separate operations on the same operands: 7 by 2 gives 3 and 1.
    // The signedness follows from the quotient's operation.
    const SLirOperand remainder =
        t.ValueIn(t.TemporaryFor(1), divide == IDIV_Q ? IDIV_R : UDIV_R, {dividend, divisor});
    t.Deliver(quotient, 0);
    t.Deliver(remainder, 1);
}

} // namespace Dovr3D::VectorHandlers
