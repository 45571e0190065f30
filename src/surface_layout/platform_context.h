// The one platform that all layouts are made for.
#pragma once

#include <array>
#include <cstdint>

#include "services/platform_descriptor.h"
#include "surface_layout/resource_info.h"
#include "surface_layout/restrictions.h"
#include "surface_layout/texture_layout.h"

struct SarqFormatEntry {
    uint32_t format;
    uint32_t bitsPerPixel; // of a block for block-compressed formats
    uint8_t valid;
    uint8_t presentable;
};

using SarqFormatTable = std::array<SarqFormatEntry, SarqFormat::kCount>;

// The smallest columns and rows that a level is rounded up to.
struct SarqMipAlignment {
    uint32_t horizontal;
    uint32_t vertical;
};

struct SarqMipAlignments {
    SarqMipAlignment blockCompressed;
    SarqMipAlignment depth;
    SarqMipAlignment wideBlocks;
    SarqMipAlignment separateStencil;
    SarqMipAlignment packedYuv;
    SarqMipAlignment other;
};

// The two flag tables of the adapter-information block.
using SarqFirstFlagTable = std::array<uint32_t, 18>;
using SarqSecondFlagTable = std::array<uint32_t, 26>;

// One flag: its word's byte offset in the table and its bit.
struct SarqFirstFlag {
    uint8_t offset;
    uint8_t bit;
};
struct SarqSecondFlag {
    uint8_t offset;
    uint8_t bit;
};

namespace SarqFlag {
inline constexpr SarqFirstFlag kDoubleMultisampleControlBlock{0, 31};
inline constexpr SarqFirstFlag kGlobalGttForDisplay{20, 14};

inline constexpr SarqSecondFlag kOnlyLinearIsMappable{48, 22};
inline constexpr SarqSecondFlag kTwoRowsFor96Bits{56, 8};
inline constexpr SarqSecondFlag kTwoRowsUnlessPowerOfTwo{72, 12};
inline constexpr SarqSecondFlag k16KiBDriverBlocks{80, 0};
inline constexpr SarqSecondFlag kPowerOfTwoFlipChainPitch{80, 3};
inline constexpr SarqSecondFlag k64KiBKind16{80, 10};
inline constexpr SarqSecondFlag kGlobalGttForAll{80, 11};
inline constexpr SarqSecondFlag kGlobalGttForPurpose6{80, 12};
inline constexpr SarqSecondFlag kGlobalGttForKind1{80, 13};
inline constexpr SarqSecondFlag kTwoRows{80, 14};
inline constexpr SarqSecondFlag k512KiBOnRequest{80, 16};
inline constexpr SarqSecondFlag kDisplayOutsideGlobalGtt{80, 19};
inline constexpr SarqSecondFlag kSmallTexturePitch{80, 23};
inline constexpr SarqSecondFlag k32KiBOnRequest{88, 0};
inline constexpr SarqSecondFlag k32KiBOnAlternativeRequest{88, 1};
inline constexpr SarqSecondFlag k64ByteTexturePitch{88, 27};
} // namespace SarqFlag

struct SarqGlobalContext {
    uint32_t clientKind;
    Dovr3D::SPlatformDescriptor platform;
    std::array<SarqRestrictions, SarqRestrictionRecord::kCount> restrictions;
    SarqMipAlignments alignments;
    SarqTileInfo tileX;
    SarqTileInfo tileY;
    uint32_t largestLod;
    SarqFormatTable formats;
    SarqTexFill fill2D;
    SarqTexFill fillCube;
    SarqFirstFlagTable firstFlags;
    SarqSecondFlagTable secondFlags;

    uint32_t Generation() const { return platform.renderCoreGeneration; }
    bool Has(SarqFirstFlag flag) const { return firstFlags[flag.offset / 4] >> flag.bit & 1; }
    bool Has(SarqSecondFlag flag) const { return secondFlags[flag.offset / 4] >> flag.bit & 1; }
};

// Sets the platform up from what the adapter reports; answers 0. It must be done before the first
// record is made. Another adapter replaces the platform, and nobody may make records meanwhile;
// opening the same one again changes nothing.
uint32_t SarqCreateGlobalContext(const Dovr3D::SPlatformDescriptor& platform,
    const SarqFirstFlagTable& firstFlags, const SarqSecondFlagTable& secondFlags,
    uint32_t clientKind);
// Nothing to give back: the context is static.
inline void SarqDestroyGlobalContext() {}

// Before the set-up this answers a platform that has no formats and allows no surface.
const SarqGlobalContext& SarqGetGlobalContext();

// Fills restrictions, alignments, tiles, the largest LOD and the formats from the descriptor and
// the flags that the context holds already.
void SarqPlatformInit(SarqGlobalContext& context);
SarqFormatTable SarqMakeFormatTable(uint32_t generation);

// Answers 0 when there is no such format.
uint32_t SarqGetFormatBitsPerPixel(uint32_t format);
