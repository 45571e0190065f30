/*
 * Decides whether a resource can exist on the current platform before anything is laid out from
 * it. SarqResValidateParams first asks whether a presentable resource has a format that can be
 * presented, then whether the description itself is possible. That second part checks the pixel
 * size, contradicting flags, the limits from the restriction records, the sample count and finally
 * the shape. The first failed check ends the chain, and nothing is changed in the record.
 */
#include "surface_layout/validation.h"

#include "surface_layout/platform_context.h"
#include "surface_layout/restrictions.h"

namespace {

bool IsWithin(uint32_t value, uint32_t minimum, uint32_t maximum) {
    return value >= minimum && value <= maximum;
}

bool AreFlagsConsistent(const SarqTexInfo& tex, uint32_t generation) {
    const auto [placement, usage, alignmentRequests] = tex.flags;

    // At least one tiling must be requested; several are allowed, since the layout later keeps
    // one.
    if (!(placement & SarqPlacement::kTilings))
        return false;
    if ((placement & SarqPlacement::kAperture) && (placement & SarqPlacement::kLocalMemory))
        return false;
    if (generation < Dovr3D::kGeneration6 &&
        ((placement & (SarqPlacement::kFromGeneration6 | SarqPlacement::kSeparateFields)) ||
            (usage & SarqUsage::kStereo)))
        return false;
    if (tex.type == SarqType::Primary && !(usage & SarqUsage::kFlipChain))
        return false;
    if ((usage & SarqUsage::kOverlay) && (usage & SarqUsage::kFlipChain))
        return false;
    if ((placement & SarqPlacement::kSeparateFields) && tex.format != SarqFormat::kNv12)
        return false;
    // A depth surface that asks for X tiling fails, even if it asks for Y as well.
    return !((usage & SarqUsage::kDepth) && (placement & SarqPlacement::kTileX));
}

bool IsWithinLimits(const SarqResInfo* info) {
    const SarqTexInfo& tex = info->tex;
    // Zeros matter here: if the lookup sets nothing, the maximums are 0 and any surface with an
    // extent is refused.
    SarqRestrictions limits{};
    SarqResGetRestrictions(info, &limits);

    const bool isArray = tex.type == SarqType::Texture1D || tex.type == SarqType::Texture2D ||
                         tex.type == SarqType::Cube;
    // For other types, the array size isn't compared with the limit.
    if (isArray && tex.arraySize > limits.maximumArraySize)
        return false;
    return IsWithin(tex.baseHeight, limits.minimumHeight, limits.maximumHeight) &&
           IsWithin(tex.baseWidth, limits.minimumWidth, limits.maximumWidth) &&
           IsWithin(tex.depth, limits.minimumDepth, limits.maximumDepth) &&
           tex.maxLod <= SarqGetGlobalContext().largestLod;
}

bool AreSamplesPossible(const SarqTexInfo& tex, uint32_t generation) {
    constexpr uint32_t kMultisampledUses = SarqUsage::kDepth | SarqUsage::kHierarchicalDepth |
                                           SarqUsage::kRenderTarget | SarqUsage::kSeparateStencil;
    // Counts of 0 and 1 both mean a single sample.
    if (tex.samples < 2)
        return true;
    if (tex.type != SarqType::Texture2D || tex.maxLod || !(tex.flags.usage & kMultisampledUses) ||
        SarqFormat::IsBlockCompressed(tex.format) || SarqFormat::IsPlanar(tex.format) ||
        SarqFormat::IsPackedYuv(tex.format))
        return false;
    // The samples of one pixel may fill 512 bits: 8 samples of 64 bits fit, 8 of 128 don't.
    if (generation >= Dovr3D::kGeneration7)
        return (tex.samples == 4 || tex.samples == 8) && tex.samples * tex.bitsPerPixel <= 512;
    // Generation 6 offers 4 samples of at most 64 bits, and the remaining generations offer none.
    return generation == Dovr3D::kGeneration6 && tex.samples == 4 &&
           tex.samples * tex.bitsPerPixel <= 256;
}

bool IsShapePossible(const SarqTexInfo& tex, uint32_t generation) {
    if ((tex.flags.usage & SarqUsage::kMultisampleControl) &&
        (generation < Dovr3D::kGeneration7 || tex.type != SarqType::Texture2D || tex.maxLod))
        return false;

    const bool hasArea = tex.baseWidth && tex.baseHeight;
    switch (tex.type) {
    case SarqType::Texture1D:
    case SarqType::Texture2D:
    case SarqType::Volume:
        return hasArea;
    case SarqType::Cube:
        // The faces of a cube must be square.
        return hasArea && tex.baseWidth == tex.baseHeight;
    case SarqType::LinearBlock:
    case SarqType::Buffer:
        // Plain memory is a single row whose width is its length.
        return tex.baseHeight == 1;
    default:
        return true;
    }
}

} // namespace

bool SarqPlatformIsPresentableformat(const SarqResInfo* info) {
    if (!(info->tex.flags.usage & SarqUsage::kPresentable))
        return true;
    // Has to precede the table lookup below, which uses the format as its index.
    if (!info->tex.format || info->tex.format >= SarqFormat::kCount)
        return false;
    const SarqFormatEntry& entry = SarqGetGlobalContext().formats[info->tex.format];
    return entry.valid && entry.presentable;
}

bool SarqResIsPossible(const SarqResInfo* info) {
    const SarqTexInfo& tex = info->tex;
    const uint32_t generation = SarqGetGlobalContext().Generation();
    // A pixel must take a whole number of bytes, so 0 and 12 bits are both refused.
    return tex.bitsPerPixel && tex.bitsPerPixel % 8 == 0 && AreFlagsConsistent(tex, generation) &&
           IsWithinLimits(info) && AreSamplesPossible(tex, generation) &&
           IsShapePossible(tex, generation);
}

bool SarqResValidateParams(const SarqResInfo* info) {
    return SarqPlatformIsPresentableformat(info) && SarqResIsPossible(info);
}
