// What the blit context is asked to do.
#pragma once

#include <cstdint>

#include "d3d9/resources/color_conversion.h"
#include "platform/d3dddi_types.h"

namespace D3d {

class D3DSUBRESOURCE;

enum class EBlitFilter : uint32_t { Point, Linear, Gaussian, Pyramidal };
enum class EBlitColorKey : uint32_t { None, Source, Destination };

struct SBlitRequest {
    D3DSUBRESOURCE* source = nullptr;
    RECT sourceRectangle = {};
    D3DSUBRESOURCE* destination = nullptr;
    RECT destinationRectangle = {};
    // Counts only where the sizes differ.
    EBlitFilter filter = EBlitFilter::Point;
    EBlitColorKey colorKey = EBlitColorKey::None;
    SColorKeyRange colorKeyRange = {};
    bool mirrorsLeftRight = false;
    bool mirrorsUpDown = false;
    D3DDDI_ROTATION rotation = D3DDDI_ROTATION_IDENTITY;
};

inline LONG GetWidth(const RECT& rectangle) {
    return rectangle.right - rectangle.left;
}
inline LONG GetHeight(const RECT& rectangle) {
    return rectangle.bottom - rectangle.top;
}
inline bool HaveSameSize(const RECT& a, const RECT& b) {
    return GetWidth(a) == GetWidth(b) && GetHeight(a) == GetHeight(b);
}

} // namespace D3d
