// The result word that every operation of the hardware layer and the shader compiler answers. Callers
// test it after each step and stop at the first failure.
#pragma once

#include <cstdint>

namespace Dovr3D {

inline constexpr uint32_t kSuccess = 1;
inline constexpr uint32_t kInvalidRequest = 2;
inline constexpr uint32_t kOutOfMemory = 8;
inline constexpr uint32_t kUnsupportedGeneration = 10;

constexpr bool Succeeded(uint32_t result) {
    return result & kSuccess;
}

} // namespace Dovr3D
