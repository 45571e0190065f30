// The 2D layouts up to generation 6: all samples of a pixel lie beside each other.

#include "surface_layout/mip_chain.h"
#include "surface_layout/mip_layout.h"
#include "surface_layout/platform_context.h"
#include "surface_layout/sample_footprint.h"

namespace {

constexpr uint32_t kSmallLevels = 11;

SarqStatus Fill2D(SarqTexInfo& tex, uint32_t samplesBeside, bool baseLevelOnly,
    const SarqRestrictions& restrictions) {
    const Sarq::SMipChain chain = Sarq::MeasureMipChain(tex, samplesBeside);
    const Sarq::SSlices slices = {
        .elementsAndFaces = Sarq::CountElementsAndFaces(tex),
        .samplesApart = 1,
        .rowsApart = baseLevelOnly ? chain.base.rows
                                   : Sarq::GetChainDistance(tex, samplesBeside, kSmallLevels),
    };

    // Without a level to the right, the pitch of plain pixels is that of the exact width.
    const bool exactWidth = tex.maxLod < 2 && !SarqFormat::IsBlockCompressed(tex.format) &&
                            !(tex.flags.usage & SarqUsage::kSeparateStencil);
    const uint64_t columns =
        exactWidth ? SarqAlignMsaaWidth(tex.baseWidth, 1, samplesBeside) : chain.columns;

    const SarqStatus status = Sarq::Place2D(tex, chain, columns, slices, restrictions);
    if (status == SarqStatus::Success && !SarqTexValidateTexInfo(tex, restrictions))
        return SarqStatus::NotPossible;
    return status;
}

// Whether the surface is a separate stencil with a single level. Its slices lie close together;
// with further levels each slice needs room for its chain.
bool HoldsOnlyBaseStencil(const SarqTexInfo& tex) {
    return (tex.flags.usage & SarqUsage::kSeparateStencil) && !tex.maxLod;
}

} // namespace

SarqStatus SarqTexFill2D(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    tex.samples = 1;
    const bool baseLevelOnly =
        HoldsOnlyBaseStencil(tex) && SarqGetGlobalContext().Generation() >= Dovr3D::kGeneration5_75;
    return Fill2D(tex, 1, baseLevelOnly, restrictions);
}

SarqStatus SarqVorn6TexFill2D(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    tex.samples = tex.samples ? tex.samples : 1;
    const bool baseLevelOnly = HoldsOnlyBaseStencil(tex);
    tex.arraySpacingSingleLod = baseLevelOnly && Sarq::CountElementsAndFaces(tex) > 1;
    return Fill2D(tex, tex.samples == 4 ? 4 : 1, baseLevelOnly, restrictions);
}
