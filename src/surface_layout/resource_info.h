// The record that describes one surface or buffer: what it is and where each of its parts lies. It
// travels to the kernel-mode driver and to other processes as the private data of the allocation.
#pragma once

#include <cstddef>
#include <cstdint>

#include "surface_layout/resource_flags.h"
#include "surface_layout/resource_formats.h"

struct SarqResFlags {
    uint32_t placement;
    uint32_t usage;
    uint32_t alignmentRequests;
};

// What a client wants; fields that it doesn't set must be 0.
struct SarqResCreateParams {
    SarqType type;
    uint32_t format;
    SarqResFlags flags;
    uint32_t samplePattern;
    uint32_t samples;
    uint32_t width;
    uint32_t height;
    uint32_t depth;
    uint32_t maxLod;
    uint32_t arraySize;
    uint64_t refreshRate;
    uint32_t runtimeFlags;
    uint32_t runtimeFormat;
    uint32_t vidPnSourceId;
    // 0 leaves the layout to the kernel-mode driver, unless the resource lies in system memory.
    uint8_t layOutNow;
    uint8_t reserved69[3];
    uint32_t rotated;
    uint32_t reserved76;
    void* systemMemory;
    uint32_t systemMemorySize;
    uint32_t reserved92;
};
static_assert(sizeof(SarqResCreateParams) == 96);
static_assert(offsetof(SarqResCreateParams, refreshRate) == 48);
static_assert(offsetof(SarqResCreateParams, layOutNow) == 68);
static_assert(offsetof(SarqResCreateParams, systemMemory) == 80);

struct SarqTileInfo {
    uint32_t width; // in bytes
    uint32_t height;
    uint32_t size;
    uint32_t word3;
};

inline constexpr uint32_t kSarqLevels = 15;
inline constexpr uint32_t kSarqFaces = 6;
inline constexpr uint32_t kSarqPlanes = 4;

// Where the parts of a surface begin: a row of the whole surface and a byte offset within that row.
// The type, the format and the generation tell which of the four a record uses.
union SarqPartOffsets {
    // Cube maps of the oldest generations.
    struct {
        uint32_t columns[kSarqLevels][kSarqFaces];
        uint32_t rows[kSarqLevels][kSarqFaces];
    } faces;
    // 2D surfaces, and cube maps as arrays of them. The spacing is that of array elements in bytes.
    struct {
        uint32_t lockArraySpacing;
        uint32_t renderArraySpacing;
        uint32_t columns[kSarqLevels];
        uint32_t rows[kSarqLevels];
    } levels;
    // Volumes. The pitch is the distance between the depth slices of level 0.
    struct {
        uint32_t slicePitch;
        uint32_t rows[kSarqLevels];
        uint32_t columns[kSarqLevels];
    } volume;
    // Planar surfaces. Plane 0 is the whole surface, 1 its luma, 2 and 3 its chroma.
    struct {
        uint32_t arraySpacing;
        uint32_t columns[kSarqPlanes];
        uint32_t rows[kSarqPlanes];
    } planes;
};

// Bits of SarqTexInfo::layoutRecord.
namespace SarqLaidOut {
inline constexpr uint32_t kTileX = 1u << 1;
inline constexpr uint32_t kTileY = 1u << 2;
inline constexpr uint32_t kLinear = 1u << 3;
} // namespace SarqLaidOut

// The part of the record that the layout reads and writes. "Lock" is what the processor sees,
// "render" what the GPU is told; the allocation is measured in whole tiles.
struct SarqTexInfo {
    SarqType type;
    uint32_t format;
    uint32_t bitsPerPixel; // of a block for block-compressed formats
    SarqResFlags flags;
    uint32_t baseWidth;
    uint32_t baseHeight;
    uint32_t depth;
    uint32_t maxLod;
    uint32_t arraySize;
    uint32_t samplePattern;
    uint32_t samples;
    // Set when the array elements are only as far apart as their level 0 is high.
    uint8_t arraySpacingSingleLod;
    uint8_t reserved53[3];
    uint32_t baseAlignment;
    uint32_t horizontalAlignment;
    uint32_t verticalAlignment;
    uint32_t lockPitch;
    uint32_t renderPitch;
    uint32_t allocationPitch;
    uint32_t lockSize;
    uint32_t renderSize;
    uint32_t allocationSize;
    SarqPartOffsets offsets;
    SarqTileInfo tile; // all zero when linear
    uint32_t layoutRecord;
    uint32_t stereoFirstRows;
    uint32_t stereoSecondRows;
    uint32_t stereoFrame1Offset;
    uint32_t stereoFrame2Offset;
    uint32_t tallBufferHeight;
    uint32_t tallBufferSize;
    uint32_t reserved856;
    uint32_t runtimeFormat;
    uint32_t reserved864;
};

// The size of this record and the places of its members are fixed in resource_info.cpp.
struct SarqResInfo {
    uint32_t clientKind;
    SarqTexInfo tex;
    uint32_t rotated;
    uint16_t reserved876;
    uint16_t buildNumber;
    uint64_t refreshRate;
    uint32_t runtimeFlags;
    uint32_t vidPnSourceId;
    void* systemMemoryBlock;
    void* systemMemory; // the block's first aligned address
    uint32_t systemMemorySize;
    uint8_t ownsSystemMemory;
    uint8_t reserved917[3];
    uint64_t privateData;
};

// Answers a record that belongs to the caller, or null: memory ran out, or the description is one
// that this platform cannot hold. The platform must be set up first.
SarqResInfo* SarqResCreate(const SarqResCreateParams* params);
// The copy never owns system memory: the block goes with the original.
SarqResInfo* SarqResCopy(const SarqResInfo* info);
void SarqResFree(SarqResInfo* info);

// Makes sure that a record which comes back from the kernel-mode driver has a layout. That driver
// lays out what it allocates; when it left the record as it was, the layout is made here. False
// when the platform cannot hold the resource; the record is then unchanged.
bool SarqResEnsureLayout(SarqResInfo* info);

// The size that the layout of this platform gives, whatever the record says; 0 when too large.
uint32_t SarqResGetAllocationSize(const SarqResInfo* info); // No caller reaches this.

constexpr uint32_t SarqResGetInfoSize() {
    return sizeof(SarqResInfo);
}
