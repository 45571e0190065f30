#include "dovr3d/runtime/resources/surface_format.h"

#include <iterator>

namespace Dovr3D {

namespace {

constexpr SFormatDescription kDescriptions[] = {
#define SURFACE_FORMAT(number, name, ...) {__VA_ARGS__},
#include "commands/surface_format_list.inc"
#undef SURFACE_FORMAT
};

constexpr uint32_t kNumbers[] = {
#define SURFACE_FORMAT(number, ...) number,
#include "commands/surface_format_list.inc"
#undef SURFACE_FORMAT
};

// The description of a format is found by its number.
static_assert([] {
    for (uint32_t i = 0; i < std::size(kNumbers); ++i) {
        if (kNumbers[i] != i)
            return false;
    }
    return true;
}());

} // namespace

SFormatDescription DescribeFormat(ESurfaceFormat format) {
    const auto index = static_cast<uint32_t>(format);
    return kDescriptions[index < std::size(kDescriptions) ? index : 0];
}

} // namespace Dovr3D
