#include "dovr3d/runtime/resources/surface_format.h"

#include <iterator>

namespace Dovr3D {

namespace {

constexpr SFormatDescription kDescriptions[] = {
#define SURFACE_FORMAT(name, ...) {__VA_ARGS__},
#include "commands/surface_format_list.inc"
#undef SURFACE_FORMAT
};

} // namespace

SFormatDescription DescribeFormat(ESurfaceFormat format) {
    const auto index = static_cast<uint32_t>(format);
    return kDescriptions[index < std::size(kDescriptions) ? index : 0];
}

} // namespace Dovr3D
