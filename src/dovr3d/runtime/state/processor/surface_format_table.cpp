#include "dovr3d/runtime/state/processor/surface_format_table.h"

#include <iterator>

namespace Dovr3D {
namespace {

// clang-format off
constexpr uint16_t kHardwareFormats[] = {
    255, 407, 408,   5, 141,   0,   1,   2,   3,   4, // 0
      8,   7,   6,  64,  65,  66,  67,  68,  70,  69, // 10
    133, 134, 135, 139, 140, 150, 149, 216, 214, 215, // 20
    241, 242, 249, 248, 136, 136, 137, 217, 217, 218, // 30
    132, 130, 131, 128, 129, 148, 147, 142, 143, 412, // 40
    413, 415, 414, 411, 208, 206, 207, 204, 205, 247, // 50
    246, 270, 268, 269, 266, 267, 287, 286, 211, 194, // 60
    195, 196, 197, 243, 209, 210, 238, 237, 202, 203, // 70
    199, 200, 201, 245, 244, 235, 236, 255, 192, 193, // 80
    233, 234, 403, 404, 406, 405, 264, 265, 262, 263, // 90
    285, 284, 322, 323, 320, 321, 330, 329, 256, 257, // 100
    258, 259, 282, 283, 281, 260, 261, 385, 385, 146, // 110
    138, 145, 144, 224, 225, 226, 227, 228, 229, 240, // 120
    223, 277, 273, 278, 274, 279, 275, 276, 280, 325, // 130
    326, 332, 324, 327, 328, 331, 388, 390, 391, 392, // 140
    393, 394, 418, 395, 396, 397, 419, 409, 410, 420, // 150
    417, 401, 384, 402, 386, 387, 399, 400, 320, 320, // 160
    320, 262, // 170
};
// clang-format on
static_assert(std::size(kHardwareFormats) == kSurfaceFormatCount);

} // namespace

uint32_t GetHardwareFormat(ESurfaceFormat format) {
    const auto index = static_cast<uint32_t>(format);
    return index < kSurfaceFormatCount ? kHardwareFormats[index] : kNoHardwareFormat;
}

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
