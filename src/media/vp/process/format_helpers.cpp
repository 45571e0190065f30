#include "media/vp/process/format_helpers.h"

#include "commands/hardware_formats.h"
#include "services/platform_descriptor.h"

namespace Media {

using enum EMediaFormat;

namespace {

enum EMediaFormFormat : uint32_t {
    kPlanar420 = 4,
    kPlanar411,
    kPlanar422,
    kTwoChromaBytes = 10,
    kChromaByte,
    kLumaByte,
};

EMediaFormat GetExample(EMediaFormat format) {
    return format == AnyPackedYuv ? YUY2 : format == AnyRgb ? X8R8G8B8 : format;
}

uint32_t GetPlainFormat(EMediaFormat format) {
    return GetPlainPlanes(GetExample(format), Dovr3D::kGeneration6)[0].hardwareFormat;
}

uint32_t GetMediaFormat(EMediaFormat format) {
    return GetMediaPlanes(GetExample(format), Dovr3D::kGeneration6)[0].hardwareFormat;
}

} // namespace

SExtent VpGetChromaSubsampling(EMediaFormat format) {
    if (IsPackedYuv(format) || format == P208)
        return {2, 1};
    if (Is420(format))
        return {2, 2};
    return format == NV11 ? SExtent{4, 1} : format == YVU9 ? SExtent{4, 4} : SExtent{};
}

SExtent VpGetChromaPlaneSize(EMediaFormat format, uint32_t width, uint32_t height) {
    if (format == NV11)
        return {(width + 3) / 4, height};
    return {(width + 1) / 2, format == P208 ? height : (height + 1) / 2};
}

SPlaneValues VpGetPixelsPerElement(EMediaFormat format) {
    if (IsPackedYuv(format) || format == R5G6B5)
        return {2, 1};
    if (IsPlanar(format))
        return {4, HasTwoPlanes(format) ? 2u : 4u};
    if (MediaOs_GetFormatBitsPerPixel(format) == 8)
        return {4, 4};
    return {1, 1};
}

std::optional<uint32_t> VpGetPackedSurfaceFormat(EMediaFormat format) {
    return IsPackedYuv(format) ? std::optional(GetPlainFormat(format)) : std::nullopt;
}

std::optional<SPlaneValues> VpGetPlaneSurfaceFormats(EMediaFormat format) {
    if (IsPlanar(format)) {
        using namespace V6HDL::HardwareFormat;
        return SPlaneValues{kI8Unorm, HasTwoPlanes(format) ? kR8G8Unorm : kI8Unorm};
    }
    if (IsPackedYuv(format) || IsRgb32(format) || format == R5G6B5)
        return SPlaneValues{GetPlainFormat(format)};
    return std::nullopt;
}

std::optional<uint32_t> VpGetMediaSurfaceFormat(EMediaFormat format) {
    if (IsPlanar(format))
        return format == NV11 ? kPlanar411 : format == P208 ? kPlanar422 : kPlanar420;
    return IsPackedYuv(format) ? std::optional(GetMediaFormat(format)) : std::nullopt;
}

std::optional<SPlaneValues> VpGetMediaPlaneFormats(EMediaFormat format) {
    if (IsPlanar(format) && format != NV12)
        return SPlaneValues{kLumaByte, HasTwoPlanes(format) ? kTwoChromaBytes : kChromaByte};
    if (IsPackedYuv(format) || IsRgb32(format) || format == NV12)
        return SPlaneValues{GetMediaFormat(format), GetMediaFormat(format)};
    return std::nullopt;
}

} // namespace Media
