/*
 * Arithmetic on ranges that hold the results a device may get, from the lowest to the highest.
 * Operations work on the ends of their operands, then widen for the device's precision where it
 * may err. Most pass through Rounded, which brings the ends outwards to floats and makes overflow
 * undefined. An undefined operand makes the result undefined, except where Choose does not pick
 * it.
 */
#include "support/shader_model/value.h"

#include <algorithm>
#include <numbers>

#include "support/shader_model/program.h"

namespace shader_model {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
// What a division by zero gives at least: the greatest float or infinity.
constexpr double kHuge = 1e30;
constexpr double kOverflow = 1e37;
// Still a normal float; anything nearer to zero may count as zero.
constexpr double kUnderflow = 1e-37;

double RoundDown(double value) {
    if (std::abs(value) < kUnderflow)
        return value < 0 ? -kUnderflow : 0;
    const float near = static_cast<float>(value);
    // The cast rounds to the nearest float, which may lie above the value.
    return near <= value ? near : std::nextafter(near, -HUGE_VALF);
}

SValue Rounded(double low, double high) {
    const auto overflows = [](double x) { return std::isfinite(x) && std::abs(x) > kOverflow; };
    // Put this way round, the test also catches NaN. Infinite ends are allowed; only finite ones
    // can overflow.
    if (!(low <= high) || overflows(low) || overflows(high))
        return {};
    // Rounding up is rounding down mirrored: 1e-40 becomes 0 to 1e-37.
    return {RoundDown(low), -RoundDown(-high)};
}

// Zero times infinity would be NaN and make the whole range undefined.
double Product(double a, double b) {
    return a == 0 || b == 0 ? 0 : a * b;
}

SValue Reciprocal(SValue a) {
    if (!a.IsDefined())
        return {};
    if (a.low <= 0 && a.high >= 0)
        return {-kInfinity, kInfinity}; // nothing tells the sign of a zero
    // One stays exact, so dividing by it adds no error. Otherwise the ends change places: 2 to 4
    // becomes 0.25 to 0.5 before widening.
    return a.low == 1 && a.high == 1 ? a : Widen({1 / a.high, 1 / a.low}, kFullPrecision);
}

} // namespace

SValue Either(SValue a, SValue b) {
    if (!a.IsDefined() || !b.IsDefined())
        return {};
    return {std::min(a.low, b.low), std::max(a.high, b.high)};
}

// An undecided verdict allows both values and what lies between them.
SValue Choose(Verdict verdict, SValue ifTrue, SValue ifFalse) {
    return !verdict ? Either(ifTrue, ifFalse) : *verdict ? ifTrue : ifFalse;
}

SValue Widen(SValue a, double relative, double absolute) {
    return Rounded(a.low - Product(std::abs(a.low), relative) - absolute,
        a.high + Product(std::abs(a.high), relative) + absolute);
}

Verdict Compare(uint32_t comparison, SValue a, SValue b) {
    if (!a.IsDefined() || !b.IsDefined())
        return {};
    // A comparison's bits name the orders for which it holds.
    const uint32_t possible = (a.high > b.low ? uint32_t{kGreater} : 0) |
                              (a.low <= b.high && b.low <= a.high ? uint32_t{kEqual} : 0) |
                              (a.low < b.high ? uint32_t{kLess} : 0);
    // Undecided if the possible orders lie both inside and outside the comparison. With 2 to 3
    // against 2, "greater or equal" is true but "greater" is open.
    if ((possible & comparison) && (possible & ~comparison))
        return {};
    return (possible & comparison) != 0;
}

SValue operator-(SValue a) {
    return {-a.high, -a.low};
}

// A double would lose a term that is far smaller than the other, and call the sum exact.
SValue operator+(SValue a, SValue b) {
    const auto lowSum = [](double x, double y) {
        const double sum = x + y;
        // An infinite sum must stay so: the next double below it is finite and would count as
        // overflow.
        const bool isExact = !std::isfinite(sum) || (sum - x == y && sum - y == x);
        return isExact ? sum : std::nextafter(sum, -kInfinity);
    };
    return Rounded(lowSum(a.low, b.low), -lowSum(-a.high, -b.high));
}

SValue operator-(SValue a, SValue b) {
    return a + -b;
}

