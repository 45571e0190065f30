// The build that this library and the kernel-mode driver must share. Each record that passes
// between them carries it.
#pragma once

#include <cstdint>

inline constexpr uint16_t kDriverBuildNumber = 2795;
