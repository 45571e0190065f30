// The kinds of kernels: a stage and, for pixel and compute kernels, a width.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class EKernelKind : uint32_t {
    Vertex = 1,
    Hull = 2,
    Domain = 3,
    Geometry = 4,
    Clip = 5,
    StripFan = 6,
    Pixel8 = 7,
    Pixel16 = 8,
    Pixel32 = 9,
    Compute8 = 10,
    Compute16 = 11,
    Compute32 = 12,
};

// Answers "VS", "PS16" and so on; "UNKNOWN" for any other number.
const char* GetKernelKindName(EKernelKind kind);

} // namespace Dovr3D
