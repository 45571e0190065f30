// What clients ask of a record. None of these changes it, but for the one that sets the client's
// own value.
#pragma once

#include <cstdint>

#include "surface_layout/resource_info.h"

inline SarqType SarqResGetResourceType(const SarqResInfo* info) {
    return info->tex.type;
}
inline uint32_t SarqResGetBaseWidth(const SarqResInfo* info) {
    return info->tex.baseWidth;
}
inline uint32_t SarqResGetBaseHeight(const SarqResInfo* info) {
    return info->tex.baseHeight;
}
inline uint32_t SarqResGetDepth(const SarqResInfo* info) {
    return info->tex.depth;
}
inline uint32_t SarqResGetMaxLod(const SarqResInfo* info) {
    return info->tex.maxLod;
}

// The pitch for processor access.
inline uint32_t SarqResGetPitch(const SarqResInfo* info) {
    return info->tex.lockPitch;
}
inline uint32_t SarqResGetRenderPitch(const SarqResInfo* info) {
    return info->tex.renderPitch;
}
inline uint32_t SarqResGetSize(const SarqResInfo* info) {
    return info->tex.renderSize;
}
inline bool SarqResIsArraySpacingSingleLod(const SarqResInfo* info) {
    return info->tex.arraySpacingSingleLod;
}
// 1 when the levels lie to the right of level 0, 0 when they lie below it.
inline uint32_t SarqResGetTextureLayout(const SarqResInfo* info) {
    return info->tex.flags.placement & SarqPlacement::kMipsRight ? 1 : 0;
}

enum class SarqTileType : uint32_t { X = 0, Y = 1, Linear = 2 };

// Before the layout, a record that asks for both tilings answers X; the layout keeps Y.
inline SarqTileType SarqResGetTileType(const SarqResInfo* info) {
    if (info->tex.flags.placement & SarqPlacement::kTileX)
        return SarqTileType::X;
    return info->tex.flags.placement & SarqPlacement::kTileY ? SarqTileType::Y
                                                             : SarqTileType::Linear;
}

// The format that the runtime gave when the resource was made.
inline uint32_t SarqResGetMsFormat(const SarqResInfo* info) {
    return info->tex.runtimeFormat;
}

// ---- No caller reaches this.

inline uint32_t SarqResGetResourceFormat(const SarqResInfo* info) {
    return info->tex.format;
}
inline uint32_t SarqResGetBitsPerPixel(const SarqResInfo* info) {
    return info->tex.bitsPerPixel;
}
inline void SarqResGetFlags(const SarqResInfo* info, SarqResFlags* flags) {
    *flags = info->tex.flags;
}
inline uint32_t SarqResGetArraySize(const SarqResInfo* info) {
    return info->tex.arraySize;
}
inline uint32_t SarqResGetNumSamples(const SarqResInfo* info) {
    return info->tex.samples;
}
inline uint32_t SarqResGetSamplePattern(const SarqResInfo* info) {
    return info->tex.samplePattern;
}
inline uint32_t SarqResGetHAlign(const SarqResInfo* info) {
    return info->tex.horizontalAlignment;
}
inline uint32_t SarqResGetVAlign(const SarqResInfo* info) {
    return info->tex.verticalAlignment;
}
inline uint32_t SarqResGetTallBufferHeight(const SarqResInfo* info) {
    return info->tex.flags.usage & SarqUsage::kStereo ? info->tex.tallBufferHeight
                                                      : info->tex.baseHeight;
}
inline bool SarqResIsRotated(const SarqResInfo* info) {
    return info->rotated;
}
inline uint64_t SarqResGetRefreshRate(const SarqResInfo* info) {
    return info->refreshRate;
}
inline void SarqResGetRuntimeFlags(const SarqResInfo* info, uint32_t* flags) {
    *flags = info->runtimeFlags;
}
inline uint32_t SarqResGetVidPnSourceId(const SarqResInfo* info) {
    return info->vidPnSourceId;
}
inline void* SarqResGetSystemMemory(const SarqResInfo* info) {
    return info->systemMemory;
}
inline void SarqResSetPrivateData(SarqResInfo* info, uint64_t value) {
    info->privateData = value;
}
inline uint64_t SarqResGetPrivateData(const SarqResInfo* info) {
    return info->privateData;
}

// The size of a level in pixels, rounded as it lies in memory.
uint32_t SarqResGetMipWidth(const SarqResInfo* info, uint32_t lod);
uint32_t SarqResGetMipHeight(const SarqResInfo* info, uint32_t lod);

// Whether the samples of a pixel lie beside each other, as depth and stencil keep them, and not in
// slices of their own.
bool SarqResIsMsaaFormatDepthStencil(const SarqResInfo* info);
