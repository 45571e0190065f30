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

    bool operator==(const SPlanarOffsets&) const = default;
};

constexpr uint32_t MediaOs_GetChromaPitch(EMediaFormat format, uint32_t pitch) {
    using enum EMediaFormat;
    if (format == YVU9)
        return pitch / 4;
    return format == NV11 || (format >= I420 && format <= YV12) ? pitch / 2 : pitch;
}

// All even. `isHeightDoubled`: rows count in the pitch of the chroma, where that is half the
// luma's.
constexpr SPlanarOffsets MediaOs_GetPlanarSurfaceOffsets(
    EMediaFormat format, uint32_t height, uint32_t pitch, bool isHeightDoubled) {
    const auto offsets = [](uint32_t uRow, uint32_t uByte, uint32_t vRow, uint32_t vByte) {
        return SPlanarOffsets{uRow & ~1u, uByte & ~1u, vRow & ~1u, vByte & ~1u};
    };
    // A plane of half the pitch and half the rows fills a quarter of the luma's rows.
    const uint32_t first = isHeightDoubled ? 2 * height : height;
    const uint32_t second = first + first / 4;
    switch (format) {
    case EMediaFormat::NV12:
    case EMediaFormat::P208:
        return offsets(height, 0, height, 0);
    case EMediaFormat::NV11:
        return offsets(first, 0, first, 0);
    case EMediaFormat::IMC1:
        return offsets(height + height / 2, 0, height, 0);
    case EMediaFormat::IMC2:
        return offsets(height, pitch / 2, height, 0);
    case EMediaFormat::IMC3:
        return offsets(height, 0, height + height / 2, 0);
    case EMediaFormat::IMC4:
        return offsets(height, 0, height, pitch / 2);
    case EMediaFormat::YV12:
        return offsets(second, 0, first, 0);
    case EMediaFormat::I420:
    case EMediaFormat::IYUV:
        return offsets(first, 0, second, 0);
    case EMediaFormat::YVU9:
        return offsets(height, 0, height + height / 4, 0);
    default:
        return offsets(0, 0, 0, 0);
    }
}

} // namespace Media
