/*
 * Turns a description into pitches, sizes and offsets. SarqTexAlloc picks a layout by format and
 * type, fetches the restrictions, sets the mip alignments and hands over to the filler of that
 * layout. Plain memory blocks are filled here: the tiling is settled first, then
 * SarqTexFillPitchAndSize derives the pitches, the stereo placement and the sizes, in that order,
 * as each step reads what the one before wrote. Sums and products are formed in 64 bits and
 * compared with the largest surface before they are narrowed into the description.
 */
#include "surface_layout/texture_layout.h"

#include <algorithm>
#include <array>
#include <bit>

#include "surface_layout/arithmetic.h"
#include "surface_layout/mip_layout.h"
#include "surface_layout/planar_layout.h"
#include "surface_layout/platform_context.h"

namespace {

// The way a surface is laid out. None marks types that can't be laid out, and SarqTexAlloc turns
// them away.
enum class ELayout : uint8_t { None, Surface2D, Volume, Cube, Block, Planar };

constexpr std::array<ELayout, kSarqTypeCount> kLayoutOfType = {
    ELayout::None,      // no type
    ELayout::Surface2D, // Texture1D
    ELayout::Surface2D, // Texture2D
    ELayout::Volume,    // Volume
    ELayout::Cube,      // Cube
    ELayout::Block,     // LinearBlock
    ELayout::Block,     // Buffer
    ELayout::None,      // 7
    ELayout::Surface2D, // Primary
    ELayout::Surface2D, // 9
    ELayout::Surface2D, // 10
    ELayout::Block,     // 11
    ELayout::Block,     // 12
    ELayout::Block,     // 13
    ELayout::Block,     // 14
    ELayout::Block,     // 15
    ELayout::Block,     // 16
    ELayout::Block,     // 17
    ELayout::Block,     // 18
    ELayout::Surface2D, // 19
    ELayout::Surface2D, // 20
    ELayout::Block,     // 21
    ELayout::Surface2D, // 22
    ELayout::Block,     // 23
    ELayout::Block,     // 24
    ELayout::Block,     // 25
    ELayout::Surface2D, // 26
};

constexpr uint32_t kPageSize = 4096;

// Lays out a block of plain memory, whose width is a number of bytes.
SarqStatus SarqTexFillBlockMem(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    // Widened to 64 bits so that the product with the array size can't wrap around.
    uint64_t bytes = tex.baseWidth;
    if (tex.type == SarqType::Buffer && tex.arraySize > 1) {
        bytes *= tex.arraySize;
        // An array of buffers is one long row, so its total length has to fit the maximum pitch:
        // 1024 elements of 256 bytes need 262144.
        if (bytes > restrictions.maximumPitch)
            return SarqStatus::TooLarge;
    }
    // Has to come before the pitches, which are computed from `tex.tile`.
    SarqSetTilingInfo(tex);
    // The minimum is applied before rounding, so that the result is still aligned.
    bytes = std::max<uint64_t>(bytes, restrictions.minimumPitch);
    return SarqTexFillPitchAndSize(
        tex, Sarq::RoundUp(bytes, restrictions.pitchAlignment), tex.baseHeight, restrictions);
}

ELayout GetLayout(const SarqTexInfo& tex) {
    // The format is asked first: a planar format gets the planar layout whatever the type says.
    if (SarqFormat::IsPlanar(tex.format))
        return ELayout::Planar;
    const auto type = static_cast<uint32_t>(tex.type);
    // The type may be a number outside the table, so it is checked before it serves as an index.
    return type < kSarqTypeCount ? kLayoutOfType[type] : ELayout::None;
}

// The 2D and cube layouts go through function pointers in the global context, so they can differ
// between platforms; the others are fixed.
SarqStatus Fill(ELayout layout, SarqTexInfo& tex, SarqRestrictions& restrictions) {
    switch (layout) {
    case ELayout::Planar:
        return SarqTexFillPlanar(tex, restrictions);
    case ELayout::Surface2D:
        return SarqGetGlobalContext().fill2D(tex, restrictions);
    case ELayout::Volume:
        return SarqTexFill3D(tex, restrictions);
    case ELayout::Cube:
        return SarqGetGlobalContext().fillCube(tex, restrictions);
    case ELayout::Block:
        return SarqTexFillBlockMem(tex, restrictions);
    case ELayout::None:
        break;
    }
    return SarqStatus::NotPossible;
}

// The alignment of formats made of plain pixels. Some adapters want two rows in place of the
// platform's four.
uint32_t GetPlainVerticalAlignment(const SarqTexInfo& tex) {
    const SarqGlobalContext& context = SarqGetGlobalContext();
    const bool has96Bits = tex.bitsPerPixel == 96;
    // Multisampled surfaces use four rows, before any adapter flag is looked at.
    if (tex.samples >= 2)
        return 4;
    // On generation 6, single-sampled 96-bit formats get two rows without a flag; on other
    // generations they need one.
    if (context.Generation() == Dovr3D::kGeneration6) {
        const bool powerOfTwo =
            std::has_single_bit(tex.baseWidth) &&
            (tex.type != SarqType::Texture1D && std::has_single_bit(tex.baseHeight));
        if (has96Bits || (context.Has(SarqFlag::kTwoRowsUnlessPowerOfTwo) && !powerOfTwo))
            return 2;
    } else if (has96Bits && context.Has(SarqFlag::kTwoRowsFor96Bits)) {
        return 2;
    }
    return context.alignments.other.vertical;
}

// The first match wins, so formats come before uses: a block-compressed format keeps its own
// alignment even if a depth bit is set. Likewise, depth goes before separate stencil when both
// bits are present.
SarqMipAlignment ChooseAlignment(const SarqTexInfo& tex) {
    const SarqGlobalContext& context = SarqGetGlobalContext();
    const SarqMipAlignments& alignments = context.alignments;
    if (tex.format == SarqFormat::kWideBlocks)
        return alignments.wideBlocks;
    if (SarqFormat::IsBlockCompressed(tex.format))
        return alignments.blockCompressed;
    if (SarqFormat::IsPackedYuv(tex.format))
        return alignments.packedYuv;
    if (tex.flags.usage & (SarqUsage::kDepth | SarqUsage::kHierarchicalDepth)) {
        // From generation 7 on, 16-bit depth is aligned to 8 columns; only the horizontal value
        // differs from other depth formats.
        const bool wide = context.Generation() >= Dovr3D::kGeneration7 && tex.bitsPerPixel == 16;
        return {wide ? 8 : alignments.depth.horizontal, alignments.depth.vertical};
    }
    if (tex.flags.usage & SarqUsage::kSeparateStencil)
        return alignments.separateStencil;
    return {alignments.other.horizontal, GetPlainVerticalAlignment(tex)};
}

// Going to the power of two first keeps the result a multiple of the alignment: 5120 becomes 8192,
// which an alignment of 512 leaves alone.
uint64_t RoundTiledPitch(uint64_t pitch, bool toPowerOfTwo, uint32_t alignment) {
    return Sarq::RoundUp(toPowerOfTwo ? std::bit_ceil(pitch) : pitch, alignment);
}

// Needs the tiling to be settled, because a tile size of 0 means linear. `rowBytes` is raised to
// the minimum pitch before anything is rounded.
SarqStatus FillPitches(SarqTexInfo& tex, uint64_t rowBytes, const SarqRestrictions& restrictions) {
    const uint64_t pitch = std::max<uint64_t>(rowBytes, restrictions.minimumPitch);
    uint64_t lockPitch;
    uint64_t renderPitch;
    uint64_t allocationPitch;
    if (tex.tile.size) {
        // The tiled pitches for rendering and locking both start from a whole number of tiles,
        // then follow their own rules, so the three can differ.
        allocationPitch = Sarq::RoundUp(pitch, tex.tile.width);
        renderPitch = RoundTiledPitch(
            allocationPitch, restrictions.powerOfTwoRenderPitch, restrictions.renderPitchAlignment);
        lockPitch = RoundTiledPitch(
            allocationPitch, restrictions.powerOfTwoLockPitch, restrictions.lockPitchAlignment);
        // With the render pitch here, the allocation of a flip chain comes out as large as its
        // render size.
        if (tex.type == SarqType::Primary || (tex.flags.usage & SarqUsage::kFlipChain))
            allocationPitch = renderPitch;
    } else {
        // A linear surface has one pitch for all three purposes.
        lockPitch = renderPitch = allocationPitch =
            Sarq::RoundUp(pitch, restrictions.pitchAlignment);
    }
    // Checked before the casts, which would silently drop the upper bits.
    if (std::max({lockPitch, renderPitch, allocationPitch}) > Sarq::kLargestSurface)
        return SarqStatus::TooLarge;
    tex.lockPitch = static_cast<uint32_t>(lockPitch);
    tex.renderPitch = static_cast<uint32_t>(renderPitch);
    tex.allocationPitch = static_cast<uint32_t>(allocationPitch);
    return SarqStatus::Success;
}

// Both frames of a stereo pair lie in one buffer. `rows` becomes what the sizes count; for a linear
// flip chain that is one frame, and the tall buffer has a size of its own.
SarqStatus PlaceStereoFrames(SarqTexInfo& tex, uint64_t& rows) {
    const uint64_t height = tex.baseHeight;
    // The cast makes the sum 64 bits wide, so two large row counts can't wrap.
    const uint64_t spareRows = uint64_t{tex.stereoFirstRows} + tex.stereoSecondRows;
    const uint64_t bothFrames = tex.stereoSecondRows + 2 * height;
    uint64_t tallHeight = tex.tallBufferHeight;
    // Tiled frames count as one surface. With a height of 1080, 8 second rows and tiles of 32
    // rows, 8 + 2160 = 2168 is rounded up to 2176. A linear surface that is neither overlay nor
    // flip chain keeps the row count and tall height it came with.
    if (tex.tile.size)
        rows = tallHeight = Sarq::RoundUp(bothFrames, tex.tile.height);
    else if (tex.flags.usage & SarqUsage::kOverlay)
        rows = tallHeight = spareRows + height;
    else if (tex.flags.usage & SarqUsage::kFlipChain)
        tallHeight = bothFrames;

    // These products use the render pitch, so FillPitches must have run before.
    const uint64_t frame1Offset = Sarq::MultiplyClipped(spareRows, tex.renderPitch);
    const uint64_t frame2Offset = Sarq::MultiplyClipped(height, tex.renderPitch);
    const uint64_t tallSize = Sarq::MultiplyClipped(tallHeight, tex.renderPitch);
    if (std::max({frame1Offset, frame2Offset, tallSize, tallHeight}) > Sarq::kLargestSurface)
        return SarqStatus::TooLarge;
    tex.stereoFrame1Offset = static_cast<uint32_t>(frame1Offset);
    tex.stereoFrame2Offset = static_cast<uint32_t>(frame2Offset);
    tex.tallBufferHeight = static_cast<uint32_t>(tallHeight);
    tex.tallBufferSize = static_cast<uint32_t>(tallSize);
    return SarqStatus::Success;
}

} // namespace

