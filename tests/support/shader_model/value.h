// A number as far as the meaning of a shader tells it: the range of what a correct device may have
// computed. Every operation widens the range by the error that it is allowed, so a result can be
// judged however long the way to it was. What is exact in a float stays exact.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <optional>
#include <span>

namespace shader_model {

// The relative errors of full and of partial precision.
inline constexpr double kFullPrecision = 0x1p-21;
inline constexpr double kPartialPrecision = 0x1p-10;

struct SValue {
    SValue() = default; // undefined: it may be anything, or no number at all
    SValue(double exact) : low(exact), high(exact) {}
    SValue(double low, double high) : low(low), high(high) {}

    bool IsDefined() const { return low <= high; }
    bool IsExact() const { return low == high; }
    double Magnitude() const { return std::fmax(-low, high); }
    bool Admits(double value) const { return !IsDefined() || (value >= low && value <= high); }

    double low = std::numeric_limits<double>::quiet_NaN();
    double high = low;
};
using Vector = std::array<SValue, 4>;

// Empty where the precision doesn't decide.
using Verdict = std::optional<bool>;

SValue Either(SValue a, SValue b);
SValue Choose(Verdict verdict, SValue ifTrue, SValue ifFalse);
SValue Widen(SValue value, double relative, double absolute = 0);
Verdict Compare(uint32_t comparison, SValue a, SValue b); // an EComparison

SValue operator-(SValue a);
SValue operator+(SValue a, SValue b);
SValue operator-(SValue a, SValue b);
SValue operator*(SValue a, SValue b);
SValue operator/(SValue a, SValue b);
// In any order.
SValue Sum(std::span<const SValue> terms);
SValue Dot(const Vector& a, const Vector& b, uint32_t count, SValue added = 0);

SValue Abs(SValue a);
SValue Min(SValue a, SValue b);
SValue Max(SValue a, SValue b);
SValue Clamp(SValue a, double least, double greatest);
SValue Floor(SValue a);
SValue Fraction(SValue a);
SValue ReciprocalRoot(SValue a);
SValue Exp2(SValue a);
SValue Log2(SValue a);
SValue Power(SValue base, SValue exponent);
SValue Sine(SValue angle, double phase = 0);

} // namespace shader_model
