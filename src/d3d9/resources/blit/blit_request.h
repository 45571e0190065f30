// What the blit context is asked to do.
#pragma once

#include <cstdint>

#include "d3d9/resources/color_conversion.h"
#include "d3d9/resources/memory_rows.h"

namespace D3d {

class D3DSUBRESOURCE;

enum class EBlitFilter : uint32_t { Point, Linear };
// Which texels are copied: those whose source doesn't have the key's colour, or whose destination
// has it.
enum class EBlitColorKey : uint32_t { None, Source, Destination };

// The colour key as the program's surface stores it; a stand-in may store it otherwise.
struct SKeyTexel {
    uint32_t value = 0;
    ESurfaceFormat format = ESurfaceFormat::Unknown;
};

// How much of the outermost texels a clipped blit that stretches does not read: how far each edge
// lies inside the rectangle of whole texels.
struct SBlitInset {
    bool operator==(const SBlitInset&) const = default;

    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;
};

struct SBlitRequest {
    // Whether each texel keeps its value and its place in the rectangle.
    bool IsPlainCopy() const;
    bool IsStretched() const;
    // Takes away what lies outside of either surface, and its counterpart on the other side. The
    // rectangles may be empty then; they must not have been turned inside out.
    void Clip();

    D3DSUBRESOURCE* source = nullptr;
    RECT sourceRectangle = {};
    D3DSUBRESOURCE* destination = nullptr;
    RECT destinationRectangle = {};
    // The filter counts only where the sizes differ.
    EBlitFilter filter = EBlitFilter::Point;
    EBlitColorKey colorKey = EBlitColorKey::None;
    SKeyTexel keyTexel = {};
    bool mirrorsLeftRight = false;
    bool mirrorsUpDown = false;
    D3DDDI_ROTATION rotation = D3DDDI_ROTATION_IDENTITY;
    // Whether an unused byte counts as alpha, and the other way round, in copies between system and
    // video memory.
    bool takesUnusedByteAsAlpha = true;
    SBlitInset sourceInset = {};
};

// One side of a copy that the processor takes part in.
struct SCopiedPart {
    D3DSUBRESOURCE& subresource;
    RECT rectangle;
    uint32_t slice = 0;
};

// The bytes of a plane on both sides of a copy. Rounding to blocks may make one side larger; the
// smaller size counts for both.
struct SCopiedBytes {
    SCopiedBytes(const SFormat& format, const RECT& source, const RECT& destination, uint32_t plane)
        : from(GetBytesOf(format, source, plane)), to(GetBytesOf(format, destination, plane)) {
        from.width = to.width = std::min(from.width, to.width);
        from.height = to.height = std::min(from.height, to.height);
    }
    // Leaves out the last chroma of an odd width, for which a plane in system memory has no room.
    SCopiedBytes(const SCopiedPart& source, const SCopiedPart& destination, uint32_t plane);

    SByteRectangle from;
    SByteRectangle to;
};

inline LONG GetWidth(const RECT& rectangle) {
    return rectangle.right - rectangle.left;
}
inline LONG GetHeight(const RECT& rectangle) {
    return rectangle.bottom - rectangle.top;
}
inline RECT Move(const RECT& rectangle, const POINT& by) {
    return {rectangle.left + by.x, rectangle.top + by.y, rectangle.right + by.x,
        rectangle.bottom + by.y};
}
inline bool HaveSameSize(const RECT& a, const RECT& b) {
    return GetWidth(a) == GetWidth(b) && GetHeight(a) == GetHeight(b);
}
inline bool IsInsideOut(const RECT& rectangle) {
    return rectangle.left > rectangle.right || rectangle.top > rectangle.bottom;
}

} // namespace D3d