SarqStatus SarqTexAlloc(SarqTexInfo& tex) {
    // The offset tables have room for no more levels than this.
    if (tex.maxLod > SarqGetGlobalContext().largestLod)
        return SarqStatus::TooLarge;
    const ELayout layout = GetLayout(tex);
    if (layout == ELayout::None)
        return SarqStatus::NotPossible;

    // Starts from zeros, since the lookup may leave the record as it is.
    SarqRestrictions restrictions{};
    SarqTexGetRestrictions(tex, restrictions);
    // Must come before Fill, as the layouts rely on both alignments being set.
    SarqTexSetAlignment(tex);
    const SarqStatus status = Fill(layout, tex, restrictions);
    // The pitch check runs even after a failed fill, and its TooLarge replaces the status of the
    // fill.
    return SarqTexValidateTexInfo(tex, restrictions) ? status : SarqStatus::TooLarge;
}

void SarqTexSetAlignment(SarqTexInfo& tex) {
    // A description with only one of the two alignments can only come from outside. It gets both
    // anew, for the layouts divide by them.
    if (tex.horizontalAlignment && tex.verticalAlignment)
        return;
    // Reached when at least one alignment is 0; a value given for the other is overwritten.
    const SarqMipAlignment alignment = ChooseAlignment(tex);
    tex.horizontalAlignment = alignment.horizontal;
    tex.verticalAlignment = alignment.vertical;
}

