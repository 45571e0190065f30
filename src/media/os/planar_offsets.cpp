#include "media/os/planar_offsets.h"

namespace Media {

std::optional<SPlanarOffsets> MediaOs_GetPlanarSurfaceOffsets(
    const MediaOsSurface& surface, bool countsInChromaPitch) {
    const uint32_t chromaPitch = MediaOs_GetChromaPitch(surface.format, surface.pitch);
    const auto find = [&](const SPlaneOffset& plane) {
        MediaOsSurface::SDistance place = surface.GetDistance(plane);
        if (countsInChromaPitch && chromaPitch) {
            place.row = place.row * (surface.pitch / chromaPitch) + place.byte / chromaPitch;
            place.byte %= chromaPitch;
        }
        return place;
    };
    const auto [uRow, uByte] = find(surface.uPlane);
    const auto [vRow, vByte] = find(surface.vPlane);
    const bool isInterleaved = uRow == vRow && uByte == vByte;
    if (!isInterleaved && (uRow | vRow) & 1)
        return std::nullopt;
    return SPlanarOffsets{uRow, uByte, vRow, vByte};
}

} // namespace Media
