// Where one part of a surface lies, for processor access and for the GPU's surface descriptions.
#pragma once

#include <cstddef>
#include <cstdint>

#include "surface_layout/resource_info.h"

namespace SarqOffsetFlags {
inline constexpr uint32_t kRender = 1u << 0;
inline constexpr uint32_t kLock = 1u << 1;
} // namespace SarqOffsetFlags

// Which part of a surface is asked for, and where it lies. Of the first fields only those count
// that the kind of the surface knows: a plane for planar formats, a slice for volumes, a face for
// cube maps.
struct SarqOffsetRequest {
    uint32_t flags;
    uint32_t arrayIndex; // of cube maps: which cube
    uint32_t mipLevel;
    uint32_t slice;
    uint32_t face;
    uint32_t plane; // 1 luma, 2 and 3 chroma, 0 the whole surface
    uint32_t frame; // of a stereo pair: 1 or 2, 0 the first

    uint32_t lockOffset;
    uint32_t lockPitch;
    uint32_t slicePitch; // how far apart the depth slices of level 0 lie

    // The GPU starts at a whole tile (4 bytes when linear) and is told the rest: bytes and rows.
    uint32_t renderOffset;
    uint32_t xOffset;
    uint32_t yOffset;
};
static_assert(sizeof(SarqOffsetRequest) == 52);
static_assert(offsetof(SarqOffsetRequest, renderOffset) == 40);

// Answers 0: the query cannot fail. A part that the surface doesn't have, or one that a record from
// another process places outside the surface, lies at offset 0.
uint32_t SarqResGetOffset(const SarqResInfo* info, SarqOffsetRequest* request);
uint32_t SarqTexGetMipMapOffset(const SarqTexInfo& tex, SarqOffsetRequest& request);

// The byte offset as the GPU (with kRender) or the processor sees it. No caller reaches this.
uint32_t SarqGetMipMapByteAddress(const SarqTexInfo& tex, const SarqOffsetRequest& request);
