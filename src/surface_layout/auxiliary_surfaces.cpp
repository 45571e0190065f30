/*
 * Rewrites the description of a surface into that of the plain surface that holds its auxiliary
 * data. SarqTexSpecialCasePreProcessing picks one conversion by the usage flags, and each asks for
 * Y tiling. The conversions work in place, so whatever depends on the original type, samples or
 * tiling has to be read before those fields are overwritten.
 */
#include "surface_layout/auxiliary_surfaces.h"

#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/sample_footprint.h"
#include "surface_layout/texture_layout.h"

namespace {

void AskForYTiling(SarqTexInfo& tex) {
    tex.flags.placement &= ~SarqPlacement::kTilings;
    tex.flags.placement |= SarqPlacement::kTileY;
}

// Stores the low 32 bits even when it answers false. A product that MultiplyClipped has cut at
// 2^48 is still too large here, also after halving, so it is refused instead of passing for a
// small surface.
bool SetSize(SarqTexInfo& tex, uint64_t width, uint64_t height) {
    tex.baseWidth = static_cast<uint32_t>(width);
    tex.baseHeight = static_cast<uint32_t>(height);
    return width <= UINT32_MAX && height <= UINT32_MAX;
}

// Layers as they are laid out one below the other: a cube array of 2 counts 12, and an array size
// of 0 counts as one element.
uint64_t CountSlices(const SarqTexInfo& tex) {
    switch (tex.type) {
    case SarqType::Texture1D:
    case SarqType::Texture2D:
        return std::max(tex.arraySize, 1u);
    case SarqType::Volume:
        return tex.depth;
    case SarqType::Cube:
        return uint64_t{kSarqFaces} * std::max(tex.arraySize, 1u);
    default:
        return 0;
    }
}

bool MakeHierarchicalDepth(SarqTexInfo& tex) {
    if (!tex.baseWidth || !tex.baseHeight)
        return false;

    // The slices and aligned sizes come from the original type and sample count, which are
    // replaced further down.
    const uint64_t slices = CountSlices(tex);
    const uint64_t width = SarqAlignMsaaWidth(tex.baseWidth, 16, tex.samples);
    uint64_t height;
    if (SarqGetGlobalContext().Generation() >= Dovr3D::kGeneration7) {
        constexpr uint64_t kSmallerLevels = 96;
        // Room for the first level, the second at half the height, and a fixed 96 rows for the
        // rest. With aligned heights of 1080 and 544 and one slice that makes 1720, halved to 860
        // and rounded up to 864.
        const uint64_t sliceHeight = SarqAlignMsaaHeight(tex.baseHeight, 8, tex.samples) +
                                     SarqAlignMsaaHeight(tex.baseHeight / 2, 8, tex.samples) +
                                     kSmallerLevels;
        height = Sarq::RoundUp(Sarq::MultiplyClipped(sliceHeight, slices) / 2, 8);
    } else {
        // Four rows for each started block of 8: an aligned height of 1080 gives 135 blocks and
        // 540 rows a slice.
        const uint64_t blocks =
            Sarq::DivideRoundedUp(SarqAlignMsaaHeight(tex.baseHeight, 1, tex.samples), 8);
        height = Sarq::MultiplyClipped(blocks * 4, slices);
    }

    AskForYTiling(tex);
    tex.type = SarqType::Texture2D;
    tex.format = SarqFormat::kPlain8;
    tex.bitsPerPixel = 8;
    tex.depth = 1;
    tex.maxLod = 0;
    tex.arraySize = 1;
    tex.samples = 1;
    tex.samplePattern = 0;
    return SetSize(tex, width, height);
}

bool MakeMultisampleControl(SarqTexInfo& tex) {
    const bool fourSamples = tex.samples == 4;
    // Any count but 4 takes the 32-bit format, 2 samples included.
    tex.format = fourSamples ? SarqFormat::kMultisampleControl4Samples
                             : SarqFormat::kMultisampleControl8Samples;
    tex.bitsPerPixel = fourSamples ? 8 : 32;
    // The alignments are those of the surface with its samples.
    SarqTexSetAlignment(tex);
    AskForYTiling(tex);
    tex.samples = 1;
    return true;
}

// For a surface with one sample the control data tells which of its blocks are cleared.
bool MakeClearControl(SarqTexInfo& tex) {
    // Has to be read before AskForYTiling, which sets kTileY whatever the surface had.
    const bool yTiled = tex.flags.placement & SarqPlacement::kTileY;
    const bool possible =
        !(tex.flags.placement & SarqPlacement::kLinear) && !tex.maxLod && tex.arraySize <= 1 &&
        (tex.bitsPerPixel == 32 || tex.bitsPerPixel == 64 || tex.bitsPerPixel == 128);
    AskForYTiling(tex);
    if (!possible)
        return false;

    // Widened to 64 bits first, so that a large width times 128 bits can't wrap.
    const uint64_t rowBytes = uint64_t{tex.baseWidth} * tex.bitsPerPixel / 8;
    const uint64_t blockScale =
        SarqGetGlobalContext().Has(SarqFlag::kDoubleMultisampleControlBlock) ? 2 : 1;
    tex.format = SarqFormat::kMultisampleControl4Samples;
    tex.bitsPerPixel = 8;
    // A Y-tiled surface of 1920 x 1080 at 32 bits has rows of 7680 bytes. With a block scale of 1
    // that gives 7680 / 32 = 240 across and 4 * 9 = 36 down.
    if (yTiled)
        return SetSize(tex, Sarq::RoundUp(rowBytes, 512 * blockScale) / 32,
            4 * Sarq::DivideRoundedUp(tex.baseHeight, 128));
    // The same surface without Y tiling: 7680 is rounded up to 8192, giving 128 across and 4 * 17
    // = 68 down.
    return SetSize(tex, Sarq::RoundUp(rowBytes, 1024 * blockScale) / 64,
        4 * Sarq::DivideRoundedUp(tex.baseHeight, 64));
}

bool MakeSeparateStencil(SarqTexInfo& tex) {
    AskForYTiling(tex);
    return tex.baseWidth && tex.baseHeight;
}

} // namespace

bool SarqTexSpecialCasePreProcessing(SarqTexInfo& tex) {
    // The order decides when several usage bits are set: the first match wins and the others are
    // ignored.
    if (tex.flags.usage & SarqUsage::kHierarchicalDepth)
        return MakeHierarchicalDepth(tex);
    if (tex.flags.usage & SarqUsage::kMultisampleControl)
        return tex.samples >= 2 ? MakeMultisampleControl(tex) : MakeClearControl(tex);
    if (tex.flags.usage & SarqUsage::kSeparateStencil)
        return MakeSeparateStencil(tex);
    return true;
}
