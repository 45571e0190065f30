// Rectangles whose edges may be any numbers.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/d3dddi_types.h"

namespace Media {

constexpr int64_t GetWidth(const RECT& rect) {
    return int64_t{rect.right} - rect.left;
}
constexpr int64_t GetHeight(const RECT& rect) {
    return int64_t{rect.bottom} - rect.top;
}
constexpr bool IsEmpty(const RECT& rect) {
    return rect.left >= rect.right || rect.top >= rect.bottom;
}
constexpr RECT Intersect(const RECT& a, const RECT& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom)};
}
// The whole of anything that has a width and a height.
template <class Surface>
constexpr RECT GetWhole(const Surface& surface) {
    return {0, 0, LONG(surface.width), LONG(surface.height)};
}

} // namespace Media
