// Divides doubles, which the hardware cannot, for the translators of both families.
//
// A reciprocal in single precision is refined on the mantissas alone, the exponent is computed as
// an integer, and zeros, infinities and NaNs are put in at the end. Quotients are rounded correctly
// but for those below the smallest normal number, which are rounded twice.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/comparison_condition.h"
#include "dovr3d/compiler/lir/lir_operand.h"

namespace Dovr3D {

// How one family of translators computes on doubles. Every answer is a fresh value that keeps its
// registers until the division ends. Sources that are doubles may have modifiers.
class IDoubleArithmetic {
public:
    using Operand = const SLirOperand&;

    virtual SLirOperand Constant(uint64_t bits) = 0;
    virtual SLirOperand Multiply(Operand first, Operand second) = 0;
    // Rounds once.
    virtual SLirOperand MultiplyAdd(Operand first, Operand second, Operand addend) = 0;
    // The reciprocal as single precision gives it.
    virtual SLirOperand EstimateReciprocal(Operand value) = 0;
    // Answers a condition for Select.
    virtual SLirOperand Compare(EComparison comparison, Operand first, Operand second) = 0;
    virtual SLirOperand Select(Operand condition, Operand ifTrue, Operand ifFalse) = 0;

    // ---- The high words of doubles without modifiers, as signed integers

    virtual SLirOperand GetHighWord(Operand value) = 0;
    // Answers a double with this high word. The low word is that of `value`, and 0 for kNoOperand.
    virtual SLirOperand WithHighWord(Operand value, Operand word) = 0;
    enum class EWordOperation { And, Or, Add, Minimum, Maximum, ShiftLeft, ShiftRight };
    // Either word of an addition may be negated; the second of any operation may be an immediate.
    virtual SLirOperand Compute(EWordOperation operation, Operand first, Operand second) = 0;

protected:
    ~IDoubleArithmetic() = default;
};

// Answers the divisor's reciprocal when the dividend is kNoOperand.
SLirOperand DivideDoubles(
    IDoubleArithmetic& arithmetic, const SLirOperand& dividend, const SLirOperand& divisor);

} // namespace Dovr3D
