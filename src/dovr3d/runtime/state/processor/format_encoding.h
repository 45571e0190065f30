// How commands name the hardware layer's formats, and what the hardware can do with each.
#pragma once

#include <cstdint>

#include "commands/relocation_records.h"
#include "dovr3d/runtime/resources/surface_format.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

inline uint32_t GetHardwareFormat(ESurfaceFormat format) {
    return DescribeFormat(format).hardwareFormat;
}
// A target without alpha is written as its twin that has one.
uint32_t GetHardwareTargetFormat(ESurfaceFormat format);

// The number that goes into a surface state.
uint32_t GetSurfaceFormat(ESurfaceFormat format, bool isTarget, EDrawMode mode);
// The plane that the kernel-mode driver is told for a view into a planar surface.
V6HDL::EPlane GetPlane(ESurfaceFormat format);

struct SFormatCapabilities {
    bool canRender = false;
    bool isDepth = false;
    // Whether the alpha test compares floats, not bytes.
    bool testsAlphaAsFloat = false;
    SChannelMask channels;
};

SFormatCapabilities GetFormatCapabilities(ESurfaceFormat format);

} // namespace Dovr3D
