// Single-precision arithmetic with the results of the execution units, for folding constants.
//
// Values are bit patterns, as immediates hold them. Denormals count as zeros, except that a sum
// with a normal number takes them as they are; what is not a number is always 0x7FFFFFFF.
//
// The processor computes what is not special, and so do the folds with the C library. They need the
// default floating-point environment: rounding to nearest, denormals kept, nothing trapped. An
// application may have set another one, so whoever runs a compile calls fesetenv(FE_DFL_ENV) before
// and puts the caller's environment back afterwards.
#pragma once

#include <cstdint>

namespace Dovr3D {

inline constexpr uint32_t kNotANumber = 0x7FFFFFFF;

uint32_t AddHardwareExact(uint32_t a, uint32_t b);
uint32_t MultiplyHardwareExact(uint32_t a, uint32_t b);
uint32_t DivideHardwareExact(uint32_t a, uint32_t b);

// The maximum and minimum are one of the two values, unchanged; a number wins over what is none.
// From generation 7 on +0 is greater than −0 when they come in the order −0, +0.
uint32_t MaxHardwareExact(uint32_t a, uint32_t b, bool isGeneration7);
uint32_t MinHardwareExact(uint32_t a, uint32_t b, bool isGeneration7);

// Cuts off what a half-float cannot hold: too large numbers become the largest.
uint32_t FloatToHalf(uint32_t value);
// Reads the low 16 bits.
uint32_t HalfToFloat(uint32_t half);

} // namespace Dovr3D
