#include "dovr3d/runtime/state/processor/format_encoding.h"

namespace Dovr3D {

uint32_t GetHardwareTargetFormat(ESurfaceFormat format) {
    using enum ESurfaceFormat;
    switch (format) {
    case B8G8R8X8Unorm:
        return GetHardwareFormat(B8G8R8A8Unorm);
    case B8G8R8X8Srgb:
        return GetHardwareFormat(B8G8R8A8Srgb);
    case R8G8B8X8Unorm:
        return GetHardwareFormat(R8G8B8A8Unorm);
    case R8G8B8X8Srgb:
        return GetHardwareFormat(R8G8B8A8Srgb);
    default:
        return GetHardwareFormat(format);
    }
}

uint32_t GetSurfaceFormat(ESurfaceFormat format, bool isTarget, EDrawMode mode) {
    if (mode == EDrawMode::PackedBy2)
        return GetHardwareFormat(ESurfaceFormat::R16G16B16A16Uint);
    if (mode == EDrawMode::PackedBy4)
        return GetHardwareFormat(ESurfaceFormat::R32G32B32A32Uint);
    return isTarget ? GetHardwareTargetFormat(format) : GetHardwareFormat(format);
}

V6HDL::EPlane GetPlane(ESurfaceFormat format) {
    switch (format) {
    case ESurfaceFormat::Planar:
        return V6HDL::EPlane::Luma;
    case ESurfaceFormat::FirstChromaPlane:
    case ESurfaceFormat::ChromaPairPlane:
        return V6HDL::EPlane::FirstChroma;
    case ESurfaceFormat::SecondChromaPlane:
        return V6HDL::EPlane::SecondChroma;
    default:
        return V6HDL::EPlane::Whole;
    }
}

} // namespace Dovr3D
