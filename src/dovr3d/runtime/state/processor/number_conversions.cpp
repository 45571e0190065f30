#include "dovr3d/runtime/state/processor/number_conversions.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Dovr3D {
namespace {

// Doubles hold every product exactly.
uint32_t ToUnorm(float value, uint32_t largest) {
    if (std::isnan(value))
        return 0;
    return static_cast<uint32_t>(
        static_cast<double>(std::clamp(value, 0.0f, 1.0f)) * largest + 0.5);
}

uint32_t ToSignAndMagnitude(float value, uint32_t largest) {
    const uint32_t magnitude = ToUnorm(std::fabs(value), largest);
    return value < 0 && magnitude ? magnitude | (largest + 1) : magnitude;
}

} // namespace

uint16_t FloatToHalf(float value) {
    constexpr uint16_t kNaN = 0xFE00, kInfinity = 0x7C00, kLargest = 0x7BFF;
    constexpr uint32_t kHiddenBit = 1 << 23, kDroppedBits = 13;
    if (std::isnan(value))
        return kNaN;

    const auto bits = std::bit_cast<uint32_t>(value);
    const int exponent = static_cast<int>(bits >> 23 & 0xFF) - 127;
    const uint32_t mantissa = bits & (kHiddenBit - 1);
    uint32_t magnitude = 0;
    if (std::isinf(value))
        magnitude = kInfinity;
    else if (exponent > 15)
        magnitude = kLargest;
    else if (exponent >= -14)
        magnitude = static_cast<uint32_t>(exponent + 15) << 10 | mantissa >> kDroppedBits;
    else if (exponent >= -24)
        magnitude = (mantissa | kHiddenBit) >> (-14 - exponent) >> kDroppedBits;
    return static_cast<uint16_t>((bits >> 16 & 0x8000) | magnitude);
}

uint8_t FloatToUnorm8(float value) {
    return static_cast<uint8_t>(ToUnorm(value, 0xFF));
}

uint16_t FloatToUnorm16(float value) {
    return static_cast<uint16_t>(ToUnorm(value, 0xFFFF));
}

uint32_t FloatToUnorm24(float value) {
    return ToUnorm(value, 0xFFFFFF);
}

uint8_t FloatToSnorm8(float value) {
    return static_cast<uint8_t>(ToSignAndMagnitude(value, 0x7F));
}

uint16_t FloatToSnorm16(float value) {
    return static_cast<uint16_t>(ToSignAndMagnitude(value, 0x7FFF));
}

int32_t FloatToFixed(float value, uint32_t fractionBits, uint32_t roundingBits) {
    if (std::isnan(value))
        return 0;
    const double rounding = roundingBits ? 0.5 / (1u << roundingBits) : 0;
    const double scaled = (value + rounding) * (1u << fractionBits);
    return static_cast<int32_t>(std::clamp<double>(scaled, INT32_MIN, INT32_MAX));
}

} // namespace Dovr3D
