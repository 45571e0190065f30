// The arithmetic that vertex and pixel shaders have in common.

#include <algorithm>

#include "d3d9/shaders/translation/shader_translator.h"

namespace D3d {

namespace {

using Dovr3D::EShaderOpcode;
using enum Dovr3D::EShaderOpcode;

// An instruction that the hardware layer's shader language has too, with the same sources.
struct SCounterpart {
    EOpcode opcode;
    EShaderOpcode counterpart;
    // Such an operation computes one value from one component of each source, so its sources go
    // through ScalarSource.
    bool isScalar = false;
};

constexpr SCounterpart kCounterparts[] = {
    {D3DSIO_MOV, Move},
    {D3DSIO_ADD, Add},
    {D3DSIO_MAD, MultiplyAdd},
    {D3DSIO_MUL, Multiply},
    {D3DSIO_DP3, DotProduct3},
    {D3DSIO_DP4, DotProduct4},
    {D3DSIO_MIN, Minimum},
    {D3DSIO_MAX, Maximum},
    {D3DSIO_LRP, Interpolate},
    {D3DSIO_FRC, Fraction},
    {D3DSIO_CRS, CrossProduct},
    {D3DSIO_SGN, Sign},
    {D3DSIO_NRM, Normalize3},
    {D3DSIO_RCP, Reciprocal, true},
    {D3DSIO_EXP, Exponent2, true},
    {D3DSIO_POW, Power, true},
};

} // namespace

// Answers false, with nothing emitted, for an opcode that isn't arithmetic.
bool CShaderTranslator::ConvertArithmetic() {
    const EOpcode opcode = instruction_.opcode;
    const auto* row = std::ranges::find(kCounterparts, opcode, &SCounterpart::opcode);
    if (row != std::end(kCounterparts)) {
        // The destination takes the first place and the sources follow. A mad passes all four
        // operands, a mov the first two.
        std::array<IL::SOperand, 4> operands{Destination()};
        const uint32_t count = GetOpcodeInfo(row->counterpart).sourceCount;
        for (uint32_t i = 0; i < count; ++i)
            operands[1 + i] = row->isScalar ? ScalarSource(i) : Source(i);
        Append(row->counterpart, std::span(operands).first(1 + count));
    } else if (opcode == D3DSIO_RSQ || opcode == D3DSIO_LOG) {
        const IL::SOperand x = ScalarSource(0);
        // With takesAbsoluteOperands_ set, the sign of the operand is dropped: rsq of -4 gives
        // 0.5.
        Emit(opcode == D3DSIO_RSQ ? ReciprocalSquareRoot : Logarithm2, Destination(),
            takesAbsoluteOperands_ ? x.Absolute() : x);
    } else if (opcode == D3DSIO_SUB) {
        // Fetched in a statement of its own, since C++ leaves the order of evaluating arguments
        // open. The sources are thus always converted in the same order.
        const IL::SOperand minuend = Source(0);
        Emit(Add, Destination(), minuend, -Source(1));
    } else if (opcode == D3DSIO_ABS) {
        const IL::SOperand x = Source(0);
        // The larger of x and -x is the absolute value: for -3 it is 3.
        Emit(Maximum, Destination(), x, -x);
    } else if (opcode == D3DSIO_SINCOS) {
        ConvertSineCosine();
    } else if (GetMatrixShape(opcode).columns) {
        ConvertMatrixProduct();
    } else {
        return false;
    }
    return true;
}

// Multiplies a vector by a matrix as one dot product for each row, each of which writes one
// component. An m4x3 with c4 as second source becomes three four-component products with c4, c5
// and c6, written to x, y and z. The row is a copy of the source parameter, so its swizzle and
// modifier apply to every row while only the number moves on.
void CShaderTranslator::ConvertMatrixProduct() {
    const SMatrixShape shape = GetMatrixShape(instruction_.opcode);
    const IL::SOperand result = Destination();
    const IL::SOperand vector = Source(0);
    SParameter row = instruction_.sources[1];
    for (uint32_t i = 0; i < shape.rows; ++i, ++row.number) {
        Emit(shape.columns == 4 ? DotProduct4 : DotProduct3, result.Write(1u << i), vector,
            ConvertSourceOperand(row));
    }
}

void CShaderTranslator::ConvertSineCosine() {
    const IL::SOperand result = Destination();
    const IL::SOperand angle = ScalarSource(0);
    // A single source means the form of model 3, which brings no constants for the series.
    if (settings_.level > 0 || instruction_.sourceCount == 1)
        return Emit(SineCosineVector, result, angle);

    // The lowest level of the shader language has no instruction for sine and cosine. They are
    // computed as series of half the angle, whose factors the application gives as two constants.
    const IL::SOperand high = Source(1), low = Source(2), t = GetScratch();
    // z holds the square of the angle. The next three steps evaluate two polynomials in it side by
    // side: x becomes the sine of half the angle divided by the angle, y the cosine of half the
    // angle.
    il_.Emit(Multiply, t.Write("z"), angle, angle);
    il_.Emit(MultiplyAdd, t.Write("xy"), t["z"], high, high["wzyx"]);
    il_.Emit(MultiplyAdd, t.Write("xy"), t, t["z"], low);
    il_.Emit(MultiplyAdd, t.Write("xy"), t, t["z"], low["wzyx"]);
    // Now x is the sine of the half angle. Multiplying both by it gives its square in x and sine
    // times cosine in y; doubling makes y the sine of the whole angle.
    il_.Emit(Multiply, t.Write("x"), t["x"], angle);
    il_.Emit(Multiply, t.Write("xy"), t, t["x"]);
    il_.Emit(Add, t.Write("xy"), t, t);
    // The cosine is 1 minus twice the squared sine, with the 1 taken from the constant. For 60
    // degrees x is 0.25, doubled 0.5, and ends as 0.5.
    il_.Emit(Add, t.Write("x"), -t["x"], low["z"]);
    // The result is written last, so it may share a register with the angle, which is read until
    // shortly before.
    Emit(Move, result, t);
}

} // namespace D3d
