// The arithmetic of the layouts. Sizes are computed in 64 bits and compared with what a surface may
// take before they are stored in 32.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

namespace Sarq {

inline constexpr uint64_t kLargestSurface = uint64_t{1} << 31;

// Rounds up to a multiple of the alignment. An alignment of 0 changes nothing.
constexpr uint64_t RoundUp(uint64_t value, uint64_t alignment) {
    if (std::has_single_bit(alignment)) [[likely]]
        return (value + alignment - 1) & ~(alignment - 1);
    return alignment ? (value + alignment - 1) / alignment * alignment : value;
}

constexpr uint64_t RoundDown(uint64_t value, uint64_t alignment) {
    if (std::has_single_bit(alignment)) [[likely]]
        return value & ~(alignment - 1);
    return alignment ? value / alignment * alignment : value;
}

constexpr uint64_t HalfRoundedUp(uint64_t value) {
    return (value + 1) / 2;
}

constexpr uint64_t DivideRoundedUp(uint64_t value, uint64_t divisor) {
    return divisor ? (value + divisor - 1) / divisor : 0;
}

// The product of two counts. It is clipped far above the largest surface, so that neither it nor a
// sum of such products wraps and passes for a small one.
constexpr uint64_t MultiplyClipped(uint64_t a, uint64_t b) {
    constexpr uint64_t kClip = uint64_t{1} << 48;
    uint64_t product = 0;
    return __builtin_mul_overflow(a, b, &product) ? kClip : std::min(product, kClip);
}

// The nearest integer, halves to the even one, modulo 256. Adding 1.5 * 2^23 leaves no bits for a
// fraction, so that the sum's lowest byte is the answer. No caller reaches this.
constexpr uint8_t RoundToByte(float value) {
    return static_cast<uint8_t>(std::bit_cast<uint32_t>(value + 12582912.0f));
}

} // namespace Sarq
