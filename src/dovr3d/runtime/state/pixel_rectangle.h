// The rectangles of a draw: its viewport, scissor, guard band and drawing rectangle.
#pragma once

#include <algorithm>
#include <cstdint>

namespace Dovr3D {

struct SPixelOffset {
    int32_t x = 0, y = 0;

    bool operator==(const SPixelOffset&) const = default;
};

// A rectangle of pixels, told by its edges in the target's own columns and rows: the pixels at
// `right` and `bottom` are the first ones outside. Commands name the last ones inside instead; for
// them, and only there, the rectangle tells its corners.
struct SPixelRectangle {
    // The first and the last pixel inside. An empty rectangle ends before it begins.
    struct SCorners {
        uint32_t left = 1, top = 1, right = 0, bottom = 0;
    };

    constexpr bool operator==(const SPixelRectangle&) const = default;
    constexpr bool IsEmpty() const { return left >= right || top >= bottom; }
    constexpr bool Contains(const SPixelRectangle& other) const {
        return other.left >= left && other.top >= top && other.right <= right &&
               other.bottom <= bottom;
    }
    constexpr SPixelRectangle Intersect(const SPixelRectangle& other) const {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
    }
    constexpr SPixelRectangle MovedBy(SPixelOffset offset) const {
        return {left + offset.x, top + offset.y, right + offset.x, bottom + offset.y};
    }
    constexpr SPixelRectangle WidenedToPairs() const {
        return {left & ~1, top & ~1, (right + 1) & ~1, (bottom + 1) & ~1};
    }
    // For a rectangle without negative coordinates.
    constexpr SCorners GetCorners() const {
        if (IsEmpty())
            return {};
        return {uint32_t(left), uint32_t(top), uint32_t(right) - 1, uint32_t(bottom) - 1};
    }

    int32_t left = 0, top = 0, right = 0, bottom = 0;
};

} // namespace Dovr3D
