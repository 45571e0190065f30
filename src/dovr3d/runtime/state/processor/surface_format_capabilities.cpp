// What the hardware can do with a format. All but the channels is derived from the formats
// themselves; what can be drawn into agrees with the blitters' formats (IsCopyableFormat).
#include <algorithm>
#include <bit>
#include <iterator>

#include "commands/hardware_formats.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"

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

// Formats for whose targets the hardware wants the missing channels blocked, by the number of
// channels that they have, from red on. The other formats hold four channels, or don't mind.
constexpr struct {
    ESurfaceFormat first, last;
    uint32_t channelCount;
} kIncomplete[] = {{R32G32Float, R32G32Uint, 2}, {R32Float, R32Sint, 1},
    {R16G16Float, R16G16Snorm, 2}, {R16Float, R16Unorm, 1}, {R11G11B10Float, R11G11B10Float, 3},
    {R8G8Sint, R8G8Snorm, 2}, {R8Sint, R8Unorm, 1}, {B5G6R5Unorm, B5G6R5Srgb, 3},
    {B5G5R5X1Unorm, B5G5R5X1Srgb, 3}};

SChannelMask GetChannels(ESurfaceFormat format) {
    if (format == A8Unorm)
        return {false, false, false, true};
    const auto* found = std::ranges::find_if(kIncomplete,
        [=](const auto& formats) { return format >= formats.first && format <= formats.last; });
    const uint32_t count = found == std::end(kIncomplete) ? 4 : found->channelCount;
    return {true, count >= 2, count >= 3, count >= 4};
}

} // namespace

SFormatCapabilities GetFormatCapabilities(ESurfaceFormat format) {
    const SFormatDescription description = DescribeFormat(format);
    if (description.hardwareFormat == V6HDL::HardwareFormat::kUnknown)
        return {};
    return {
        .canRender = HasPlainTexels(description) || IsPlane(format),
        .isDepth = format == R32Float || format == R16Unorm || HasStencil(format),
        .testsAlphaAsFloat = !HasAtMostBytes(format, description),
        .channels = GetChannels(format),
    };
}

} // namespace Dovr3D