// Y goes before X, and X before linear. The losing tiling bits are cleared, so later steps find a
// single answer; without any tiling bit the description stays unchanged.
void SarqSetTilingInfo(SarqTexInfo& tex) {
    const SarqGlobalContext& context = SarqGetGlobalContext();
    uint32_t& placement = tex.flags.placement;
    const uint32_t others = placement & ~SarqPlacement::kTilings;
    if (placement & SarqPlacement::kTileY) {
        placement = others | SarqPlacement::kTileY;
        tex.tile = context.tileY;
    } else if (placement & SarqPlacement::kTileX) {
        placement = others | SarqPlacement::kTileX;
        tex.tile = context.tileX;
    } else if (placement & SarqPlacement::kLinear) {
        // A tile size of 0 is how the later steps recognize a linear surface.
        tex.tile = {};
    }
}

// Expects SarqSetTilingInfo to have run. On failure, the fields written up to then keep their new
// values.
SarqStatus SarqTexFillPitchAndSize(
    SarqTexInfo& tex, uint64_t rowBytes, uint64_t rows, const SarqRestrictions& restrictions) {
    tex.baseAlignment = restrictions.baseAlignment;
    if (!tex.tile.size)
        tex.layoutRecord |= SarqLaidOut::kLinear;
    else if (tex.flags.placement & SarqPlacement::kTileY)
        tex.layoutRecord |= SarqLaidOut::kTileY;
    else
        tex.layoutRecord |= SarqLaidOut::kTileX;
    // Comes first because both the stereo offsets and the sizes are multiples of these pitches.
    SarqStatus status = FillPitches(tex, rowBytes, restrictions);
    if (status != SarqStatus::Success)
        return status;

    // A tiled surface occupies whole rows of tiles: with tiles of 32 rows, 100 rows become 128.
    rows = Sarq::RoundUp(rows, tex.tile.height);
    uint64_t granularity = kPageSize;
    if (tex.flags.usage & SarqUsage::kStereo) {
        status = PlaceStereoFrames(tex, rows);
        if (status != SarqStatus::Success)
            return status;
        // Stereo sizes aren't rounded to pages, so for a tiled pair the render size equals the
        // tall buffer's size.
        granularity = 1;
    }
    // For a pitch of 1024 and 130 rows, 133120 bytes are rounded up to 33 pages, or 135168.
    const auto getSize = [&](uint32_t pitch) {
        return Sarq::RoundUp(Sarq::MultiplyClipped(pitch, rows), granularity);
    };
    const uint64_t lockSize = getSize(tex.lockPitch);
    const uint64_t renderSize = getSize(tex.renderPitch);
    const uint64_t allocationSize = getSize(tex.allocationPitch);
    if (std::max({lockSize, renderSize, allocationSize}) > Sarq::kLargestSurface)
        return SarqStatus::TooLarge;
    tex.lockSize = static_cast<uint32_t>(lockSize);
    tex.renderSize = static_cast<uint32_t>(renderSize);
    tex.allocationSize = static_cast<uint32_t>(allocationSize);
    return SarqStatus::Success;
}

// Looks at the render pitch alone, and a pitch equal to the maximum still passes.
bool SarqTexValidateTexInfo(const SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    return tex.renderPitch <= restrictions.maximumPitch;
}
