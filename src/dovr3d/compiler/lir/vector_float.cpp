#include "dovr3d/compiler/lir/vector_float.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kSign = 0x80000000;
constexpr uint32_t kFractionBits = 23;
constexpr uint32_t kPackedFractionBits = 4;
constexpr uint32_t kDroppedBits = kFractionBits - kPackedFractionBits;
constexpr uint32_t kPackedSign = 0x80;
constexpr uint32_t kPackedBits = 8;
// By how much the exponent's bias in a float exceeds that in a packed float, shifted to the place
// of the packed exponent.
constexpr uint32_t kBias = (127 - 3) << kPackedFractionBits;

std::optional<uint32_t> Pack(uint32_t value) {
    const uint32_t sign = value & kSign ? kPackedSign : 0;
    const uint32_t magnitude = value & ~kSign;
    if (!magnitude)
        return sign;
    // The smallest magnitude would be packed as a zero, so it doesn't count.
    const uint32_t packed = (magnitude >> kDroppedBits) - kBias;
    if (magnitude & ((1u << kDroppedBits) - 1) || packed == 0 || packed >= 0x70)
        return std::nullopt;
    return sign | packed;
}

} // namespace

std::optional<uint32_t> PackVectorFloatImmediate(const std::array<uint32_t, 4>& values) {
    uint32_t packed = 0;
    for (uint32_t i = 0; i < values.size(); ++i) {
        const std::optional<uint32_t> byte = Pack(values[i]);
        if (!byte)
            return std::nullopt;
        packed |= *byte << kPackedBits * i;
    }
    return packed;
}

uint32_t UnpackVectorFloatImmediate(uint32_t packed, uint32_t component) {
    const uint32_t byte = packed >> kPackedBits * component & 0xFF;
    const uint32_t magnitude = byte & ~kPackedSign;
    return (byte & kPackedSign ? kSign : 0) | (magnitude ? (magnitude + kBias) << kDroppedBits : 0);
}

} // namespace Dovr3D
