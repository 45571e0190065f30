// The packed vectors of four small floats that an instruction can have as its immediate. Each is a
// byte: the sign, three bits of exponent and four of fraction.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace Dovr3D {

// Values are bit patterns of floats. Answers nothing when one of them has no such byte: beside the
// zeros these have magnitudes above 0.125 and below 16 with at most five significant bits.
std::optional<uint32_t> PackVectorFloatImmediate(const std::array<uint32_t, 4>& values);

uint32_t UnpackVectorFloatImmediate(uint32_t packed, uint32_t component);

} // namespace Dovr3D