SValue operator*(SValue a, SValue b) {
    if (!a.IsDefined() || !b.IsDefined())
        return {};
    // Signs decide which ends meet in the extremes: -2 to 3 times 4 to 5 is -10 to 15.
    const auto [low, high] = std::minmax({Product(a.low, b.low), Product(a.low, b.high),
        Product(a.high, b.low), Product(a.high, b.high)});
    return Rounded(low, high);
}

SValue operator/(SValue a, SValue b) {
    return a * Reciprocal(b);
}

SValue Sum(std::span<const SValue> terms) {
    SValue sum = 0;
    double magnitude = 0;
    for (const SValue& term : terms) {
        sum = sum + term;
        magnitude += term.Magnitude();
    }
    if (!sum.IsDefined() || magnitude == 0)
        return sum;
    if (std::isinf(magnitude))
        return {};
    // The spacing of floats as large as the magnitudes together: for 5 it is 2^(2 - 23). Exact
    // terms that are multiples of it add up without error in any order; otherwise the sum is
    // widened by one step per term.
    const double step = std::ldexp(1, std::ilogb(magnitude) - 23);
    const bool isExact = std::ranges::all_of(terms, [&](const SValue& term) {
        return term.IsExact() && std::floor(term.low / step) == term.low / step;
    });
    return isExact ? sum : Widen(sum, 0, step * terms.size());
}

SValue Dot(const Vector& a, const Vector& b, uint32_t count, SValue added) {
    // `added` is a term like the products, so its size counts in the rounding error. There is room
    // for four products.
    std::array<SValue, 5> terms = {added};
    for (uint32_t i = 0; i < count; ++i)
        terms[1 + i] = a[i] * b[i];
    return Sum(std::span(terms).first(1 + count));
}

SValue Abs(SValue a) {
    // A range across zero starts at zero: -2 to 1 becomes 0 to 2.
    return a.IsDefined() ? SValue(std::max({a.low, -a.high, 0.0}), a.Magnitude()) : a;
}

SValue Min(SValue a, SValue b) {
    if (!a.IsDefined() || !b.IsDefined())
        return {};
    return {std::min(a.low, b.low), std::min(a.high, b.high)};
}

SValue Max(SValue a, SValue b) {
    return -Min(-a, -b);
}

SValue Clamp(SValue a, double least, double greatest) {
    return Min(Max(a, least), greatest);
}

SValue Floor(SValue a) {
    return {std::floor(a.low), std::floor(a.high)};
}

SValue Fraction(SValue a) {
    if (!a.IsDefined() || std::isinf(a.Magnitude()))
        return {};
    // From 1.9 to 2.1 the fraction jumps from near 1 to 0, so nothing narrower holds it.
    return Floor(a).IsExact() ? a - Floor(a) : SValue(0, 1);
}

SValue ReciprocalRoot(SValue a) {
    a = Abs(a);
    if (a.high == 0)
        return {kHuge, kInfinity};
    // The inner `abs` clears the sign of a negative zero, whose reciprocal root would be minus
    // infinity.
    return Widen({1 / std::sqrt(a.high), 1 / std::sqrt(std::abs(a.low))}, kFullPrecision);
}

SValue Exp2(SValue a) {
    // 2^120 is about 1.3e36, still below kOverflow.
    return a.high > 120 ? SValue() : Widen({std::exp2(a.low), std::exp2(a.high)}, kFullPrecision);
}

SValue Log2(SValue a) {
    a = Abs(a);
    if (a.high == 0)
        return {-kInfinity, -kHuge};
    // Near 1 the logarithm is near 0, where a relative error alone would vanish.
    return Widen({std::log2(a.low), std::log2(a.high)}, kFullPrecision, kFullPrecision);
}

SValue Power(SValue base, SValue exponent) {
    // The sign of the base is lost in Log2. A base of zero gives 0 for exponent 2, and about 1 for
    // exponent 0 because Product makes that zero.
    return Exp2(Log2(base) * exponent);
}

SValue Sine(SValue angle, double phase) {
    if (!(angle.Magnitude() <= std::numbers::pi_v<float>))
        return {};
    const double sine = std::sin((angle.low + angle.high) / 2 + phase);
    // A sine never changes faster than its angle, so half the width covers both ends: 0 to 0.2 is
    // sin(0.1) give or take 0.1.
    return Widen(sine, 0, (angle.high - angle.low) / 2 + 4 * kFullPrecision);
}

} // namespace shader_model
