// Where the chroma of a planar surface lies, as surface states tell it.
#pragma once

#include <cstdint>
#include <optional>

#include "media/os/os_resource.h"

namespace Media {

struct SPlanarOffsets {
    uint32_t uRow = 0;
    uint32_t uByte = 0;
    uint32_t vRow = 0;
    uint32_t vByte = 0;
};

constexpr uint32_t MediaOs_GetChromaPitch(EMediaFormat format, uint32_t pitch) {
    using enum EMediaFormat;
    if (format == YVU9)
        return pitch / 4;
    return format == NV11 || (format >= I420 && format <= YV12) ? pitch / 2 : pitch;
}

// The offsets for a single surface state that tells of all planes. Nothing where one of two
// separate chroma planes begins in an odd row, which such a state can't say. `countsInChromaPitch`:
// rows count in the pitch of the chroma.
std::optional<SPlanarOffsets> MediaOs_GetPlanarSurfaceOffsets(
    const MediaOsSurface& surface, bool countsInChromaPitch);

} // namespace Media
