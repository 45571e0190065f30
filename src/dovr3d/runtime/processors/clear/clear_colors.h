// The colour of a clear in the forms that its shader hands to the render target. The shader only
// moves bits, so integers travel as the floats that have their bits.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/runtime/resources/surface_format.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

using SColorBits = std::array<uint32_t, 4>;

// The conversions to integers cut off towards 0 and stop at the ends of their range; NaN gives 0.
uint32_t ConvertColorToSigned(float value);
uint32_t ConvertColorToUnsigned(float value);
// Converts the colour for a format that holds integers, and answers it as it is for all others.
SFloat4 ConvertClearColor(ESurfaceFormat format, const SFloat4& color);

float LinearToSrgb(float value);

// Whether the format has four bytes that a packed clear can write as part of a larger texel.
bool CanPackColor(ESurfaceFormat format);
SFloat4 PackColor(ESurfaceFormat format, const SFloat4& color, EDrawMode mode);

// The format of unsigned integers with texels of the same size; Unknown where there is none.
ESurfaceFormat GetUnsignedIntegerFormat(ESurfaceFormat format);
// Keeps the low bits of each value, packed as the texels of that format take them.
SColorBits PackClearValues(ESurfaceFormat format, const SColorBits& values);

} // namespace Dovr3D
