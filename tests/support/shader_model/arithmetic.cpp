/*
 * Works out what an instruction yields from its source values alone, with no registers, lanes or
 * textures. A source goes through ModifySource, then Compute, and the outcome through
 * ModifyResult. Compute handles the instructions that mix components itself and passes the rest to
 * ComputeComponent, one component at a time. Values have a low and a high end, so that a result
 * can cover several permitted roundings.
 */
#include "support/shader_model/arithmetic.h"

#include <numbers>
#include <stdexcept>
#include <string>

namespace shader_model {
namespace {

Vector All(SValue value) {
    return {value, value, value, value};
}

SValue Truth(uint32_t comparison, SValue a, SValue b) {
    return Choose(Compare(comparison, a, b), 1, 0);
}

Vector Light(const Vector& a) {
    constexpr double kGreatestPower = 127.9961;
    const SValue power = Power(a[1], Clamp(a[3], -kGreatestPower, kGreatestPower));
    // The smaller of x and y is above zero only if both are, so one comparison does for two. With
    // x = y = 0.5 and w = 2 the result is (1, 0.5, 0.25, 1), the third give or take the widening.
    const SValue specular = Choose(Compare(kGreater, Min(a[0], a[1]), 0), power, 0);
    return {1, Max(a[0], 0), Widen(specular, kPartialPrecision / 64), 1};
}

SValue ComputeComponent(const SInstruction& instruction, SValue a, SValue b, SValue c) {
    switch (instruction.opcode) {
    case D3DSIO_MOV:
        return a;
    case D3DSIO_MOVA: // a half may go either way
        // An exact 2.5 becomes the range 2 to 3, while 2.3 gives 2 at both ends.
        return {std::ceil(a.low - 0.5), std::floor(a.high + 0.5)};
    case D3DSIO_ADD:
        return a + b;
    case D3DSIO_SUB:
        return a - b;
    case D3DSIO_MUL:
        return a * b;
    case D3DSIO_MAD:
        return a * b + c;
    case D3DSIO_LRP:
        // Three forms of one blend, each 5 for a = 0.25, b = 8, c = 4, but they round at different
        // steps; the result may be that of any.
        return Either(a * (b - c) + c, Either(a * b + (1 - a) * c, a * b + (c - a * c)));
    case D3DSIO_MIN:
        return Min(a, b);
    case D3DSIO_MAX:
        return Max(a, b);
    case D3DSIO_ABS:
        return Abs(a);
    case D3DSIO_FRC:
        return Fraction(a);
    case D3DSIO_SGN:
        return Truth(kGreater, a, 0) - Truth(kLess, a, 0);
    case D3DSIO_SLT:
        return Truth(kLess, a, b);
    case D3DSIO_SGE:
        return Truth(kNotLess, a, b);
    case D3DSIO_SETP:
        return Truth(instruction.control, a, b);
    case D3DSIO_CMP:
        return Choose(Compare(kNotLess, a, 0), b, c);
    case D3DSIO_CND:
        return Choose(Compare(kGreater, a, 0.5), b, c);
    default:
        throw std::logic_error("no meaning for opcode " + std::to_string(instruction.opcode));
    }
}

SValue ModifyComponent(uint32_t modifier, SValue a) {
    switch (modifier) {
    case D3DSPSM_BIAS:
        return a - 0.5;
    case D3DSPSM_SIGN:
        return (a - 0.5) * 2;
    case D3DSPSM_X2:
        return a * 2;
    case D3DSPSM_ABS:
        return Abs(a);
    case D3DSPSM_COMP:
    case D3DSPSM_NOT:
        return 1 - a;
    default: // the negated form of the one before
        // One step down reaches the plain form, and zero ends the recursion: a negated bias of
        // 0.75 is -(0.75 - 0.5) = -0.25. The divisions by z and w never get here, as ModifySource
        // deals with them first.
        return modifier ? -ModifyComponent(modifier - 1, a) : a;
    }
}

} // namespace

uint32_t CountRows(uint32_t opcode) {
    return opcode == D3DSIO_M4x4 || opcode == D3DSIO_M3x4   ? 4
           : opcode == D3DSIO_M4x3 || opcode == D3DSIO_M3x3 ? 3
           : opcode == D3DSIO_M3x2                          ? 2
                                                            : 0;
}

Vector Compute(const SInstruction& instruction, uint32_t version, std::span<const Vector> sources) {
    const uint32_t opcode = instruction.opcode;
    // Bound before the opcode is looked at, so `sources` needs at least three elements even for an
    // instruction that has one.
    const Vector &a = sources[0], &b = sources[1], &c = sources[2];
    // A scalar source such as c0.x is swizzled to xxxx, so its value can be taken from w.
    const SValue scalar = a[3];
    Vector result;
    switch (opcode) {
    case D3DSIO_RCP:
        return All(1 / scalar);
    case D3DSIO_RSQ:
        return All(ReciprocalRoot(scalar));
    case D3DSIO_EXP:
        return All(Exp2(scalar));
    case D3DSIO_LOG:
        return All(Log2(scalar));
    case D3DSIO_POW:
        return All(Power(scalar, b[3]));
    case D3DSIO_EXPP:
        result = All(Widen(Exp2(scalar), kPartialPrecision));
        // Before 2.0 each component has its own meaning: 2.5 gives (4, 0.5, about 5.66, 1).
        return version < 0x200 ? Vector{Exp2(Floor(scalar)), Fraction(scalar), result[2], 1}
                               : result;
    case D3DSIO_LOGP:
        result = All(Widen(Log2(scalar), kPartialPrecision, kPartialPrecision));
        // For 10 this is (3, 1.25, about 3.32, 1), since 10 = 1.25 * 2^3.
        if (version < 0x200) // with the exponent and the mantissa
            return {Floor(Log2(scalar)), Abs(scalar) / Exp2(Floor(Log2(scalar))), result[2], 1};
        return result;
    case D3DSIO_SINCOS:
        // The cosine is a sine moved on by a quarter turn; it goes to x and the sine to y.
        return {Sine(scalar, std::numbers::pi / 2), Sine(scalar)};
    case D3DSIO_DP2ADD:
        return All(Dot(a, b, 2, c[3]));
    case D3DSIO_DP3:
        return All(Dot(a, b, 3));
    case D3DSIO_DP4:
        return All(Dot(a, b, 4));
    case D3DSIO_LIT:
        return Light(a);
    case D3DSIO_DST:
        return {1, a[1] * b[1], a[2], b[3]};
    case D3DSIO_CRS:
        return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
    case D3DSIO_NRM:
        // The length comes from x, y and z, but w is scaled too: (3, 4, 0, 10) becomes (0.6, 0.8,
        // 0, 2).
        for (uint32_t i = 0; i < 4; ++i)
            result[i] = a[i] * ReciprocalRoot(Dot(a, a, 3));
        return result;
    case D3DSIO_M4x4:
    case D3DSIO_M4x3:
    case D3DSIO_M3x4:
    case D3DSIO_M3x3:
    case D3DSIO_M3x2:
        // The comparison relies on the numbering of the opcodes, in which the two with rows of
        // four come before those with rows of three.
        for (uint32_t i = 0; i < CountRows(opcode); ++i)
            result[i] = Dot(a, sources[1 + i], opcode <= D3DSIO_M4x3 ? 4 : 3);
        return result;
    default:
        for (uint32_t i = 0; i < 4; ++i)
            result[i] = ComputeComponent(instruction, a[i], b[i], c[i]);
        return result;
    }
}

Vector ModifySource(uint32_t modifier, const Vector& value) {
    if (modifier == D3DSPSM_DZ || modifier == D3DSPSM_DW) {
        const SValue divisor = value[modifier == D3DSPSM_DZ ? 2 : 3];
        return {value[0] / divisor, value[1] / divisor};
    }
    Vector result;
    for (uint32_t i = 0; i < 4; ++i)
        result[i] = ModifyComponent(modifier, value[i]);
    return result;
}

SValue ModifyResult(const SOperand& destination, SValue value) {
    // The order matters: 0.75 doubled is 1.5 and then saturates to 1. Clamped first, it would
    // leave as 1.5. A negative shift divides.
    if (destination.shift)
        value = value * std::ldexp(1, destination.shift);
    if (destination.modifier & D3DSPDM_PARTIALPRECISION)
        value = Widen(value, kPartialPrecision);
    return destination.modifier & D3DSPDM_SATURATE ? Clamp(value, 0, 1) : value;
}

} // namespace shader_model
