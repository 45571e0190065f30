// Arithmetic on floats and doubles as the execution unit does it.
//
// Denormal floats count as zeros, except that a sum with a normal number takes them as they are,
// and every float that is not a number is the same one. Nothing is fused: a multiply-add rounds
// twice.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <type_traits>

namespace eu {

template <class T>
T Flush(T value) {
    return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(T{0}, value) : value;
}

// Answers a value as comparisons see it. The control register decides about denormal doubles,
// before they are computed on.
template <class T>
T Comparable(T value) {
    return std::is_same_v<T, float> ? Flush(value) : value;
}

template <class T>
T Canonical(T value) {
    if constexpr (std::is_same_v<T, float>) {
        constexpr uint32_t kNotANumber = 0x7FFFFFFF;
        return std::isnan(value) ? std::bit_cast<float>(kNotANumber) : value;
    }
    return value;
}

template <class T>
T Add(T a, T b) {
    if constexpr (std::is_same_v<T, float>) {
        const bool hasNormal = std::isnormal(a) || std::isnormal(b);
        return Canonical(hasNormal ? a + b : Flush(a) + Flush(b));
    }
    return a + b;
}

template <class T>
T Multiply(T a, T b) {
    if constexpr (std::is_same_v<T, float>) {
        return Canonical(Flush(a) * Flush(b));
    }
    return a * b;
}

// Multiplies and adds. For doubles only the sum is rounded, which the division of doubles relies
// on.
template <class T>
T MultiplyAdd(T a, T b, T addend) {
    if constexpr (std::is_same_v<T, float>) {
        return Add(Multiply(a, b), addend);
    }
    return std::fma(a, b, addend);
}

template <class T>
T Divide(T a, T b) {
    return Canonical(Flush(a) / Flush(b));
}

// Maximum and Minimum answer one of the two values as it is. A number wins over what is none.
// Generation 6 takes −0 and +0, in this order, for equal; later ones do not.
template <class T>
T Maximum(T a, T b, bool ordersZeros) {
    if (std::isnan(a) || std::isnan(b)) {
        return std::isnan(a) ? b : a;
    }
    const bool areZeros = a == 0 && b == 0 && std::signbit(a) && !std::signbit(b);
    return Comparable(a) >= Comparable(b) && !(areZeros && ordersZeros) ? a : b;
}
template <class T>
T Minimum(T a, T b, bool ordersZeros) {
    if (std::isnan(a) || std::isnan(b)) {
        return std::isnan(a) ? b : a;
    }
    const bool areZeros = a == 0 && b == 0 && std::signbit(a) && !std::signbit(b);
    return Comparable(a) < Comparable(b) || (areZeros && ordersZeros) ? a : b;
}

// Rounds to the nearest whole number, halves to the even one, whatever the rounding mode.
inline float RoundToEven(float value) {
    const float below = std::floor(value);
    const float rest = value - below;
    const bool isUp = rest > 0.5f || (rest == 0.5f && std::fmod(below, 2.0f) != 0);
    return std::copysign(isUp ? below + 1 : below, value);
}

// Converts a float to a half-float, and rounds as the current rounding mode says.
uint16_t ToHalf(float value);
float FromHalf(uint16_t half);

} // namespace eu
