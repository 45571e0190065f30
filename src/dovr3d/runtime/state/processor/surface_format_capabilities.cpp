// What the hardware can do with a format. No table of this is at hand: it is derived from the
// formats themselves, from their size and their channels.
#include <bit>

#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "dovr3d/runtime/state/processor/surface_format_table.h"

namespace Dovr3D {
namespace {

using enum ESurfaceFormat;

bool IsPlane(ESurfaceFormat format) {
    return format >= Planar && format <= ChromaPairPlane;
}

bool HasPlainTexels(const SFormatDescription& description) {
    return std::has_single_bit(description.bitsPerElement) && description.bitsPerElement >= 8 &&
           description.bitsPerElement <= 128;
}

bool HasAtMostBytes(ESurfaceFormat format, const SFormatDescription& description) {
    return (format >= R8G8B8A8Uint && format <= B8G8R8X8Srgb) ||
           description.bitsPerElement <= 8 * description.componentCount;
}

// Those that a target has in memory. One without alpha that is written as its twin has all.
SChannelMask GetChannels(ESurfaceFormat format, uint32_t count) {
    if (format == A8Unorm)
        return {false, false, false, true};
    if (format == L8A8Unorm || format == L8A8Srgb)
        return {true, false, false, true};
    if (count == 0 || GetHardwareTargetFormat(format) != GetHardwareFormat(format))
        return {};
    return {true, count >= 2, count >= 3, count >= 4};
}

} // namespace

SFormatCapabilities GetFormatCapabilities(ESurfaceFormat format) {
    if (GetHardwareFormat(format) == kNoHardwareFormat)
        return {};
    const SFormatDescription description = DescribeFormat(format);
    return {
        .canRender = HasPlainTexels(description) || IsPlane(format),
        .isDepth = format == R32Float || format == R16Unorm || HasStencil(format),
        .testsAlphaAsFloat = !HasAtMostBytes(format, description),
        .channels = GetChannels(format, description.componentCount),
    };
}

} // namespace Dovr3D
