// Rounding of the sizes of surfaces and of the hardware's tables. These are far from overflowing,
// so nothing here checks for that.
#pragma once

#include <cstdint>

namespace Dovr3D {

constexpr uint32_t DivideRoundingUp(uint32_t value, uint32_t divisor) {
    return (value + divisor - 1) / divisor;
}

constexpr uint32_t AlignUp(uint32_t value, uint32_t unit) {
    return DivideRoundingUp(value, unit) * unit;
}

} // namespace Dovr3D
