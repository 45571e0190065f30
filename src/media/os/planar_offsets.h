// Where the chroma of a planar surface begins, in the rows and bytes of its luma, as the renderers
// without a hardware context reckon it.
#pragma once

#include <cstdint>

#include "media/os/media_format.h"

namespace Media {

struct SPlanarOffsets {
    uint32_t uRow = 0;
    uint32_t uByte = 0;
    uint32_t vRow = 0;
    uint32_t vByte = 0;
    uint32_t chromaPitch = 0;

    bool operator==(const SPlanarOffsets&) const = default;
};

// All even. `isHeightDoubled`: rows count in the pitch of the chroma, where that is half the
// luma's.
constexpr SPlanarOffsets MediaOs_GetPlanarSurfaceOffsets(
    EMediaFormat format, uint32_t height, uint32_t pitch, bool isHeightDoubled) {
    const auto offsets = [](uint32_t uRow, uint32_t uByte, uint32_t vRow, uint32_t vByte,
                             uint32_t chromaPitch) {
        return SPlanarOffsets{uRow & ~1u, uByte & ~1u, vRow & ~1u, vByte & ~1u, chromaPitch};
    };
    const uint32_t first = isHeightDoubled ? 2 * height : height;
    switch (format) {
    case EMediaFormat::NV12:
    case EMediaFormat::P208:
        return offsets(height, 0, height, 0, pitch);
    case EMediaFormat::NV11:
        return offsets(first, 0, first, 0, pitch / 2);
    case EMediaFormat::IMC1:
        return offsets(height + height / 2, 0, height, 0, pitch);
    case EMediaFormat::IMC2:
        return offsets(height, pitch / 2, height, 0, pitch);
    case EMediaFormat::IMC3:
        return offsets(height, 0, height + height / 2, 0, pitch);
    case EMediaFormat::IMC4:
        return offsets(height, 0, height, pitch / 2, pitch);
    case EMediaFormat::YV12:
        return offsets(first + height / 2, 0, first, 0, pitch / 2);
    case EMediaFormat::I420:
    case EMediaFormat::IYUV:
        return offsets(first, 0, first + height / 2, 0, pitch / 2);
    case EMediaFormat::YVU9:
        return offsets(height, 0, height + height / 4, 0, pitch / 4);
    default:
        return offsets(0, 0, 0, 0, pitch);
    }
}

} // namespace Media
