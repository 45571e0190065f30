// Generation codes, as everywhere in the driver.
#pragma once

#include <cstdint>

namespace eu {

inline constexpr uint32_t kGeneration6 = 8;
inline constexpr uint32_t kGeneration7 = 9;
inline constexpr uint32_t kGeneration7_5 = 10;

} // namespace eu
