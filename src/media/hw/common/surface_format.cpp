/*
 * Maps a format to a constant list of planes, each with its size divisors, alignment, pixels per
 * word and hardware format. GetPlainPlanes answers for plain surfaces and GetMediaPlanes for the
 * media form, and both choose among the same kind of tables by format, generation and the caller's
 * choices. The spans point to constants at namespace scope, so they stay valid for the whole run
 * and nobody has to free them.
 */
#include "media/hw/common/surface_format.h"

#include "commands/hardware_formats.h"
#include "services/platform_descriptor.h"

namespace Media {

namespace {

using enum EMediaFormat;
using enum EPlaneKind;
using namespace V6HDL::HardwareFormat;

// These numbers overlap those of V6HDL::HardwareFormat, so a layout's hardwareFormat has a meaning
// only together with the function that answered it.
enum EMediaFormFormat : uint16_t {
    kMediaYuyv = 0,
    kMediaVyuy = 1,
    kMediaYvyu = 2,
    kMediaUyvy = 3,
    kMediaPlanar420 = 4,
    kMediaStatistics = 7,
    kMediaRgba = 9,
    kMediaByte = 11,
    kMediaLuma = 12,
    kMediaRgbaOfVorn7_5 = 14,
};

// Plain formats give the pixels that fit in 32 bits: 1 for A8R8G8B8, 2 for R5G6B5, 4 for A8. The
// media form leaves this at 4 even for RGB.
template <uint16_t Format, uint8_t PixelsInWord = 4, uint8_t WidthAlignment = 1>
constexpr SPlaneLayout kOnePlane[] = {{Whole, 1, 1, WidthAlignment, 1, PixelsInWord, Format}};

// The divisors apply to the luma's size: with 2 and 1, a picture of 1920x1080 has chroma planes of
// 960x1080.
template <uint8_t Across, uint8_t Down>
constexpr SPlaneLayout kThreePlanes[] = {{Luma, 1, 1, 1, 1, 4, kR8Unorm},
    {FirstChroma, Across, Down, 1, 1, 4, kR8Unorm},
    {SecondChroma, Across, Down, 1, 1, 4, kR8Unorm}};

template <uint8_t Across, uint8_t Down>
constexpr SPlaneLayout kThreeMediaPlanes[] = {{Luma, 1, 1, 2, 2, 4, kMediaLuma},
    {FirstChroma, Across, Down, 2, 2, 4, kMediaByte},
    {SecondChroma, Across, Down, 2, 2, 4, kMediaByte}};

// U and V share one plane here, so a chroma pixel has two bytes and only two fit in a word.
constexpr SPlaneLayout kTwoPlanes[] = {
    {Luma, 1, 1, 1, 1, 4, kR8Unorm}, {FirstChroma, 2, 2, 1, 1, 2, kR8G8Unorm}};
// One entry stands for luma and chroma together. Its kind is Luma, so a search with IsChroma finds
// nothing in this list.
constexpr SPlaneLayout kJoinedPlanes[] = {{Luma, 1, 1, 1, 1, 4, kPlanar420}};
constexpr SPlaneLayout kJoinedMediaPlanes[] = {{Luma, 1, 1, 2, 2, 4, kMediaPlanar420}};

using Planes = std::span<const SPlaneLayout>;

// Lists of different lengths are different array types, which a conditional expression can't mix;
// as parameters they have become spans.
Planes Either(bool isFirst, Planes first, Planes second) {
    return isFirst ? first : second;
}

} // namespace

Planes GetPlainPlanes(EMediaFormat format, uint32_t generation, SPlaneChoice choice) {
    const bool isVorn7_5 = generation == Dovr3D::kGeneration7_5;
    switch (format) {
    // clang-format off
    case A8R8G8B8: return kOnePlane<kB8G8R8A8Unorm, 1>;
    case X8R8G8B8:
        return Either(
            choice.isAlphaForced, kOnePlane<kB8G8R8A8Unorm, 1>, kOnePlane<kB8G8R8X8Unorm, 1>);
    case R5G6B5: return kOnePlane<kB5G6R5Unorm, 2>;
    case R32F: return kOnePlane<kR32Float, 1>;
    case YUY2: case YUYV: return kOnePlane<kYuy2, 2>;
    case YVYU: return kOnePlane<kYvyu, 2>;
    case UYVY: return kOnePlane<kUyvy, 2>;
    case VYUY: return kOnePlane<kVyuy, 2>;
    case AYUV: return Either(isVorn7_5, kOnePlane<kV8U8Y8A8, 1>, kOnePlane<kB8G8R8A8Unorm, 1>);
    // Without the joined form, a picture that has only luma gets the two planes of NV12, chroma
    // included.
    case Planar400: return Either(isVorn7_5, kJoinedPlanes, kTwoPlanes);
    case NV12: return Either(isVorn7_5 && choice.samplesNv12AsOne, kJoinedPlanes, kTwoPlanes);
    case Planar422H: return kThreePlanes<2, 1>;
    case Planar422V: return kThreePlanes<1, 2>;
    case Planar444: return kThreePlanes<1, 1>;
    case Planar411: return kThreePlanes<4, 1>;
    case YVU9: return kThreePlanes<4, 4>;
    case AI44:
        return Either(choice.usesSecondPalette, kOnePlane<kSecondP4A4>, kOnePlane<kP4A4Unorm>);
    case IA44:
        return Either(choice.usesSecondPalette, kOnePlane<kSecondA4P4>, kOnePlane<kA4P4Unorm>);
    case P8: return Either(choice.usesSecondPalette, kOnePlane<kSecondP8>, kOnePlane<kP8Unorm>);
    case A8: return kOnePlane<kA8Unorm>;
    case L8: case Statistics: return kOnePlane<kL8Unorm>;
    // clang-format on
    default:
        // NV12 is 4:2:0 as well, but its own case has already answered, so only formats with
        // separate chroma planes get here as such.
        return Either(Is420(format), kThreePlanes<2, 2>, {});
    }
}

Planes GetMediaPlanes(EMediaFormat format, uint32_t generation, SPlaneChoice choice) {
    switch (format) {
    case A8R8G8B8:
    case X8R8G8B8:
        return Either(generation == Dovr3D::kGeneration7_5, kOnePlane<kMediaRgbaOfVorn7_5>,
            kOnePlane<kMediaRgba>);
    // clang-format off
    case YUY2: case YUYV: return kOnePlane<kMediaYuyv, 4, 2>;
    case YVYU: return kOnePlane<kMediaYvyu, 4, 2>;
    case UYVY: return kOnePlane<kMediaUyvy, 4, 2>;
    case VYUY: return kOnePlane<kMediaVyuy, 4, 2>;
    case Planar400: case NV12: return kJoinedMediaPlanes;
    case Planar422H: return kThreeMediaPlanes<2, 1>;
    case Planar422V: return kThreeMediaPlanes<1, 2>;
    case Planar444: return kThreeMediaPlanes<1, 1>;
    case Planar411: return kThreeMediaPlanes<4, 1>;
    case YVU9: return kThreeMediaPlanes<4, 4>;
    case L8: return kOnePlane<kMediaByte>;
    case Statistics: return kOnePlane<kMediaStatistics>;
    // clang-format on
    default:
        if (!Is420(format))
            return {};
        // The choice has no effect on NV12, whose case above always answers the joined plane.
        return Either(choice.keepsThreePlanes, kThreeMediaPlanes<2, 2>, kJoinedMediaPlanes);
    }
}

} // namespace Media
