// Converts floats to the forms in which the hardware's state holds them.
#pragma once

#include <cstdint>

namespace Dovr3D {

// Cuts off digits and does not round; what is too large becomes the largest finite value.
uint16_t FloatToHalf(float value);

// The conversions to normalized integers clamp and round; NaN gives 0. The signed results are sign
// and magnitude.
uint8_t FloatToUnorm8(float value);
uint16_t FloatToUnorm16(float value);
uint32_t FloatToUnorm24(float value);
uint8_t FloatToSnorm8(float value);
uint16_t FloatToSnorm16(float value);

// Cuts off towards 0, after half a step of `roundingBits` fraction bits was added where that is not
// 0. NaN gives 0, and a value that does not fit gives the nearest number that does.
int32_t FloatToFixed(float value, uint32_t fractionBits, uint32_t roundingBits = 0);

} // namespace Dovr3D
