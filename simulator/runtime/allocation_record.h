// The private data of an allocation. The user-mode driver describes a surface in it, and the
// kernel-mode driver answers how the surface is laid out.
#pragma once

#include <cstddef>
#include <cstdint>

#include "simulator/gpu/tiling.h"

namespace sim {

class CAdapterBlock;

struct SAllocationRecord {
    enum : uint32_t { kVolume = 3, kCube = 4, kBuffer = 6 }; // values of `type`
    enum : uint32_t {                                        // placement
        kTiledX = 1 << 0,
        kTiledY = 1 << 1,
        kLinear = 1 << 2,
        kLevelsBelow = 1 << 4,
        kLevelsRight = 1 << 5,
        kNotLockable = 1 << 9,
    };
    enum : uint32_t { // usage
        kTexture = 1 << 4,
        kTarget = 1 << 5,
        kSampleControl = 1 << 6,
        kDepth = 1 << 8,
        kStencil = 1 << 9,
        kHierarchicalDepth = 1 << 10,
        kVideo = 1 << 12,
        kCompressedVideo = 1 << 14,
        kFlipChain = 1 << 16,
        kOnlyLinear = 1 << 17,
        kScanOut = 1u << 31,
    };

    uint32_t client;
    uint32_t type;
    uint32_t format;
    uint32_t bitsPerPixel; // the size of a texel, or of a whole block where there are blocks
    uint32_t placement;
    uint32_t usage;
    uint32_t alignmentRequests;
    uint32_t width, height, depth;
    uint32_t lastLevel;
    uint32_t arraySize;
    uint32_t samplePattern;
    uint32_t samples;
    uint32_t slicesHoldOneLevel;
    uint32_t baseAlignment;
    uint32_t alignX, alignY;
    uint32_t pitch[3]; // bytes from row to row: for locks, for the GPU, and of the allocation
    uint32_t size[3];
    union {
        struct {
            uint32_t sliceSpacing[2];
            uint32_t column[15];
            uint32_t row[15];
        } levels;
        struct {
            uint32_t slicePitch;
            uint32_t row[15];
            uint32_t column[15];
        } volume;
        struct {
            uint32_t sliceSpacing;
            uint32_t column[4];
            uint32_t row[4];
        } planes;
        uint32_t room[180];
    };
    uint32_t tileWidth, tileHeight, tileBytes, greatestTiledPitch;
    uint32_t layout;
    uint32_t stereo[7];
    uint32_t runtimeFormat;
    uint8_t carried[10];
    uint16_t buildNumber;
    uint8_t moreCarried[12];
    uint32_t display;
    uint8_t carriedAtTheEnd[32];

    ETiling Tiling() const {
        return placement & kTiledY   ? ETiling::Y
               : placement & kTiledX ? ETiling::X
                                     : ETiling::Linear;
    }
};
static_assert(sizeof(SAllocationRecord) == 928);
static_assert(offsetof(SAllocationRecord, pitch) == 72);
static_assert(offsetof(SAllocationRecord, tileWidth) == 816);
static_assert(offsetof(SAllocationRecord, runtimeFormat) == 864);
static_assert(offsetof(SAllocationRecord, buildNumber) == 878);
static_assert(offsetof(SAllocationRecord, display) == 892);

// Fills in alignments, tiling, pitches, sizes and the places of levels and planes. Answers false
// for a surface that can't be.
bool LayOut(SAllocationRecord& record, const CAdapterBlock& adapter);

} // namespace sim
