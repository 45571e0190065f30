/*
 * Folds float arithmetic on bit patterns and converts between single and half precision. Flush
 * turns denormal inputs into zeros where they must count as such, the processor does the
 * arithmetic, and ToBits gives NaN results one pattern. The maximum and minimum flush only for the
 * comparison and return an input with its own bits.
 */
#include "dovr3d/compiler/lir/exact_float.h"

#include <bit>
#include <cmath>

namespace Dovr3D {

namespace {

constexpr uint32_t kSign = 0x80000000;
constexpr uint32_t kInfinity = 0x7F800000;
constexpr uint32_t kSmallestNormal = 0x00800000;
constexpr uint32_t kFraction = kSmallestNormal - 1;

constexpr uint32_t kHalfFractionBits = 10;
constexpr uint32_t kHalfInfinity = 0x7C00;
constexpr uint32_t kDroppedBits = 23 - kHalfFractionBits;

constexpr bool IsDenormalOrZero(uint32_t value) {
    return (value & ~kSign) < kSmallestNormal;
}

// Infinity counts as a number here; only a NaN has a larger magnitude.
constexpr bool IsNumber(uint32_t value) {
    return (value & ~kSign) <= kInfinity;
}

constexpr float Flush(uint32_t value) {
    return std::bit_cast<float>(IsDenormalOrZero(value) ? value & kSign : value);
}

uint32_t ToBits(float value) {
    return std::isnan(value) ? kNotANumber : std::bit_cast<uint32_t>(value);
}

constexpr bool AreOppositeZeros(uint32_t a, uint32_t b) {
    return a == kSign && b == 0;
}

} // namespace

uint32_t AddHardwareExact(uint32_t a, uint32_t b) {
    // The processor would add two denormals exactly, so this case is answered first. The zero is
    // negative only if both inputs are.
    if (IsDenormalOrZero(a) && IsDenormalOrZero(b))
        return a & b & kSign;
    return ToBits(std::bit_cast<float>(a) + std::bit_cast<float>(b));
}

uint32_t MultiplyHardwareExact(uint32_t a, uint32_t b) {
    // The flush also decides special cases: a denormal times infinity is zero times infinity,
    // which gives kNotANumber.
    return ToBits(Flush(a) * Flush(b));
}

uint32_t DivideHardwareExact(uint32_t a, uint32_t b) {
    return ToBits(Flush(a) / Flush(b));
}

uint32_t MaxHardwareExact(uint32_t a, uint32_t b, bool isGeneration7) {
    if (!IsNumber(a) || !IsNumber(b))
        return IsNumber(a) ? a : b;
    // Otherwise −0 and +0 would compare equal, and the tie below would return a, the −0.
    if (isGeneration7 && AreOppositeZeros(a, b))
        return b;
    return Flush(a) >= Flush(b) ? a : b;
}

uint32_t MinHardwareExact(uint32_t a, uint32_t b, bool isGeneration7) {
    if (!IsNumber(a) || !IsNumber(b))
        return IsNumber(a) ? a : b;
    if (isGeneration7 && AreOppositeZeros(a, b))
        return a;
    // A tie returns b here, but a in the maximum.
    return Flush(a) < Flush(b) ? a : b;
}

uint32_t FloatToHalf(uint32_t value) {
    constexpr int32_t kBias = 127;
    constexpr int32_t kSmallestExponent = -14;
    constexpr int32_t kSmallestDenormalExponent = kSmallestExponent - int32_t{kHalfFractionBits};
    constexpr int32_t kLargestExponent = 15;

    const uint32_t sign = value >> 16 & 0x8000;
    const uint32_t fraction = value & kFraction;
    const int32_t exponent = static_cast<int32_t>(value >> 23 & 0xFF) - kBias;
    if ((value & kInfinity) == kInfinity)
        return sign | kHalfInfinity | fraction >> kDroppedBits;
    // Too large finite numbers become 0x7BFF, which is 65504, and not infinity.
    if (exponent > kLargestExponent)
        return sign | (kHalfInfinity - 1);
    if (exponent < kSmallestDenormalExponent)
        return sign;
    if (exponent < kSmallestExponent) {
        // The implicit leading one becomes explicit and moves down into the fraction: for 2^-15
        // the shift is 1 + 13 = 14, and 0x800000 >> 14 is 0x200, or 512 * 2^-24.
        const auto shift = static_cast<uint32_t>(kSmallestExponent - exponent) + kDroppedBits;
        return sign | (fraction | kSmallestNormal) >> shift;
    }
    const auto biased = static_cast<uint32_t>(exponent - kSmallestExponent + 1);
    return sign | biased << kHalfFractionBits | fraction >> kDroppedBits;
}

uint32_t HalfToFloat(uint32_t half) {
    constexpr uint32_t kBiasDifference = 127 - 15;

    const uint32_t sign = (half & 0x8000) << 16;
    const uint32_t magnitude = half & 0x7FFF;
    if (magnitude >= kHalfInfinity)
        return sign | kInfinity | (magnitude & ~kHalfInfinity) << kDroppedBits;
    // Exponent and fraction move up together, then the bias is corrected: 0x3C00 gives 0x07800000
    // + 0x38000000 = 0x3F800000, which is 1.
    if (magnitude >= 1u << kHalfFractionBits)
        return sign | ((magnitude << kDroppedBits) + (kBiasDifference << 23));
    // A half-float's denormals are normal numbers in single precision.
    return sign | std::bit_cast<uint32_t>(static_cast<float>(magnitude) * 0x1p-24f);
}

} // namespace Dovr3D
