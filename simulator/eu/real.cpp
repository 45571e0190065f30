#include "simulator/eu/real.h"

#include <algorithm>

namespace eu {
namespace {

constexpr uint32_t kHalfInfinity = 0x7C00;
constexpr uint32_t kFractionDifference = 13; // a float has 23 bits of fraction, a half 10
constexpr int kHalfFraction = 10;
constexpr int kSmallestHalfExponent = -14;

} // namespace

uint16_t ToHalf(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & 0x8000;
    if (!std::isfinite(value)) {
        return uint16_t(sign | kHalfInfinity | (bits >> kFractionDifference & 0x3FF));
    }
    if (Flush(value) == 0) {
        return uint16_t(sign);
    }
    // The value is scaled so that the last bit that a half-float keeps counts 1. Then nearbyint
    // rounds it as the rounding mode says.
    const int exponent = std::max(std::ilogb(value), kSmallestHalfExponent);
    const double scaled = std::scalbn(double{value}, kHalfFraction - exponent);
    const uint32_t fraction = uint32_t(std::fabs(std::nearbyint(scaled)));
    // When rounding carries out of the fraction, the exponent goes up by one, and from the highest
    // one to infinity.
    const uint32_t magnitude =
        (uint32_t(exponent - kSmallestHalfExponent) << kHalfFraction) + fraction;
    if (magnitude < kHalfInfinity) {
        return uint16_t(sign | magnitude);
    }
    // The value is too large for a half-float. It becomes infinity, or the largest number if the
    // rounding mode rounds it towards zero.
    const bool stops = std::fabs(std::nearbyint(std::copysign(0.75, value))) == 0;
    return uint16_t(sign | (kHalfInfinity - stops));
}

float FromHalf(uint16_t half) {
    const uint32_t magnitude = half & 0x7FFF;
    const uint32_t sign = uint32_t{half & 0x8000u} << 16;
    if (magnitude >= kHalfInfinity) {
        return std::bit_cast<float>(sign | 0x7F800000 | (magnitude & 0x3FF) << kFractionDifference);
    }
    const int exponent = int(magnitude >> kHalfFraction);
    const int fraction = int(magnitude & 0x3FF) | (exponent ? 1 << kHalfFraction : 0);
    const float value = std::scalbn(
        float(fraction), std::max(exponent, 1) - 1 + kSmallestHalfExponent - kHalfFraction);
    return sign ? -value : value;
}

} // namespace eu
