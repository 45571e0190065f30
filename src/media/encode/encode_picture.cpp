/*
 * Checks that an NV12 surface has room for both planes of a frame.
 */
#include "media/encode/encode_picture.h"

namespace Media {

bool HoldsFrame(const MediaOsSurface& surface, const SEncodeGeometry& size) {
    if (!surface.IsLive() || surface.format != EMediaFormat::NV12 ||
        surface.pitch < size.GetWidth() || surface.height < size.rawHeight)
        return false;
    // Chroma has half as many rows; 64 bits keep the product below from overflowing.
    const uint64_t rows = uint64_t{surface.GetRow(surface.uPlane)} + size.GetHeight() / 2;
    return surface.yPlane.offset + rows * surface.pitch <= surface.GetSize();
}

} // namespace Media
